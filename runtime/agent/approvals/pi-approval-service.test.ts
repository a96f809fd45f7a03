import { expect, it, vi } from 'vitest';
import type { ApprovalDecision, InteractionResponse } from '../../../shared/contracts/agent-execution.js';
import type { DurableAgentContext } from '../../modules/agent-execution/domain/durable-agent-context.js';
import { openWiredServices } from '../../store/wired-services-fixture.js';
import { agentPaidGenerationGrantKey, grantKeyOf, paidGenerationApproval } from './paid-generation-approval.js';
import { type ApprovalPhaseReport, type ApprovalRequestInput, PiApprovalService } from './pi-approval-service.js';

/** A running agent that may ask, and the user who answers. */
function openApprovals() {
  const { services } = openWiredServices();
  const { workspaceCreation, agentRunCreation, agentRunReads, agentRuns } = services;
  const { sessionId } = workspaceCreation.createVevavi('Canvas', workspaceCreation.createProject('Project'));
  const runId = agentRunCreation.create({ sessionId, title: 'Run', kernel: 'pi' });
  const phases: string[] = [];
  const publishState = vi.fn();
  const start = () =>
    new PiApprovalService({
      services,
      publishState,
      onPhase: ({ toolCallId, phase }: ApprovalPhaseReport) => void phases.push(`${toolCallId}: ${phase}`),
    });
  let approvals = start();
  const run = () => agentRunReads.get(runId)!;
  return {
    services,
    sessionId,
    runId,
    run,
    phases,
    publishState,
    get approvals() {
      return approvals;
    },
    /** What the runtime knows after a restart is what it has stored. */
    restart: () => {
      approvals = start();
    },
    ask: (toolCallId: string, changes: Partial<ApprovalRequestInput> = {}) => {
      const asked = approvals.request({
        agentRunId: runId,
        sessionId,
        toolCallId,
        modelToolName: 'browser',
        capability: 'browser.interact',
        title: 'Browser',
        summary: `May I do ${toolCallId}?`,
        riskClass: 'R3',
        allowedDecisions: ['deny', 'allow_once'],
        input: { action: toolCallId },
        ...changes,
      });
      asked.catch(() => {}); // The test looks at it later.
      return asked;
    },
    /** Answers the question that the user sees. */
    answer: (decision: ApprovalDecision, interactionResponse?: InteractionResponse) => {
      const { id: approvalId, revision: expectedRevision } = run().approval!;
      return approvals.respond({ sessionId, runId, approvalId, expectedRevision, decision, interactionResponse });
    },
    /** The results that the run has stored, by call. */
    results: () => {
      const { messages } = JSON.parse(agentRuns.getContext(runId)!) as DurableAgentContext;
      const parts = messages.flatMap(({ content }) => (Array.isArray(content) ? content : []));
      return Object.fromEntries(
        parts.flatMap((part) => (part.type === 'tool-result' ? [[part.toolCallId, part.output]] : [])),
      );
    },
  };
}

/** Lets everything happen that waits for nobody. */
const settle = () => new Promise((resolve) => setImmediate(resolve));

const standing = {
  allowedDecisions: ['deny', 'allow_once', 'allow_session'] as ApprovalDecision[],
  sessionGrant: { key: 'origin:https://a.example:form-input', label: 'Allow form input in this conversation' },
};

it('shows one question at a time, in order, while approved tools work side by side', async () => {
  const user = openApprovals();
  const { approvals, runId, run, phases, ask, answer } = user;
  const first = ask('one');
  const second = ask('two');
  const third = ask('three');
  await settle();
  expect(run()).toMatchObject({ status: 'waiting_approval', progress: 24, approval: { toolCallId: 'one' } });

  expect(answer('allow_once')).toMatchObject({ approved: true, continuedInProcess: true });
  const { approvalId } = await first;
  await settle();
  expect(run().approval).toMatchObject({ toolCallId: 'two', summary: 'May I do two?' });
  // The first tool is done only now.
  approvals.complete({ runId, approvalId, result: { page: 'next' }, isError: false });

  answer('deny');
  await expect(second).rejects.toThrow('The user declined the operation');
  await settle();
  answer('allow_once');
  approvals.complete({ runId, approvalId: (await third).approvalId, result: 'timed out', isError: true });
  expect(run()).toMatchObject({ status: 'running', progress: 28 });
  expect(user.results()).toEqual({
    one: { page: 'next' },
    two: { error: { value: 'The user chose not to run this operation' } },
    three: { error: { value: 'timed out' } },
  });
  expect(phases).toEqual([
    ...['two: queued_approval', 'three: queued_approval', 'one: waiting_approval', 'one: executing'],
    ...['two: waiting_approval', 'three: waiting_approval', 'three: executing'],
  ]);
});

it('lets the model hear new words of the user before it asks, or pays, for anything more', async () => {
  const { services, ask, answer, run } = openApprovals();
  let hasUnheardText = false;
  const listening = { ...standing, hasUnheardText: () => hasUnheardText };
  const [shown, next] = [ask('one', listening), ask('two', listening)];
  await settle();
  hasUnheardText = true;
  expect(run().approval).toMatchObject({ toolCallId: 'one' });
  answer('allow_session');
  await expect(shown).resolves.toHaveProperty('approvalId');
  // Nobody would be asked any more, and it costs nothing.
  await expect(next).resolves.toHaveProperty('approvalId');
  const calledOff = 'Not started: the user has written something new';
  await expect(ask('three', { ...listening, capability: 'another' })).rejects.toThrow(calledOff);
  vi.spyOn(services.sessionSettings, 'getApprovalMode').mockReturnValue('allow_all');
  await expect(
    ask('four', { ...listening, ...paidGenerationApproval(), sessionGrant: standing.sessionGrant }),
  ).rejects.toThrow(calledOff);
  hasUnheardText = false;
  await expect(ask('three', { ...listening, capability: 'another' })).resolves.toHaveProperty('approvalId');
});

it('covers what the user was shown, whatever becomes of the input', async () => {
  const { ask, run, answer, approvals, sessionId, runId } = openApprovals();
  const input = { action: 'fill', value: 'Ada' };
  void ask('one');
  const asked = ask('fill', { input });
  input.value = 'somebody else';
  await settle();
  answer('allow_once');
  await settle();
  const { id: approvalId, revision, input: shown } = run().approval!;
  expect(shown).toEqual({ action: 'fill', value: 'Ada' });

  const decide = (changes: object) =>
    approvals.respond({
      sessionId,
      runId,
      approvalId,
      expectedRevision: revision,
      decision: 'allow_once',
      ...changes,
    });
  for (const [problem, changes] of [
    ['stale', { expectedRevision: revision - 1 }],
    ['stale', { approvalId: 'another' }],
    ['stale', { sessionId: 'another' }],
    ['does not allow the requested decision scope', { decision: 'allow_session' }],
    ['interaction response does not match', { interactionResponse: { source: 'form', values: {} } }],
  ] as const) {
    expect(() => decide(changes)).toThrow(problem);
  }
  decide({});
  expect(() => decide({})).toThrow('stale');
  await expect(asked).resolves.toEqual({ approvalId, isAnswered: true });
});

it('takes an answer after a restart, for whoever carries it out then', async () => {
  const user = openApprovals();
  void user.ask('write', { executionOwner: 'tool_loop', capability: 'system.file.write.external' });
  await settle();
  user.restart();
  await expect(user.ask('next')).rejects.toThrow('Only a running Agent Run can request approval');
  const { request, ...outcome } = user.answer('allow_once');
  expect(outcome).toEqual({ approved: true, continuedInProcess: false });
  expect(request).toMatchObject({ toolCallId: 'write', executionOwner: 'tool_loop', input: { action: 'write' } });
  user.approvals.complete({ runId: user.runId, approvalId: request.id, result: { written: true }, isError: false });
  expect(user.results()).toEqual({ write: { written: true } });
  expect(() =>
    user.approvals.complete({ runId: user.runId, approvalId: request.id, result: '', isError: false }),
  ).toThrow('does not match the approved request');
});

it('keeps nothing of a call whose run the user has stopped', async () => {
  const { ask, answer, approvals, runId, services, results } = openApprovals();
  const asked = ask('write');
  await settle();
  answer('allow_once');
  const { approvalId } = await asked;
  services.agentRunUpdates.update(runId, { status: 'cancelled' });
  approvals.cancelRun(runId);
  approvals.complete({ runId, approvalId, result: 'Stopped', isError: true });
  expect(results()).toEqual({});
});

it('asks once for what the user allows for the conversation, and per capability', async () => {
  const { ask, answer, run, services, sessionId } = openApprovals();
  const first = ask('one', standing);
  await settle();
  answer('allow_session');
  await first;
  await expect(ask('two', standing)).resolves.toHaveProperty('approvalId');
  void ask('three', { ...standing, capability: 'another' });
  await settle();
  expect(run().approval).toMatchObject({ toolCallId: 'three' });
  expect(services.agentApprovalService.hasSessionGrant(sessionId, 'another', standing.sessionGrant.key)).toBe(false);
});

it('pays without a question for the kind that was allowed, and for all where earlier versions have asked for all', async () => {
  const ask = async (keys: string[]) => {
    const user = openApprovals();
    for (const [index, key] of keys.entries()) {
      void user.ask(`call ${index}`, { ...paidGenerationApproval(), sessionGrant: { key, label: 'Always' } });
      await settle();
      if (index === 0) user.answer('allow_session');
      await settle();
    }
    return user.run().status;
  };
  const picture = grantKeyOf(agentPaidGenerationGrantKey, 'image');
  const film = grantKeyOf(agentPaidGenerationGrantKey, 'video');
  expect(await ask([picture, picture])).toBe('running');
  expect(await ask([picture, film])).toBe('waiting_approval');
  expect(await ask([agentPaidGenerationGrantKey, film])).toBe('running');
});

it('goes on at once with whatever else waits for what the user allows for the conversation', async () => {
  const { ask, answer, services, sessionId } = openApprovals();
  const another = () => services.agentRunCreation.create({ sessionId, title: 'Run', kernel: 'pi' });
  const runIds = [another(), another(), another()];
  const [covered, alsoCovered] = runIds.map((agentRunId) => ask('one', { ...standing, agentRunId }));
  void ask('two', { ...standing, agentRunId: runIds[2], capability: 'another' });
  void ask('three', standing);
  await settle();
  answer('allow_session');
  await expect(Promise.all([covered, alsoCovered])).resolves.toHaveLength(2);
  expect(runIds.map((id) => services.agentRunReads.get(id)!.status)).toEqual([
    'running',
    'running',
    'waiting_approval',
  ]);
});

it('asks nothing where everything is allowed, except what only the user can say', async () => {
  const { services, sessionId, ask, run, publishState } = openApprovals();
  // Only between runs can the user change it.
  vi.spyOn(services.sessionSettings, 'getApprovalMode').mockReturnValue('allow_all');
  await expect(ask('one')).resolves.toHaveProperty('approvalId');
  expect(publishState.mock.calls).toEqual([[sessionId]]);
  void ask('form', { ignoreSessionApprovalMode: true });
  await settle();
  expect(run().status).toBe('waiting_approval');
});

it('lets nobody wait for a run that was stopped or a runtime that has closed', async () => {
  const user = openApprovals();
  const stop = new AbortController();
  const [shown, queued, last] = [user.ask('one'), user.ask('two', { signal: stop.signal }), user.ask('three')];
  await settle();
  stop.abort();
  await expect(queued).rejects.toThrow('Approval wait was cancelled');
  user.approvals.cancelRun('another run');
  await settle();
  expect(user.run().approval).toMatchObject({ toolCallId: 'one' });
  user.approvals.cancelRun(user.runId);
  await expect(shown).rejects.toThrow('Approval wait was cancelled');
  await expect(last).rejects.toThrow('Approval wait was cancelled');
  expect(user.phases).not.toContain('three: waiting_approval');

  user.restart();
  user.answer('allow_once');
  const [open, behind] = [user.ask('four'), user.ask('five')];
  await settle();
  user.approvals.close();
  await expect(open).rejects.toThrow('Agent Runtime is closed');
  await expect(behind).rejects.toThrow('Agent Runtime is closed');
  await expect(user.ask('six')).rejects.toThrow('Agent Runtime is closed');
});

it('loses no answer when pages cannot be told, or when the wait ends in the same moment', async () => {
  const { ask, answer, publishState, run } = openApprovals();
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  publishState.mockImplementation(() => {
    throw new Error('The window has gone');
  });
  const asked = ask('one');
  await settle();
  expect(answer('allow_once').continuedInProcess).toBe(true);
  await expect(asked).resolves.toHaveProperty('approvalId');
  expect(warn).toHaveBeenCalledTimes(2);
  publishState.mockReset();

  const stop = new AbortController();
  const stopped = ask('two', { signal: stop.signal });
  await settle();
  stop.abort();
  // Nobody hears it any more, so the caller must carry it out.
  expect(answer('allow_once').continuedInProcess).toBe(false);
  await expect(stopped).rejects.toThrow('Approval wait was cancelled');
  expect(run().status).toBe('running');
});

it('refuses an outcome that differs from the one that the durable task has recorded', async () => {
  const { ask, answer, approvals, runId, services, results } = openApprovals();
  const asked = ask('one');
  await settle();
  answer('allow_once');
  const { approvalId } = await asked;
  const output = { type: 'error-text', value: 'The page has gone' } as const;
  services.agentToolBatchService.checkpointDurableTaskToolCallOutcome(runId, {
    toolCallId: 'one',
    toolName: 'browser',
    output,
  });
  const complete = (isError: boolean) => approvals.complete({ runId, approvalId, result: 'other text', isError });
  expect(() => complete(false)).toThrow('does not match the Durable Task result');
  complete(true);
  expect(results()).toEqual({ one: output });
});

it.each<[string, Partial<ApprovalRequestInput>]>([
  ['Approval identity fields cannot be empty', { capability: ' ' }],
  ['Approval Session grant is invalid', { sessionGrant: standing.sessionGrant }],
  ['Approval Session grant is invalid', { ...standing, sessionGrant: { key: 'k'.repeat(241), label: 'Label' } }],
  ['Approval Session decision does not match the grant declaration', { ...standing, sessionGrant: undefined }],
  ['Approval decision scope is invalid', { allowedDecisions: ['allow_once'] }],
  ['is not Tool JSON', { input: { at: undefined } }],
  ['Approval parent Agent Run is invalid', { sessionId: 'another' }],
  ['Approval parent Agent Run is invalid', { agentRunId: 'another' }],
])('refuses to ask: %s', async (problem, changes) => {
  const { ask, run } = openApprovals();
  await expect(ask('one', changes)).rejects.toThrow(problem);
  expect(run().status).toBe('running');
  // And holds up nobody.
  void ask('two');
  await settle();
  expect(run().approval).toMatchObject({ toolCallId: 'two' });
});
