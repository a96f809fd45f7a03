// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import { done, run } from '../../testing/conversation-states.js';
import { HeldReplica, heldView, InWindow } from '../../testing/in-window.js';
import { renderPage } from '../../testing/render-page.js';
import { sampleSnapshot } from '../../testing/sample-snapshot.js';
import { useOpenRuns, useTimeline } from './use-timeline.js';

/**
 * Writes the status of each activity followed by a space, so the text of the page lists them in
 * order; other entries add nothing.
 */
function Steps() {
  const items = useTimeline(false, useOpenRuns(false));
  return items.map((item) => (item.type === 'activity' ? `${item.activity.status} ` : ''));
}

// The activity is stored as running in both cases. Only the status of the run differs, and under a
// queued one the step must come out as failed.
test.each([
  ['running', 'running '],
  ['queued', 'failed '],
] as const)('no step of a paused task counts as running: %s', (status, shown) => {
  const agentActivity = [done(1, 1, { status: 'running' })];
  const replica = new HeldReplica(sampleSnapshot({ session: { runs: [run(status, 2)], agentActivity } }));
  const { container } = renderPage(
    <InWindow replica={replica} view={heldView({})}>
      <Steps />
    </InWindow>,
  );
  expect(container.textContent).toBe(shown);
});
