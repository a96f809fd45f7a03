/*
 * Checks how unfinished orders look after a restart, which failures need a person and which stored
 * pictures can be used. The projection tests share one helper: it starts a run with one tool call,
 * puts the order of that call into a given phase, settles the call if asked to, projects the
 * unsettled orders of the journal, and returns the call, the run and the notices.
 */
import { expect, it } from 'vitest';
import { persistedConversationCopy } from '../../../shared/copy/persisted-conversation-copy.js';
import type { ProviderExecutionPhase } from '../../providers/provider-execution.js';
import { ProviderExecutionJournal } from '../../providers/provider-execution-journal.js';
import { openAgentRunEndings } from '../../testing/agent-run-endings-fixture.js';
import { projectProviderExecutionRecoveryStates } from './project-provider-executions.js';
import { providerRecoveryNeedsAttention } from './provider-recovery-attention.js';
import { stagedProviderArtifacts } from './staged-provider-artifacts.js';

/** A run whose tool call has ordered something, and what a start makes of it. */
function interrupted(phase: ProviderExecutionPhase, settle?: 'completed' | 'failed') {
  const { startRun, toolCalls, toolCallReads, runUpdates, database, run, sessionId } = openAgentRunEndings();
  const runId = startRun({});
  const call = { toolCallId: 'call', toolName: 'ambrel_cli', kind: 'creative', input: {} } as const;
  const { step } = toolCalls.beginAgentToolCall(runId, call);
  const journal = new ProviderExecutionJournal({ database });
  const order = { sessionId, runId, agentToolCallId: step.id, attempt: 1, input: {} };
  const { id } = journal.createPreparedExecution({ ...order, provider: 'ambrel', capability: 'image.generate' });
  // Writes the phase straight into the row, so a case need not pass through the phases before it.
  // The result matters for a committed order, whose call takes it as output.
  database
    .prepare('UPDATE provider_executions SET phase = ?, result_json = ? WHERE id = ?')
    .run(phase, '{"nodeId":"card"}', id);
  // Settled before the projection runs, as if the call had ended before the restart.
  if (settle === 'completed') toolCalls.completeAgentToolCall(step.id, 'first');
  if (settle === 'failed') toolCalls.failAgentToolCall(step.id, 'Refused');
  const notices: string[] = [];
  const timeline = { addSystemEvent: (_sessionId: string, notice: string) => void notices.push(notice) };
  const services = { toolCalls, toolCallReads, runUpdates, timeline };
  projectProviderExecutionRecoveryStates(journal.listUnsettled(), services, (...copy) =>
    persistedConversationCopy('en-US', ...copy),
  );
  return { call: toolCallReads.get(step.id), run: run(runId), notices };
}

// Each row holds a phase, then the fields expected of the call and of the run. Fields that a row
// leaves out are not checked.
it.each<[ProviderExecutionPhase, object, object]>([
  ['prepared', { status: 'running' }, { status: 'running' }],
  ['submission_unknown', { status: 'failed', error: expect.stringMatching(/uncertain/) }, { status: 'failed' }],
  ['needs_attention', { status: 'failed' }, { status: 'failed', progress: 100 }],
  ['polling', { status: 'running', progress: 45 }, { status: 'running', progress: 45 }],
  ['staged', { status: 'running', progress: 92 }, { status: 'running', progress: 92 }],
  ['committed', { status: 'completed', output: { nodeId: 'card' } }, { status: 'completed', progress: 100 }],
])('shows after a restart what has become of an order that is %s', (phase, call, run) => {
  expect(interrupted(phase)).toMatchObject({ call, run });
});

it('tells the conversation of an order that may have been paid for', () => {
  // The notice belongs to the moment when the call is found to have failed: a call that had failed
  // already gives none, and neither does an order that is still polling.
  expect(interrupted('submission_unknown').notices).toEqual([expect.stringMatching(/result is uncertain/)]);
  expect(interrupted('submission_unknown', 'failed').notices).toEqual([]);
  expect(interrupted('polling').notices).toEqual([]);
});

it('revives nothing that has ended', () => {
  expect(interrupted('polling', 'failed').call).toMatchObject({ status: 'failed', error: 'Refused' });
  // The order has {"nodeId":"card"} as its result, yet the call keeps the output it was completed
  // with.
  expect(interrupted('committed', 'completed').call).toMatchObject({ output: 'first' });
});

// 404 is among the client errors that count as permanent, 408 is left out of them as a time-out,
// and 500 is no client error. The last row has a message that says nothing; the name of the error
// decides.
it.each([
  ['Artifact download failed (HTTP 404)', true],
  ['Artifact download failed (HTTP 408)', false],
  ['HTTP 500', false],
  ['The operation timed out', false],
  ['路径无效', true],
  ['The target Node does not exist', true],
  ['Provider execution has no recoverable staged manifest', true],
  [Object.assign(new Error('Later'), { name: 'ArtifactVerificationError' }), true],
])('%s needs a person: %s', (error, needed) => {
  expect(providerRecoveryNeedsAttention(error)).toBe(needed);
});

it('finds the pictures that were stored before the recovery was interrupted', () => {
  const picture = { id: 'a', name: 'A', kind: 'image', localPath: '/a.png' };
  // One usable picture, then one of the wrong kind, one without a path, and an entry that is no
  // object at all.
  const artifacts = [picture, { ...picture, kind: 'video' }, { ...picture, localPath: undefined }, null];
  expect(stagedProviderArtifacts({ result: { artifacts } })).toEqual([picture]);
  expect(stagedProviderArtifacts({ result: [picture] })).toEqual([]);
});
