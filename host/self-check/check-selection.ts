/*
 * Selects cards on the canvas and tries what can be done with a selection: splitting, duplicating
 * and grouping. Selecting uses real mouse input at computed points, while menus and buttons are
 * driven by events within the page. `readSelection` ties the parts together, as its length tells
 * how many cards are selected and its numbers how many assets each shows. Counts taken before an
 * action are compared with those after it, so the order of reading and acting matters.
 */
import { setTimeout as pause } from 'node:timers/promises';
import type { Point } from '../../shared/contracts/foundation.js';
import { type DrivenPage, menuEntry, patiently } from './driven-page.js';

export async function selectFirstTwo(page: DrivenPage): Promise<void> {
  // Mouse and key input goes to the window itself, so it is brought into focus first.
  page.focus();
  await page.clickAt(await findSelectableNode(page));
  // The search runs again and skips the card just selected, so it finds another one. The held key
  // adds that card to the selection instead of replacing it.
  await page.clickAt(await findSelectableNode(page), 'Meta');
  await pause(350);
  await patiently(async () => {
    const { length } = await readSelection(page);
    if (length < 2) throw new Error(`Diagnostics selected only ${length} Vevavi nodes`);
  });
}

/** Where to click for the first card with content that is not selected yet, and that nothing covers at this place. */
function findSelectableNode(page: DrivenPage): Promise<Point> {
  return patiently(async () => {
    const point = await page.run(() => {
      for (const node of document.querySelectorAll('.react-flow__node:not(.selected)')) {
        if (node.querySelector('.creative-node--operation, .creative-node--group')) continue;
        const { left, bottom, width, height } = node.getBoundingClientRect();
        // The point lies near the lower left corner, but never further in than a quarter of the
        // card. With left 100, bottom 300, width 200 and height 120 it is (118, 286); a width of
        // 40 would move it in by 10 instead of 18.
        const x = Math.round(left + Math.min(18, width / 4));
        const y = Math.round(bottom - Math.min(14, height / 4));
        // Outside the visible part of the page `elementFromPoint` gives null, which no node
        // contains, so cards out of view are passed over as well.
        if (node.contains(document.elementFromPoint(x, y))) return { x, y };
      }
      return undefined;
    });
    if (!point) throw new Error('Diagnostics could not find two selectable Vevavi content nodes');
    return point;
  });
}

/** How many assets each of the selected cards shows. */
function readSelection(page: DrivenPage): Promise<number[]> {
  return page.run(() =>
    [...document.querySelectorAll('.react-flow__node.selected')].map(
      (node) => node.querySelectorAll('.asset-tile').length,
    ),
  );
}

export async function actOnSelection(page: DrivenPage, action: string): Promise<void> {
  if (action === 'split') await splitAssets(page);
  else if (action === 'duplicate') await duplicateSelection(page);
  else if (action === 'group') {
    await patiently(async () => {
      if ((await page.click('[data-diagnostic-action="group"]')) !== 'clicked') throw missingAction(action);
    });
    await pause(650);
  } else throw new Error(`Unknown Vevavi selection diagnostic action: ${action}`);
}

const missingAction = (action: string) =>
  new Error(`Diagnostics could not find the Vevavi selection action: ${action}`);

/** The application has no button for it: users copy and paste. */
async function duplicateSelection(page: DrivenPage): Promise<void> {
  // Read before anything is pasted, because pasting may change what is selected. The number also
  // decides which copy entry the menu should have.
  const { length: count } = await readSelection(page);
  await choose(page, '.react-flow__node.selected', menuEntry(count > 1 ? 'copy-many' : 'copy'));
  // Has to be counted before the paste: with 2 cards selected among 7, the check below expects 9
  // in the end.
  const before = await page.count('.react-flow__node');
  await choose(page, '.react-flow__pane', menuEntry('paste'));
  await patiently(async () => {
    const added = (await page.count('.react-flow__node')) - before;
    if (added !== count) throw new Error(`Diagnostics duplicated ${added} of ${count} Vevavi nodes`);
  });
}

async function choose(page: DrivenPage, target: string, entry: string): Promise<void> {
  await patiently(async () => {
    // Opened anew on each attempt, since the entries may differ once the page has caught up.
    await page.openMenu(target);
    await pause(100);
    if ((await page.click(entry)) !== 'clicked') throw missingAction('duplicate');
  });
  await pause(650);
}

/** Gives each asset of the first card that holds several a card of its own. */
async function splitAssets(page: DrivenPage): Promise<void> {
  // The sibling combinator asks for a tile that follows another, so a card with a single asset
  // does not match.
  const card = '.react-flow__node:has(.asset-tile ~ .asset-tile)';
  await page.click('.react-flow__pane'); // the menu of several selected cards is another one
  await patiently(async () => {
    if (!(await page.openMenu(card))) throw new Error('Diagnostics could not find a multi-asset node to split');
  });
  // Counted before the split, while the card still holds all its assets.
  const itemCount = await page.run((selector) => {
    const node = document.querySelector(selector);
    // The last tile counts the assets that have none.
    const others = node?.querySelector('.asset-tile__more')?.textContent ?? 0;
    // `Number` reads '+3' as 3, so four tiles and that text make 7. Without the counting tile 0 is
    // added.
    return (node?.querySelectorAll('.asset-tile').length ?? 0) + Number(others);
  }, card);
  await pause(600);
  await patiently(async () => {
    if ((await page.click(menuEntry('split'))) === 'clicked') return;
    // Gathered only for the message, to tell an unexpected menu from one that never opened.
    const menuButtons = await page.run(() =>
      [...document.querySelectorAll('.vevavi-node-context-menu button')].map(({ textContent }) => textContent?.trim()),
    );
    const { length: selectedCount } = await readSelection(page);
    const state = JSON.stringify({ clicked: false, selectedCount, menuButtons });
    throw new Error(`Diagnostics could not find the split action for a multi-asset node: ${state}`);
  });
  await pause(650);
  const state = await patiently(async () => {
    const itemCounts = await readSelection(page);
    const split = JSON.stringify({ selectedCount: itemCounts.length, itemCounts });
    // Relies on the new cards being the selected ones. For a card of three assets only [1, 1, 1]
    // passes; [1, 1] or [2, 1] is tried again.
    const isWhole = itemCounts.length === itemCount && itemCounts.every((count) => count === 1);
    if (!isWhole) throw new Error(`Asset split diagnostic state is inconsistent: ${split}`);
    return split;
  });
  console.log(`[Diagnostics] Split collection ${state}`);
}

export async function toggleFirstGroup(page: DrivenPage): Promise<void> {
  await page.click('.group-toggle');
  await pause(450);
}
