/*
 * Turns one model tool call into either a look that costs nothing or an execution that runs under
 * an approval. A generation first passes its refusals, is then put to the approval runtime with
 * its normalized input, and is carried out by the capability runtime with that same input. Because
 * other work can go on while a question waits, the target is tested before asking and again before
 * running, and the basis of the order is read before asking and asserted in the approval's
 * callback. Fetching earlier output takes the same path without the checks that concern new
 * orders.
 */
import { type Static, Type } from '@sinclair/typebox';
import { type AgentTool, type AgentToolResult, ToolNotStartedError } from '../../../packages/agent-loop/index.js';
import { cutText } from '../../../platform/file-names.js';
import type { ApprovalNotice } from '../../../shared/contracts/agent-execution.js';
import { isGenerationPlan, isGenerationStep } from '../../../shared/generation/generation-interaction-fields.js';
import { refuseHiddenOptions } from '../../ambrel-cli/ambrel-cli-arguments.js';
import { ambrelCliLimits } from '../../ambrel-cli/ambrel-cli-limits.js';
import { ambrelCliModelRoute, inferAmbrelCliMode } from '../../ambrel-cli/ambrel-cli-routing.js';
import { ambrelCliRuntimeErrorDetail } from '../../ambrel-cli/ambrel-cli-runtime-error-detail.js';
import { DomainError, reasonOf } from '../../kernel/domain-error.js';
import { lastPointsOf, wishOf } from '../../providers/open-orders.js';
import {
  AMBREL_CLI_AGENT_TOOL_NAME,
  AMBREL_CLI_EXECUTE_CAPABILITY,
  type AmbrelCliExecuteInput,
  type AmbrelCliExecuteOutput,
  normalizeAmbrelCliExecuteInput,
} from '../../tool-adapters/ambrel-cli-execute-contract.js';
import { fetchUndelivered } from '../../tool-adapters/fetch-undelivered.js';
import { assertOrderBasis, readOrderBasis } from '../../tool-adapters/order-basis.js';
import type { ApprovalRequestInput } from '../approvals/approval-runtime.js';
import {
  agentPaidGenerationGrantKey,
  grantKeyOf,
  grantKeysFor,
  type PaidKind,
  paidGenerationApproval,
  paidKindOf,
  paidKinds,
} from '../approvals/paid-generation-approval.js';
import { assertAsDraftAsks, assertCardsKnown, cardsSent, orderedSettings } from './ambrel-tool-cards.js';
import { runApproved } from './approved-call.js';
import { closedObject, defineTool, listOf, textOf } from './define-tool.js';
import { assertCurrentRunAutomaticGeneration } from './generation-execution-policy.js';
import { jsonResult } from './json-result.js';
import type { PiRunContext } from './pi-run-context.js';
import { withPlacedCards } from './placed-card.js';
import { prepareOrder } from './prepare-order.js';
import { completedInteractions } from './run-interactions.js';
import { contextualSources, scopedTarget } from './run-scope.js';

/**
 * Shared by the three capability lists of `fallback`. An empty list is accepted, so a change of
 * model that loses nothing can still fill in each field.
 */
const capabilityNames = listOf(textOf(1, 160), 0, 30);

/**
 * `userConfirmed` admits just the literal true: without the user's word the whole object has to be
 * left out. assertFallbackAllowed compares `fromModel` and `toModel` with the blocked command and
 * the route taken from `args`; it does not read the other fields.
 */
const fallback = Type.Object(
  {
    fromModel: textOf(1, 160),
    toModel: textOf(1, 160),
    reason: textOf(1, 1_200),
    preservedCapabilities: capabilityNames,
    lostCapabilities: capabilityNames,
    changedCapabilities: capabilityNames,
    costDirection: Type.Union(['lower', 'same', 'higher', 'unknown'].map((value) => Type.Literal(value))),
    costSummary: textOf(1, 600),
    userConfirmed: Type.Literal(true),
  },
  {
    additionalProperties: false,
    description:
      'Supply only after the same terminal error reaches its retry limit and the user explicitly approves a model change. Runtime validates and persists the reason, capability changes, and cost impact.',
  },
);

/**
 * Only `args` is required, since paidInput fills in target, sources and title from the run where
 * it can.
 */
const parameters = closedObject({
  mode: Type.Optional(
    Type.Union([Type.Literal('inspect'), Type.Literal('execute')], {
      description:
        'Use inspect for version/help/info/status and execute for generation, editing, upload, or delivery of an existing execution. If omitted, Runtime infers mode only from this rule.',
    }),
  ),
  args: listOf(
    textOf(1, ambrelCliLimits.maxArgBytes),
    1,
    ambrelCliLimits.maxArgs,
    'argv passed directly to Ambrel CLI without the leading ambrel executable. The command, every flag, each flag value, and each Asset placeholder must be separate array elements. Except for Runtime\'s default safe-generate policy, Runtime executes argv unchanged without completing, reordering, or replacing it. For unfamiliar arguments, first inspect [command, "--help"] in a separate call.',
  ),
  cwdId: Type.Optional(
    textOf(
      1,
      128,
      'Omit for ordinary calls. Supply the exact projectFile cwdId from inputs only when argv intentionally uses a Project-relative file.',
    ),
  ),
  assetVersionIds: Type.Optional(
    listOf(
      Type.String({ minLength: 1 }),
      0,
      ambrelCliLimits.maxManagedAssets,
      'Exact managed Asset Version IDs whose array indexes correspond to complete standalone {{asset:0}}, {{asset:1}}, and later elements in args. Use only inputs[].assets[].assetVersionId or assetRef.versionId returned by a material Tool. Never pass a Node ID, Vevavi item ID, or file.currentRevisionId.',
    ),
  ),
  title: Type.Optional(textOf(1, 160)),
  description: Type.Optional(textOf(1, 1_200)),
  sourceNodeIds: Type.Optional(listOf(Type.String({ minLength: 1 }), 0, 100)),
  targetNodeId: Type.Optional(
    Type.String({
      minLength: 1,
      description:
        'Node to update. In node scope, omit to use the contextual target; in main scope, omit to create a Node.',
    }),
  ),
  meantVersionIds: Type.Optional(
    listOf(
      textOf(1, 240),
      0,
      100,
      'Only after a refusal that has named these versions, and only if the user wants exactly that: earlier versions that are meant as material, or a newer picture on the target that is to be replaced.',
    ),
  ),
  timeoutMs: Type.Optional(Type.Integer({ minimum: 1_000, maximum: ambrelCliLimits.maxTimeoutMs })),
  fallback: Type.Optional(fallback),
});

/** `ambrel_cli`: looks at what generation offers for nothing, and generates once the user has agreed to exactly the call. */
export function createAmbrelTool(context: PiRunContext): AgentTool {
  return defineTool({
    name: AMBREL_CLI_AGENT_TOOL_NAME,
    label: 'Ambrel CLI',
    description:
      'Paid Ambrel generative image/video capability with Ambrel Desktop OAuth and Runtime-managed authentication. Successful execution reports powerPointsConsumption, the number of Ambrel account power points consumed; this never means electricity. For generative or semantic image/video work, first consult the relevant task-specific Skill and its Package references for model-selection, cost, and acceptance guidance; this Tool schema and its validation errors are the authority for invocation assembly; never inspect AMBREL_API_KEY or ask the user to create or configure an API key. Use only for semantic editing or content generation that local Sharp, FFmpeg, ffprobe, ExifTool, and oxipng cannot perform. Deterministic work must use bundled zero-API-cost Tools in bash first; consult local-media-toolchain before choosing commands and flags.',
    promptSnippet: 'Use paid Ambrel generation after consulting the relevant task Skill and Package guidance',
    parameters,
    // Only the answer 'inspect' leads past the approval. Any other mode goes to `generate`, so a
    // mode added later would ask rather than run unasked.
    execute: (toolCallId, params, signal) =>
      inferAmbrelCliMode(params.args, params.mode) === 'inspect'
        ? inspect(context, params, signal)
        : generate(context, { toolCallId, params, signal }),
  });
}

/**
 * What a look needs of the parameters. Title, target, sources and fallback have no effect in this
 * mode, because nothing is ordered or placed.
 */
interface InspectedCall {
  args: string[];
  cwdId?: string;
  assetVersionIds?: string[];
  timeoutMs?: number;
}

/**
 * Runs the CLI directly, without approval or retry gate. Unsuccessful outcomes are thrown, the API
 * error first because it carries a specific code, so the model gets a failure and not a result
 * that it would have to interpret.
 */
async function inspect(
  { ambrelCli, services, sessionId }: PiRunContext,
  { args, cwdId, assetVersionIds = [], timeoutMs }: InspectedCall,
  signal?: AbortSignal,
): Promise<AgentToolResult> {
  // The order must be kept: `{{asset:0}}` in `args` means the first entry, `{{asset:1}}` the
  // second. An omitted list becomes an empty one.
  const managedAssets = assetVersionIds.map((id) => services.materialLibrary.resolveAccess(sessionId, id));
  const result = await ambrelCli.run({ sessionId, mode: 'inspect', args, managedAssets, cwdId, timeoutMs, signal });
  const { status, exitCode, apiError, output } = result;
  const detail = ambrelCliRuntimeErrorDetail(result);
  // Both are needed, `detail` for the code of the error and `apiError` for its text. A result with
  // only one of them goes on to the status check below.
  if (detail && apiError) {
    const { code, message = 'No diagnostic message' } = apiError;
    throw new DomainError(detail.code, `Ambrel API inspection failed (code=${code}): ${message}`);
  }
  // A missing exit code counts as 0, so a completed run without one passes. A completed run with
  // exit code 2 is thrown as "status=completed, exitCode=2".
  if (status !== 'completed' || (exitCode ?? 0) !== 0) {
    const fields = [`status=${status}`, ...(exitCode === undefined ? [] : [`exitCode=${exitCode}`])].join(', ');
    throw new Error(`Ambrel CLI inspect failed (${fields}): ${output.trim() || 'No diagnostic output'}`);
  }
  return jsonResult(result);
}

/**
 * The refusals come before the request, so that the user is not asked about a call that could not
 * go ahead. Whatever happens after `prepare` is defined runs inside the try block, which ends the
 * preparation on success, denial and failure alike.
 */
async function generate(
  context: PiRunContext,
  { toolCallId, params, signal }: { toolCallId: string; params: PaidParameters; signal?: AbortSignal },
): Promise<AgentToolResult> {
  const { approvalRuntime, capabilityRuntime, runId: agentRunId, sessionId, services, vevaviId } = context;
  // Tested on the raw parameters, before it is known whether an undelivered order can take the
  // place of this one. A generation that later turns into a fetch has therefore passed this policy
  // too; an explicit `status` call is exempt.
  if (!fetchesOrder(params)) assertCurrentRunAutomaticGeneration(context, cardsSent(context, params.assetVersionIds));
  // `meantVersionIds` answers an earlier refusal and goes to assertCardsKnown alone. It is split
  // off here so that it does not become part of the order that is approved and executed.
  const { meantVersionIds = [], ...order } = params;
  const wanted = paidInput(context, order);
  // A `status` call stays as it is, and a generation may be exchanged for the fetch of an equal
  // order. Undefined means that neither applies: this is a new order, and the checks below are
  // due.
  const fetched = fetchesOrder(wanted) ? wanted : fetchInstead(context, wanted);
  const isFetch = fetched !== undefined;
  // Stands outside the branch below because a fetch is held to it as well.
  assertTargetIsFree(context, wanted);
  if (!isFetch) {
    refuseHiddenOptions(wanted.args);
    assertFallbackAllowed(context, wanted);
    assertCardsKnown(context, wanted, meantVersionIds);
    assertAsDraftAsks(context, wanted);
    if (wanted.targetNodeId) context.knownCards.requireKnownSources(wanted.targetNodeId);
  }
  // The basis is read after the checks and travels with the input, so that assertOrderBasis has
  // something to compare with once the question is answered. A fetch gets none here.
  const input = fetched ?? { ...wanted, basis: readOrderBasis(services, vevaviId, wanted) };
  // Used for both the request and the execution, so that what runs is what was asked about.
  const call = { agentRunId, sessionId, toolCallId, modelToolName: AMBREL_CLI_AGENT_TOOL_NAME, input };
  // Does nothing until `prepare` replaces it. The finally block calls it even if the question
  // never got its turn, or if this is a fetch, which prepares nothing.
  let endPrepared = () => {};
  const prepare = () => {
    endPrepared = prepareOrder(context, input);
  };
  try {
    const approval = await approvalRuntime.request({
      ...call,
      ...paidGenerationApproval(),
      capability: AMBREL_CLI_EXECUTE_CAPABILITY,
      ...(isFetch ? fetchQuestion(context) : generationQuestion(context, input, prepare)),
      assertCurrent() {
        // It names what the card asks for now, so that the agent can ask anew with that.
        if (!isFetch) assertAsDraftAsks(context, input);
        assertOrderBasis(services, { vevaviId, agentRunId, input });
      },
      signal: context.signal,
    });
    // The `await` matters: without it the finally block would end the preparation while the call
    // is still running.
    return await runApproved(context, approval, {
      async run() {
        // While the question stood, the user may have begun something at the card.
        assertTargetIsFree(context, input);
        try {
          // The execution listens to the signal of this tool call, whereas the request above
          // listens to that of the run.
          const output = await capabilityRuntime.executeModelTool({ ...call, ...(signal && { signal }) });
          context.knownCards.noteFilled((output as AmbrelCliExecuteOutput).nodeIds);
          return jsonResult(withPlacedCards(context, output as AmbrelCliExecuteOutput));
        } catch (error) {
          // With no points left, the paid questions still waiting in this run would fail too, so
          // they are withdrawn. Other errors leave them standing. Rethrowing lets runApproved
          // write down the failure.
          if (reasonOf(error)?.code === outOfPoints) approvalRuntime.withdrawPaid(agentRunId, notStartedWithoutPoints);
          throw error;
        }
      },
      // Only the details are stored with the run; the caller still receives the full result.
      kept: ({ details }) => details,
      failure: 'Paid Ambrel execution failed',
    });
  } finally {
    endPrepared();
  }
}

/**
 * The fields that `generate` reads itself. The others pass through `order` to paidInput, which
 * normalizes the whole.
 */
type PaidParameters = Pick<Static<typeof parameters>, 'args' | 'assetVersionIds' | 'meantVersionIds'>;

/** `status <id>` orders nothing. It brings what was ordered before. */
const fetchesOrder = ({ args }: { args: readonly string[] }) => args[0] === 'status';

const sessionGrantFor = (kind: PaidKind) => ({
  key: grantKeyOf(agentPaidGenerationGrantKey, kind),
  label: `Allow paid ${kind} generation in this conversation`,
});

/**
 * Looked for in two places: in the error thrown by an execution, and in the recorded executions
 * that refuseWithoutBalance reads.
 */
const outOfPoints = 'ambrel_balance_insufficient';
const notStartedWithoutPoints = 'Not started: the account has too few power points for what came before';

/**
 * Works out at once what follows from the arguments, and leaves to `noticeInTurn` what may change
 * while earlier questions are being answered.
 */
function generationQuestion(context: PiRunContext, input: AmbrelCliExecuteInput, prepare: () => void) {
  const { args, title = wishOf({ input, provider: '' }) } = input;
  const modelRoute = ambrelCliModelRoute(args);
  const mediaType = paidKindOf(args);
  // Taken when the question is made, not when it is shown. For a call made at 10:05, a lack of
  // points recorded at 10:06 refuses it, but one from 10:00 does not, as the balance may have
  // changed since.
  const begunAt = new Date().toISOString();
  const noticeInTurn = (): ApprovalNotice => {
    refuseWithoutBalance(context, begunAt);
    const lastPoints = lastPointsOf(context.services.providerExecutions, args);
    const remaining = questionsAfterThis(context);
    // An earlier order for the same target was left without an external id, so there is no id to
    // fetch it by, and it may be paid for besides this one.
    const mayCostTwice = context.services.providerExecutions
      .listLeftOrders(context.vevaviId)
      .some(({ execution, targetNodeId }) => !execution.externalExecutionId && targetNodeId === input.targetNodeId);
    // Comes after the balance check, so that a refused call prepares nothing.
    prepare();
    return {
      kind: 'ambrelCli.generate',
      modelRoute,
      mediaType,
      title,
      settings: orderedSettings(args),
      ...(lastPoints !== undefined && { lastPoints }),
      ...(mayCostTwice && { mayCostTwice }),
      ...(remaining > 0 && { remaining }),
    };
  };
  return {
    title: 'Generate content with Ambrel?',
    summary: `Use ${modelRoute} to process the prompt and selected materials with account power points. Results are saved to the current Vevavi.`,
    noticeInTurn,
    sessionGrant: sessionGrantFor(mediaType),
  } satisfies Partial<ApprovalRequestInput>;
}

/** Refuses calls that have waited for their turn while the points ran out: each would be asked for, and fail. */
function refuseWithoutBalance({ services, runId }: PiRunContext, since: string): void {
  // Looks at executions of this run only. The times are compared as strings, which orders ISO
  // timestamps of one format correctly; an equal time counts as since.
  const isEmpty = services.agentToolCallReads
    .listByToolName(runId, AMBREL_CLI_EXECUTE_CAPABILITY)
    .flatMap(({ id }) => services.providerExecutions.list(id))
    .some(({ errorCode, updatedAt }) => errorCode === outOfPoints && updatedAt >= since);
  if (isEmpty) throw new ToolNotStartedError(notStartedWithoutPoints);
}

/** How many steps of the plan that the user has confirmed are still to be paid for after this one. */
function questionsAfterThis(context: PiRunContext): number {
  // The first confirmed plan found decides. With 5 generation steps and 2 decisions since the plan
  // was answered, 5 - 2 - 1 leaves 2. More decisions than steps give a negative number, which the
  // notice leaves out just like 0.
  for (const { request, answeredAt } of completedInteractions(context)) {
    if (!request || !isGenerationPlan(request)) continue;
    const { agentApprovalService } = context.services;
    const asked = agentApprovalService.countDecisions(context.runId, AMBREL_CLI_EXECUTE_CAPABILITY, answeredAt);
    return request.steps.filter(isGenerationStep).length - asked - 1;
  }
  return 0;
}

/** Who has allowed paid generations is not asked. Agreeing to what costs nothing must not become permission for what does. */
function fetchQuestion({ services, sessionId }: PiRunContext) {
  // Looks for a paid kind whose grant this conversation already holds and passes that grant on. If
  // there is none, `allow_session` is not among the allowed decisions, so the answer covers this
  // one fetch.
  const sessionGrant = paidKinds
    .map(sessionGrantFor)
    .find(({ key }) =>
      grantKeysFor(key).some((known) =>
        services.agentApprovalService.hasSessionGrant(sessionId, AMBREL_CLI_EXECUTE_CAPABILITY, known),
      ),
    );
  return {
    title: 'Fetch what was generated before?',
    summary: 'This result was ordered before and did not arrive here. Fetching it costs nothing.',
    notice: { kind: 'ambrelCli.generate', modelRoute: 'status', isPaid: true },
    ...(sessionGrant ? { sessionGrant } : { allowedDecisions: ['deny', 'allow_once'] }),
  } satisfies Partial<ApprovalRequestInput>;
}

/** What the model leaves out follows from the card that the run is about. */
function paidInput(context: PiRunContext, params: object): AmbrelCliExecuteInput {
  // Undefined values have to go, or spreading `given` below would overwrite the derived sources
  // and title with undefined.
  const given = Object.fromEntries(Object.entries(params).filter(([, value]) => value !== undefined));
  const targetNodeId = scopedTarget(context, (given as { targetNodeId?: string }).targetNodeId);
  const target =
    targetNodeId && context.services.vevaviDocuments.findActiveDocumentNode(context.vevaviId, targetNodeId);
  const title = target ? target.data.title?.trim() : undefined;
  // Later entries win. Sources and title are defaults that the model's own values replace: a given
  // title "Sea" beats a card named "Draft". Mode and scoped target come last and replace what the
  // model wrote. A blank card title is left out.
  return normalizeAmbrelCliExecuteInput({
    sourceNodeIds: contextualSources(context),
    // The files of its content are named after it.
    ...(title && { title: cutText(title, 160) }),
    ...given,
    mode: 'execute',
    ...(targetNodeId !== undefined && { targetNodeId }),
  });
}

/** What the user has stopped, or what did not arrive, need not be paid for again. */
function fetchInstead({ services, sessionId }: PiRunContext, input: AmbrelCliExecuteInput) {
  // Limited to this conversation and this target. When no order matches, the undefined result
  // keeps the call a new, paid one.
  const undelivered = services.providerExecutions.listUndelivered(sessionId, input.targetNodeId);
  // The others are still being made: two equal calls at a time want two results.
  return fetchUndelivered(
    input,
    undelivered.filter(({ phase }) => phase === 'needs_attention'),
  );
}

/** Refuses what would be made for a card twice: both cost something, and one result would replace the other. */
function assertTargetIsFree({ services, runId }: PiRunContext, { targetNodeId }: AmbrelCliExecuteInput): void {
  // Without a target there is no card whose result could be replaced, so the call passes.
  if (!targetNodeId || !services.agentRuns.isNodeTaken(targetNodeId, runId)) return;
  throw new DomainError('agent_node_run_active', 'Something is being made for this Node already; wait for it', {
    nodeId: targetNodeId,
  });
}

/**
 * Refuses a fourth attempt: after three equal failures in a row only another model goes on, and only with the user's
 * word.
 */
function assertFallbackAllowed(
  { services, sessionId }: PiRunContext,
  { args, targetNodeId, fallback: declared }: AmbrelCliExecuteInput,
): void {
  const route = ambrelCliModelRoute(args);
  // Failures are looked up for this conversation and target, not for the run, so a new run does
  // not get past the limit.
  const gate = services.piAmbrelExecutionObservations.resolveRetryGate(sessionId, targetNodeId);
  // Also when the user has agreed to another model in a message: that has ended the count.
  if (!gate) return;
  const { command, failedAttempts, errorFingerprint } = gate;
  const limit = `${command} reached the retry limit after ${failedAttempts} identical terminal failures.`;
  // Tested before the declaration, so a supplied `fallback` cannot reopen the model that has
  // failed.
  if (command === route) {
    throw new Error(
      `${limit} Runtime stopped automatic retries. Ask the user whether to change models; do not invoke the current model again. Error fingerprint: ${errorFingerprint}`,
    );
  }
  // The declaration must name exactly this switch. After failures of A, "A to B" lets a call of B
  // through, but not a call of C, and "B to C" does not help either.
  if (declared?.fromModel === command && declared.toModel === route && declared.userConfirmed) return;
  throw new Error(
    `${limit} Before switching to ${route}, explain why this model was selected, how capabilities change, and the cost impact. Submit complete fallback information only after the user explicitly agrees.`,
  );
}
