/*
 * Checks that runApproved writes an ordinary failure to both the tool call and the approval,
 * writes nothing when the runtime is stopping, and passes the error on in both cases.
 */
import { expect, it, vi } from 'vitest';
import { runtimeStopped } from '../../modules/durable-task/runtime-stopped.js';
import { type ApprovedCallContext, runApproved } from './approved-call.js';

it.each([
  ['a failure of the call', 'No such model', 1],
  ['nothing when the application stops in the middle', runtimeStopped, 0],
])('notes %s', async (_case, message, notes) => {
  const complete = vi.fn();
  const failAgentToolCall = vi.fn();
  const context = {
    runId: 'run',
    services: { agentToolCallLifecycle: { failAgentToolCall } },
    approvalRuntime: { complete },
  } as unknown as ApprovedCallContext;
  const run = () => Promise.reject(new Error(message));
  const call = runApproved(context, { approvalId: 'approval', agentToolCallId: 'call' }, { run });
  await expect(call).rejects.toThrow(message);
  // The two records must agree: [1, 1] after a failure, [0, 0] after a stop.
  expect([complete, failAgentToolCall].map(({ mock }) => mock.calls.length)).toEqual([notes, notes]);
});
