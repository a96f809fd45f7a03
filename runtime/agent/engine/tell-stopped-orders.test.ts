/*
 * Takes two generation orders of one run, of which one reaches the provider, and checks what the
 * next agent is told once the run is cancelled. The wish and the arguments for fetching the result
 * must appear in one message, and a second call must add nothing.
 */
import { expect, it } from 'vitest';
import { messageText } from '../../../packages/agent-loop/index.js';
import { openInterruptedRun } from '../transcripts/recovery-fixture.js';
import { tellStoppedOrders } from './tell-stopped-orders.js';

it('tells once what was ordered already when the user stopped the agent', () => {
  const { runId, sessionId, services, transcript } = openInterruptedRun();
  const { providerExecutions, agentToolCallLifecycle, agentRunCancellationService } = services;
  const order = (prompt: string) => {
    const input = { args: ['z-image', '--prompt', prompt] };
    const call = { toolCallId: prompt, toolName: 'ambrel.cli.execute', kind: 'creative', input } as const;
    const agentToolCallId = agentToolCallLifecycle.beginAgentToolCall(runId, call).step.id;
    const made = { runId, sessionId, agentToolCallId, attempt: 1, provider: 'ambrel.cli.z-image', input };
    const { id } = providerExecutions.createPreparedExecution({ ...made, capability: 'ambrel.cli.execute' });
    return id;
  };
  const [paid] = ['A boat', 'A ship'].map(order) as [string, string];
  // The lease comes first, then the submission under the same owner; the recorded remote id later
  // becomes the second of the told arguments.
  providerExecutions.claimLease(paid, 'me', 60_000);
  providerExecutions.beginSubmission(paid, 'me');
  providerExecutions.recordSubmitted(paid, 'me', 'remote-1');
  const tell = () => {
    const vevaviId = services.vevaviDocumentIdentity.resolveVevaviId(sessionId);
    tellStoppedOrders({ sessionId, vevaviId, services }, transcript);
    return transcript.userMessages().map(messageText);
  };
  // The run is not cancelled yet, so its orders are filtered out.
  expect(tell()).toEqual([]);
  agentRunCancellationService.cancelAgentRun(runId);
  providerExecutions.markNeedsAttention({ id: paid, owner: 'me', code: 'polling_incomplete', message: 'Stopped' });
  // The second call drops the message already known, so anything it adds again would land in more.
  const [told, ...more] = [...tell(), ...tell().slice(1)];
  expect(told).toContain('{"wish":"A boat","args":["status","remote-1"]}');
  // This order was prepared but never submitted, so it must not be named as ordered.
  expect([told?.includes('A ship'), more]).toEqual([false, []]);
});
