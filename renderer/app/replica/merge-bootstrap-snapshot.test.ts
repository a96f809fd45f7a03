/*
 * Merges two snapshots of one session, the first with a condensing mark and an answer, the second
 * with only a mark under another id, and looks at which activities are left.
 */
import { expect, it } from 'vitest';
import type { AgentActivity } from '../../../shared/contracts/agent-execution.js';
import { previewSnapshot } from '../../testing/preview-workspace.js';
import { mergeBootstrapSnapshot } from './merge-bootstrap-snapshot.js';

it('keeps what the window has shown, and tells once that the conversation was condensed', () => {
  const snapshotWith = (...agentActivity: AgentActivity[]) => {
    const snapshot = previewSnapshot();
    return { ...snapshot, activeSession: { ...snapshot.activeSession!, agentActivity } };
  };
  const times = { createdAt: '2030-01-01T00:00:00.000Z', updatedAt: '2030-01-01T00:00:00.000Z' };
  const condensed = (id: string): AgentActivity => ({
    id: `compaction:${id}`,
    kind: 'system',
    status: 'completed',
    lifecycle: { kind: 'compaction.completed' },
    ...times,
  });
  const answer: AgentActivity = { id: 'answer', kind: 'assistant', status: 'completed', ...times };
  // The shown `compaction:run` is filtered out before the merge, so only the fresh
  // `compaction:entry` tells of the condensing; `answer` is missing from the fresh snapshot and
  // has to survive.
  const merged = mergeBootstrapSnapshot(snapshotWith(condensed('run'), answer), snapshotWith(condensed('entry')));
  expect(merged.activeSession!.agentActivity.map(({ id }) => id)).toEqual(['compaction:entry', 'answer']);
});
