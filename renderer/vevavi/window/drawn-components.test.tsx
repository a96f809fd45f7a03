// @vitest-environment happy-dom
import { act } from 'react';
import { expect, test, vi } from 'vitest';
import type { AgentActivity } from '../../../shared/contracts/agent-execution.js';
import { openVevavi } from '../../testing/open-vevavi.js';
import { sampleNode } from '../../testing/sample-snapshot.js';

// React looks for the hook when it is loaded.
await vi.hoisted(async () => (await import('../../testing/count-draws.js')).countDraws());

/**
 * Opens a canvas with forty cards in eight columns and five rows, and adds two helpers to the
 * page: one writes an answer, the other records what a change draws. Card 10, for example, lies at
 * x 440 and y 130.
 */
async function openFortyCards() {
  const nodes = Array.from({ length: 40 }, (_, index) =>
    sampleNode({ id: `card-${index}`, position: { x: (index % 8) * 220, y: Math.floor(index / 8) * 130 } }),
  );
  const page = await openVevavi({ nodes });
  const createdAt = new Date().toISOString();
  return {
    ...page,
    async write(content: string) {
      // The activity keeps its id and createdAt over all writes, so a later write is the same
      // answer grown longer and not a second one. The content is the whole text so far, not the
      // added piece.
      const updatedAt = new Date().toISOString();
      const activity: AgentActivity = { id: 'a', kind: 'assistant', status: 'running', content, createdAt, updatedAt };
      await act(async () => {
        page.desktop.push({ type: 'agent.activity', sessionId: 'session-1', runId: 'run', activity });
        // Waits for a frame inside act, so that drawing put off to the next frame has happened
        // before write returns.
        await new Promise(requestAnimationFrame);
      });
    },
    drawnBy: async (change: () => Promise<void>) => {
      // Draws from before the change must not count. What is returned is a copy, since the next
      // call empties this array again.
      globalThis.drawn.length = 0;
      await change();
      return [...globalThis.drawn];
    },
  };
}

/**
 * Drops repeats but keeps the order of first appearance, on which the exact comparison in the
 * first test relies.
 */
const names = (drawn: typeof globalThis.drawn) => [...new Set(drawn.map(({ name }) => name))];

test('a piece of an answer draws the conversation, and neither canvas nor sidebar nor composer', async () => {
  const page = await openFortyCards();
  // The first piece brings the answer into the conversation, which may draw more. It is left to
  // settle, so that what is counted below is the growth of an answer already there.
  await page.write('Once');
  await page.settle();
  const drawn = await page.drawnBy(() => page.write('Once upon'));
  expect(page.text()).toContain('Once upon');
  expect(names(drawn.filter(({ showsText }) => !showsText))).toEqual(['PanelTimeline', 'AgentTimeline', 'TryAgain']);
});

test('a selected card draws itself and what speaks of the selection', async () => {
  const page = await openFortyCards();
  const drawn = await page.drawnBy(() => page.click('card-3'));
  expect(page.selected()).toEqual(['card-3']);
  // Counted before repeats are dropped: a second draw of the same card fails just as the draw of a
  // neighbour does.
  expect(drawn.filter(({ name }) => name === 'CreativeNode')).toHaveLength(1);
  const untouched = ['WorkspaceSidebar', 'VevaviToolBar', 'VevaviViewControls', 'AgentTimeline', 'ArtifactViewer'];
  expect(names(drawn).filter((name) => untouched.includes(name))).toEqual([]);
});

test('a card that was moved elsewhere leaves the conversation as it is drawn', async () => {
  const page = await openFortyCards();
  // The move arrives as a document delta from the desktop, without a drag on the page.
  const value = { vevaviId: 'vevavi-1', fromRevision: 1, toRevision: 2, changes: [{ nodeId: 'card-3', x: 9, y: 9 }] };
  const drawn = await page.drawnBy(async () => {
    page.desktop.push({ type: 'snapshot.delta', delta: { domain: 'vevavi.document', value } });
    await page.settle();
  });
  expect(page.placeOf('card-3')).toBe('translate(9px,9px)');
  const untouched = ['AgentWorkspace', 'PanelTimeline', 'AgentTimeline', 'PanelComposer'];
  expect(names(drawn).filter((name) => untouched.includes(name))).toEqual([]);
});
