/*
 * Carries out the commands by which a card itself orders, fetches or gives up paid results. A
 * command becomes a call, the call gets a run of its own, and within that run the user is asked
 * before the tool is executed. An equal order whose result was never delivered is fetched instead
 * of being ordered anew. What an order rests on is recorded early and compared again later, so
 * that a card changed in between stops it. Results left over from an interruption take the same
 * path without a command from the user.
 */
import { randomUUID } from 'node:crypto';
import type { ApprovalRuntime } from '../agent/approvals/approval-runtime.js';
import {
  grantKeyOf,
  paidGenerationApproval,
  vevaviDirectPaidGenerationGrantKey,
} from '../agent/approvals/paid-generation-approval.js';
import { runApproved } from '../agent/tools/approved-call.js';
import { type OrderPreparation, prepareOrder } from '../agent/tools/prepare-order.js';
import { normalizeAgentToolBatchError } from '../kernel/normalize-agent-tool-batch-error.js';
import { pageCommandCalls } from '../modules/durable-task/durable-task-binding.js';
import { failureText } from '../modules/durable-task/durable-task-errors.js';
import { lastPointsOf } from '../providers/open-orders.js';
import type { Services } from '../store/store-services.js';
import {
  AMBREL_CLI_AGENT_TOOL_NAME,
  AMBREL_CLI_EXECUTE_CAPABILITY,
} from '../tool-adapters/ambrel-cli-execute-contract.js';
import { fetchUndelivered } from '../tool-adapters/fetch-undelivered.js';
import { assertOrderBasis, readOrderBasis } from '../tool-adapters/order-basis.js';
import type { CapabilityRuntime } from '../tool-runtime/bound-tool.js';
import { type CardRunParts, carryOutCardRun } from './card-run.js';
import { createCommandHandler } from './command-handler.js';
import { type DirectGenerationCall, directGenerationCall, type ReadNodes } from './direct-generation-call.js';
import { expandImageCall, removeBackgroundCall } from './direct-image-tool-call.js';
import { paidResultCall } from './paid-result-call.js';

export interface DirectGenerationCommandDependencies extends CardRunParts {
  services: CardRunParts['services'] &
    Services<
      | 'vevaviDocumentIdentity'
      | 'vevaviDocuments'
      | 'vevaviStateReads'
      | 'providerExecutions'
      | 'agentRunCreation'
      | 'agentToolCallLifecycle'
      | 'workspaceCopy'
      | 'materialLibrary'
      | 'sessionActivation'
    >;
  approvalRuntime: ApprovalRuntime;
  capabilityRuntime: CapabilityRuntime;
  ambrelCli: OrderPreparation['ambrelCli'];
}

/** How ids of tool calls begin, and what is said of a failure that says nothing itself, for each kind of call. */
const kinds: Readonly<Record<DirectGenerationCall['kind'], { idPrefix: string; failure: string }>> = {
  directGenerateImage: { idPrefix: '', failure: 'Direct generation failed' },
  directGenerateVideo: { idPrefix: '', failure: 'Direct generation failed' },
  directRemoveBackground: { idPrefix: 'remove-background-', failure: 'Background removal failed' },
  directExpandImage: { idPrefix: 'expand-', failure: 'Image expansion failed' },
};

/** Paid generation that a card asks for by itself. No agent is at work; the user is asked all the same. */
export function createDirectGenerationCommandHandler(dependencies: DirectGenerationCommandDependencies) {
  const { services } = dependencies;
  const { vevaviDocumentIdentity, vevaviStateReads, providerExecutions, workspaceCopy, sessionActivation } = services;
  // Wraps a function that builds a call into the handler of a command, so that generation,
  // background removal and expansion share the search for undelivered results and the check for
  // changes.
  const carryOut =
    <Command extends { sessionId: string }>(
      createCall: (command: Command, readNodes: ReadNodes, copy: typeof workspaceCopy) => DirectGenerationCall,
    ) =>
    async (command: Command) => {
      const { sessionId } = command;
      const vevaviId = vevaviDocumentIdentity.resolveVevaviId(sessionId);
      // A function rather than a list: the nodes are read when the builder of the call asks for
      // them.
      const readNodes = () => vevaviStateReads.getVevavi(vevaviId, { accessSessionId: sessionId }).nodes;
      const call = createCall(command, readNodes, workspaceCopy);
      const undelivered = providerExecutions.listUndelivered(sessionId, call.targetNodeId);
      const fetched = fetchUndelivered(call.input, undelivered);
      // The basis has to be read before the project is brought up to date. Read afterwards, it
      // would already contain the change from the other machine, and the comparison below would
      // find no difference.
      const basis = readOrderBasis(services, vevaviId, call.input);
      // Somebody may have made it already on another machine, from which the folder of the project has come.
      sessionActivation.bringActiveProjectUpToDate();
      // There is no run yet, hence the empty id. An order that is outdated already fails here,
      // before a run is created or a question asked.
      assertOrderBasis(services, { vevaviId, agentRunId: '', input: { ...call.input, basis } });
      // A fetched call carries its own input without the basis just read, and is marked as paid. A
      // new order takes the basis along, because it is compared once more around the user's
      // answer.
      await generate(
        dependencies,
        sessionId,
        fetched
          ? { ...call, input: fetched, question: { ...call.question, isPaid: true } }
          : { ...call, input: { ...call.input, basis } },
      );
    };
  return createCommandHandler({
    'vevavi.directGenerateImage': carryOut(directGenerationCall),
    'vevavi.fetchPaidResult': async ({ sessionId, orderId }) => {
      const left = providerExecutions.listLeftOrders(vevaviDocumentIdentity.resolveVevaviId(sessionId));
      await generate(dependencies, sessionId, paidResultCall(left.find(({ execution }) => execution.id === orderId)));
    },
    'vevavi.giveUpPaidResult': ({ sessionId, orderId }) => {
      const left = providerExecutions.listLeftOrders(vevaviDocumentIdentity.resolveVevaviId(sessionId));
      // An id that is not among the orders left on this canvas changes nothing, but the snapshot
      // is sent out all the same.
      if (left.some(({ execution }) => execution.id === orderId)) providerExecutions.giveUp(orderId);
      dependencies.notifySnapshot();
    },
    'vevavi.recoverPaidResults': ({ damagedDatabase }) => {
      providerExecutions.recoverOrders(damagedDatabase);
      dependencies.notifySnapshot();
    },
    'vevavi.directRemoveBackground': carryOut(removeBackgroundCall),
    'vevavi.directExpandImage': carryOut(expandImageCall),
  });
}

/**
 * Fetches for empty cards what was ordered before the sign-in or the network was lost. What the user has stopped stays until
 * they ask for it.
 */
export function fetchInterruptedResults(dependencies: DirectGenerationCommandDependencies): void {
  const { providerExecutions, agentRunReads, vevaviDocuments } = dependencies.services;
  // Without a canvas id the list is not narrowed to one canvas, as it is in the commands above.
  for (const order of providerExecutions.listLeftOrders()) {
    const { externalExecutionId, errorCode, runId, sessionId } = order.execution;
    // Both must hold: the query for the result failed, and the run ended as failed. A run that the
    // user stopped ends as cancelled and is passed over here.
    const wasInterrupted = errorCode === 'provider_query_failed' && agentRunReads.get(runId)?.status === 'failed';
    const card = order.targetNodeId && vevaviDocuments.findActiveDocumentNode(order.vevaviId, order.targetNodeId);
    // An order without an external id has nothing by which it could be fetched. A card that is
    // gone, or is no longer a draft, is not to be filled behind the user's back.
    if (!externalExecutionId || !wasInterrupted || !card || card.data.draft === undefined) continue;
    // Not awaited, so one order that waits or fails does not hold up the others. The catch keeps
    // its failure from becoming an unhandled rejection.
    generate(dependencies, sessionId, paidResultCall(order)).catch((error) => {
      console.warn(`[Agent Runtime] The result of the order ${order.execution.id} was not fetched`, error);
    });
  }
}

async function generate(
  dependencies: DirectGenerationCommandDependencies,
  sessionId: string,
  call: DirectGenerationCall,
): Promise<void> {
  const { agentRunCreation, workspaceCopy } = dependencies.services;
  const { kind, targetNodeId: vevaviNodeId } = call;
  const title = workspaceCopy(`run.${kind}.title`);
  // The run exists before the question does, because the approval and the tool call both carry its
  // id. A call without a target card gives a run that belongs to no card.
  const runId = agentRunCreation.create({ sessionId, title, kernel: 'pi', vevaviNodeId });
  await carryOutCardRun(dependencies, {
    runId,
    // The signal belongs to the run and is handed down to the tool, so that stopping the run can
    // also end a call in progress.
    work: (signal) => payFor(dependencies, { runId, sessionId, call, signal }),
    completed: workspaceCopy(`run.${kind}.completed`),
    describeFailure: (error) => describeFailure(error, kinds[kind].failure),
  });
}

async function payFor(
  { services, approvalRuntime, capabilityRuntime, ambrelCli }: DirectGenerationCommandDependencies,
  {
    runId,
    sessionId,
    call,
    signal,
  }: { runId: string; sessionId: string; call: DirectGenerationCall; signal: AbortSignal },
): Promise<void> {
  const { kind, input, question } = call;
  const { idPrefix, failure } = kinds[kind];
  // The same object goes into the approval request and into the execution, so what is run is
  // exactly what the user was asked about.
  const toolCall = {
    agentRunId: runId,
    sessionId,
    toolCallId: `${pageCommandCalls.toolCallIdPrefix}${idPrefix}${randomUUID()}`,
    modelToolName: AMBREL_CLI_AGENT_TOOL_NAME,
    input,
    signal,
  };
  const { title, summary, modelLabel, batch, isPaid, isAgreed } = question;
  const lastPoints = isPaid ? undefined : lastPointsOf(services.providerExecutions, input.args);
  // Background removal and expansion count as images. They therefore share the grant key of image
  // generation: a session permission given for one covers the others, but not video.
  const mediaType = kind === 'directGenerateVideo' ? 'video' : 'image';
  const vevaviId = services.vevaviDocumentIdentity.resolveVevaviId(sessionId);
  // Preparation begins before the user answers, and only for a new order. What it returns ends it
  // again, which the finally block does after a refusal or failure too.
  const endPrepared = isPaid ? undefined : prepareOrder({ sessionId, ambrelCli, services }, input);
  try {
    const approval = await approvalRuntime.request({
      ...toolCall,
      ...paidGenerationApproval(),
      capability: AMBREL_CLI_EXECUTE_CAPABILITY,
      title,
      summary,
      // Compares the order with the cards again, this time with the id of the run. If the card has
      // changed while the question was open, agreeing to it no longer places the order.
      assertCurrent: () => assertOrderBasis(services, { vevaviId, agentRunId: runId, input }),
      notice: {
        kind: 'vevaviDirect.generate',
        mediaType,
        modelLabel,
        batch,
        ...(lastPoints !== undefined && { lastPoints }),
        ...(isPaid && { isPaid }),
      },
      completion: 'in_process',
      // Agreeing to what costs nothing must not become permission for what does.
      ...(isPaid
        ? { allowedDecisions: ['deny', 'allow_once'] }
        : {
            sessionGrant: {
              key: grantKeyOf(vevaviDirectPaidGenerationGrantKey, mediaType),
              label: `Allow direct paid ${mediaType} generation on this Vevavi`,
            },
          }),
      // Permission for all that the agent does is none for this.
      ignoreSessionApprovalMode: true,
      isAgreed,
    });
    await runApproved({ runId, services, approvalRuntime }, approval, {
      run: () => capabilityRuntime.executeModelTool(toolCall),
      failure,
    });
  } finally {
    endPrepared?.();
  }
}

/**
 * Prefers the text meant for the user over the message of the error: with the message "Tool
 * failed" and the outcome "No power points are left", the run shows the latter. Empty strings are
 * passed over, and a thrown null or a value with neither field leads to the fallback.
 */
function describeFailure(error: unknown, fallback: string): string {
  const { outcomeText, message } = (error ?? {}) as { outcomeText?: unknown; message?: unknown };
  const text = [outcomeText, message].find((value) => typeof value === 'string' && value !== '');
  return normalizeAgentToolBatchError(failureText(error, (text as string | undefined) ?? fallback));
}
