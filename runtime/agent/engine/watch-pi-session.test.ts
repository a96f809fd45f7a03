/*
 * Replays tool events by hand through a fake session to check that `watchPiSession` keeps
 * `nodeIds` equal to the cards of the calls still running, while calls overlap.
 */
import { expect, test } from 'vitest';
import type { AgentSessionEvent } from '../../../packages/agent-loop/index.js';
import { type WatchedPiSession, watchPiSession } from './watch-pi-session.js';

test('only the cards of calls that are under way count as worked on', () => {
  // Does nothing until `watchPiSession` subscribes, when the fake session swaps in the real
  // listener.
  let tell = (_event: AgentSessionEvent) => {};
  const nodeIds = new Set<string>();
  watchPiSession({
    context: { services: { getAppLocale: () => 'en-US' }, notify() {}, notifySnapshot() {} },
    session: {
      subscribe(listener: typeof tell) {
        tell = listener;
        return () => {};
      },
    },
    budget: { observe() {} },
    nodeIds,
  } as unknown as WatchedPiSession);
  const call = (toolCallId: string, nodeId: string) => ({
    toolCallId,
    toolName: 'vevavi_resize_node',
    args: { nodeId },
  });
  // With `isError` false the check for an open question returns early, so the fake services need
  // no `agentRunReads`.
  const end = (toolCallId: string) =>
    tell({
      type: 'tool_execution_end',
      toolCallId,
      toolName: 'vevavi_resize_node',
      result: { content: [] },
      isError: false,
    });
  tell({ type: 'tool_execution_start', ...call('1', 'a') });
  tell({ type: 'tool_execution_start', ...call('2', 'b') });
  expect([...nodeIds]).toEqual(['a', 'b']);
  end('1');
  expect([...nodeIds]).toEqual(['b']);
  end('2');
  expect([...nodeIds]).toEqual([]);
});
