/*
 * Checks what becomes of a paid picture order when the process that worked on it has gone.
 * `orderPicture` takes a run through its approval, enters the order in the journal, stores a real
 * PNG, walks the order to the wanted phase and then drops the lease of the crashed owner. Its
 * steps build on each other: the stored files carry the id of the order, and the transitions are
 * made under the lease. The tests then run passes of `reconcileProviderExecutions`, bring in
 * faults through the spy on `verifyArtifacts`, and read the journal, the run, the cards and the
 * last message.
 */
import { join } from 'node:path';
import sharp from 'sharp';
import { expect, it, vi } from 'vitest';
import {
  ambrelOpenApiDestination,
  externalDataUsePolicyVersion as policyVersion,
  tovinGatewayDestination,
} from '../../infrastructure/network/ambrel-market-routing.js';
import { AmbrelProviderRecoveryAttentionError } from '../../providers/parse-ambrel-provider-execution-input.js';
import type { ProviderExecutionPhase } from '../../providers/provider-execution.js';
import { transformLocalImages } from '../../providers/transform-local-images.js';
import { composeProviderRecovery } from '../../start-up/compose-provider-recovery.js';
import { openWiredServices } from '../../store/wired-services-fixture.js';
import { responseTo } from '../../testing/approval-fixture.js';

const heron = await sharp({ create: { width: 8, height: 6, channels: 3, background: 'grey' } })
  .png()
  .toBuffer();
const prompt = 'A grey heron';
/**
 * The order matters, as the setup walks this list up to and including the wanted phase:
 * `remote_succeeded` has index 2, so the first three are entered. A phase that is not listed has
 * index -1 and gets no transition at all.
 */
const phases = ['submitting', 'submitted', 'remote_succeeded', 'staging', 'staged'] as const;

/** A picture that the user has ordered and paid for, as a crash has left it. */
async function orderPicture({
  phase = 'staged',
  model = 'eye-1',
}: {
  phase?: ProviderExecutionPhase;
  model?: string;
} = {}) {
  const { services, database, folder } = openWiredServices();
  const { sessionId, vevaviId } = services.workspaceCreation.createManagedProject('Birds');
  const runId = services.agentRunCreation.create({ sessionId, title: prompt, kernel: 'pi' });
  const call = { type: 'tool-call', toolCallId: 'draw', toolName: 'image_generate', input: { prompt } } as const;
  const messages = [{ role: 'assistant' as const, content: [call] }];
  const use = { dataClass: 'internal', policyVersion } as const;
  // The approval names the same destinations, policy version and judging model as the routes in
  // the input of the order below, which refer to it by its id. A changed `model` therefore changes
  // both, and they still agree with each other.
  const agentToolCallId = services.agentApprovalService.pauseAgentRunForApproval(
    runId,
    { ...call, toolName: 'image.generate', kind: 'creative', executionOwner: 'tool_loop' },
    {
      approval: {
        ...call,
        id: 'approval',
        runId,
        capability: 'image.generate',
        executionOwner: 'tool_loop',
        riskClass: 'R3',
        title: prompt,
        summary: prompt,
        allowedDecisions: ['deny', 'allow_once'],
        externalDataUse: [
          { ...use, purpose: 'generate', destination: ambrelOpenApiDestination() },
          { ...use, purpose: 'verify', destination: tovinGatewayDestination, model },
        ],
      },
      context: { messages },
      progress: 24,
      detail: '',
      message: prompt,
    },
  )!;
  services.agentApprovalService.decideAgentRunApproval({
    runId,
    approvalId: 'approval',
    decision: 'allow_once',
    checkpoint: { context: { messages: [...messages, responseTo('approval', true)] }, progress: 28, detail: '' },
  });

  const journal = services.providerExecutions;
  const route = { approvalId: 'approval', policyVersion };
  const { id } = journal.createPreparedExecution({
    sessionId,
    runId,
    agentToolCallId,
    attempt: 1,
    provider: 'ambrel',
    capability: 'image.generate',
    input: {
      prompt,
      aspectRatio: '4:3',
      batchCount: 1,
      sourceNodeIds: [],
      sourceItemIds: ['deleted since'],
      externalRoutes: {
        generate: { ...route, destination: ambrelOpenApiDestination() },
        verify: { ...route, provider: 'tovin', destination: tovinGatewayDestination, model },
      },
    },
  });
  // The files are stored whatever the phase, but the journal learns of them only with `staged`. An
  // order left at `remote_succeeded` thus has a picture on the disk that its record does not
  // mention.
  const artifacts = await transformLocalImages({
    sources: [{ id: 'heron', name: 'heron.png', bytes: heron }],
    format: 'png',
    fit: 'inside',
    rotate: 0,
    flipHorizontal: false,
    flipVertical: false,
    withoutEnlargement: true,
    kernel: 'lanczos3',
    quality: 90,
    artifactRoot: join(folder, 'artifacts'),
    executionId: `${sessionId}:${id}`,
    manifestLifecycle: services.artifactObjectManifestService.lifecycle({
      sessionId,
      agentToolCallId,
      ownerKind: 'provider_execution',
      ownerId: id,
    }),
  });
  // The transitions below are made in the name of this owner, which never releases its lease.
  journal.claimLease(id, 'crashed', 60_000);
  for (const next of phases.slice(0, phases.indexOf(phase as (typeof phases)[number]) + 1)) {
    // The id at the service is known from `submitted` on, and the artifacts come with `staged`;
    // the other steps carry nothing but the phase.
    const remote = next === 'submitted' ? { externalExecutionId: 'remote-1' } : {};
    journal.transition(id, 'crashed', next, { ...remote, ...(next === 'staged' && { result: { artifacts } }) });
  }
  // The lease was taken for a minute and would still hold. Counting every lease as lapsed, as at a
  // restart, lets the recovery claim the order at once.
  journal.recoverInterruptedExecutions({ everyLeaseLapsed: true });

  // The spy calls the real method until a test replaces it, so it can count the checks of a
  // delivery that succeeds.
  const verify = vi.spyOn(services.artifactVerification, 'verifyArtifacts');
  const published: string[] = [];
  // The configured judge and the only model in the catalog are both `eye-1`. An order whose route
  // names `eye-0` no longer matches them.
  const recovery = composeProviderRecovery(services, {
    credentials: { tovinVerifierModel: 'eye-1' },
    models: { modelOptions: () => [{ id: 'eye-1', label: 'Eye' }] },
    publisher: { publishAgentState: (session) => void published.push(session), notifyWorkspaceSnapshot: () => {} },
  });
  return {
    ...recovery,
    services,
    database,
    sessionId,
    runId,
    agentToolCallId,
    verify,
    published,
    // Reads journal and run anew at each call, so a test can compare the state between two passes.
    state: () => {
      const { phase, errorCode, leaseOwner } = journal.requireRecord(id);
      const { status, detail } = services.agentRunReads.get(runId)!;
      return { phase, errorCode, leaseOwner, status, detail };
    },
    cards: () => services.vevaviStateReads.getVevavi(vevaviId).nodes,
    lastWords: () => services.conversationTimeline.listText(sessionId).at(-1)?.content,
  };
}

it('delivers a picture that was stored before a crash, once', async () => {
  const { reconcileProviderExecutions, state, cards, lastWords, verify, published, ...order } = await orderPicture();
  await reconcileProviderExecutions();
  // The second pass must find nothing to do: one check, one card and one published session are
  // expected after both.
  await reconcileProviderExecutions();
  expect(state()).toMatchObject({ phase: 'committed', leaseOwner: undefined, status: 'completed' });
  expect(cards()).toMatchObject([{ data: { description: prompt, items: [{ kind: 'image', width: 8, height: 6 }] } }]);
  expect(verify).toHaveBeenCalledTimes(1);
  expect(verify.mock.calls[0]![0]).toMatchObject({
    externalMultimodalApproval: { approvalId: 'approval', model: 'eye-1' },
  });
  expect(order.services.agentToolCallReads.get(order.agentToolCallId)).toMatchObject({
    status: 'completed',
    output: { artifactCount: 1, status: 'delivered' },
  });
  expect(lastWords()).toContain('Ambrel recovered the task submitted before the interruption');
  expect(published).toEqual([order.sessionId]);
});

it.each([
  ['that was still being made', { phase: 'submitted' }],
  ['that was not fetched yet', { phase: 'remote_succeeded' }],
  ['whose judge is another model now', { model: 'eye-0' }],
] as const)('leaves a picture to the user %s', async (_case, options) => {
  const { reconcileProviderExecutions, state, cards, lastWords, verify } = await orderPicture(options);
  await reconcileProviderExecutions();
  // One pass is enough here, although an ordinary fault would be tried again: these errors count
  // as needing attention, which skips the count of failures.
  expect(state()).toMatchObject({ phase: 'needs_attention', errorCode: 'artifact_reconcile_failed', status: 'failed' });
  expect(lastWords()).toContain('restoring its local Artifacts needs attention');
  expect(cards()).toEqual([]);
  expect(verify).not.toHaveBeenCalled();
});

it('leaves a picture to the user also when its check took longer than the lease lasts', async () => {
  const { reconcileProviderExecutions, state, verify, database } = await orderPicture();
  // The lease runs out in the middle of the check. The recovery has to claim it again before it
  // writes the outcome, and gives it back at the end, hence no owner is left.
  verify.mockImplementationOnce(async () => {
    database.prepare(`UPDATE provider_executions SET lease_expires_at = '2000-01-01T00:00:00.000Z'`).run();
    throw new AmbrelProviderRecoveryAttentionError('The picture cannot be judged');
  });
  await reconcileProviderExecutions();
  expect(state()).toMatchObject({ phase: 'needs_attention', leaseOwner: undefined, status: 'failed' });
});

it('tries again later when the fault may pass', async () => {
  const { reconcileProviderExecutions, state, verify } = await orderPicture();
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  // A plain error may pass, so the order keeps its phase and loses only its lease. The replacement
  // holds for one call; the second pass reaches the real check.
  verify.mockRejectedValueOnce(new Error('fetch timed out'));
  await reconcileProviderExecutions();
  expect(state()).toMatchObject({ phase: 'staged', leaseOwner: undefined });
  expect(warn).toHaveBeenCalledOnce();
  await reconcileProviderExecutions();
  expect(state()).toMatchObject({ phase: 'committed' });
});

it('leaves a picture to the user when the fault does not pass within an hour', async () => {
  const { reconcileProviderExecutions, state, verify, lastWords } = await orderPicture();
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  verify.mockRejectedValue(new Error('A fault that nobody has thought of'));
  // These are 239 passes, one short of the limit of 240 failures. The next one reaches it, and the
  // order goes to the user. The count lives in the memory of this one recovery, so all passes must
  // go through the same object.
  for (let pass = 1; pass < 240; pass += 1) await reconcileProviderExecutions();
  expect(state()).toMatchObject({ phase: 'staged' });
  await reconcileProviderExecutions();
  expect(state()).toMatchObject({ phase: 'needs_attention', status: 'failed' });
  expect(lastWords()).toContain('restoring its local Artifacts needs attention');
});

it('stops with the run, before and during the delivery', async () => {
  const before = await orderPicture();
  // The call is already cancelled when the pass begins, so the order does not get as far as the
  // check.
  before.services.agentRunCancellationService.cancelAgentRun(before.runId);
  await before.reconcileProviderExecutions();
  expect(before.state()).toMatchObject({ phase: 'cancelled', status: 'cancelled' });
  expect(before.verify).not.toHaveBeenCalled();

  const during = await orderPicture();
  during.verify.mockImplementationOnce(async ({ signal }) => {
    during.services.agentRunCancellationService.cancelAgentRun(during.runId);
    // The promise settles only when the attempt has ended, and the attempt is waiting for this
    // very function. To await it here would block both for good.
    void during.cancelProviderRecovery(during.runId);
    signal!.throwIfAborted();
    // Reached only if the signal was not aborted. The error would then count as a passing fault
    // and leave the order `staged`, which fails the expectation below.
    throw new Error('Not stopped');
  });
  await during.reconcileProviderExecutions();
  expect(during.state()).toMatchObject({ phase: 'cancelled', status: 'cancelled' });
  expect(during.cards()).toEqual([]);
  // An attempt is forgotten when it ends, so there is nothing left to wait for.
  expect(during.cancelProviderRecovery(during.runId)).toBeUndefined();
});
