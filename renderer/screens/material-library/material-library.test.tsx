// @vitest-environment happy-dom
import { act } from 'react';
import { beforeEach, expect, test } from 'vitest';
import type { MaterialLibraryItem } from '../../../shared/contracts/assets.js';
import type { AmbrelDesktop } from '../../../shared/contracts/desktop.js';
import type { RuntimeCommandOf, RuntimeCommandType } from '../../../shared/contracts/runtime-commands.js';
import { runtimeCommandCompleted } from '../../../shared/contracts/runtime-messages.js';
import { FakeAmbrelDesktop } from '../../testing/fake-ambrel-desktop.js';
import { LivingLibrary, material } from '../../testing/living-library.js';
import { pageUser } from '../../testing/page-user.js';
import { renderPage } from '../../testing/render-page.js';
import { sampleSnapshot } from '../../testing/sample-snapshot.js';
import { loadWorkspaceView } from '../../vevavi/window/use-workspace-view.js';
import { WorkspaceWindow } from '../../vevavi/window/workspace-window.js';

// Otherwise what one test leaves in the storage would still be there in the next, and the order of
// the tests would matter.
beforeEach(() => localStorage.clear());

/**
 * Waits in real time within `act`, so that answers and timers that end meanwhile are rendered
 * before the test goes on. Some tests wait longer, where more steps follow one another.
 */
const settle = (ms = 20) => act(() => new Promise((resolve) => setTimeout(resolve, ms)));

/** The main window with its library open. */
async function openLibrary(items: MaterialLibraryItem[], list?: AmbrelDesktop['listMaterialLibrary']) {
  const snapshot = sampleSnapshot();
  const desktop = new FakeAmbrelDesktop({ snapshot });
  const living = new LivingLibrary(desktop, snapshot, items);
  // Set after the living library is built, so that a test can have its own answer to the list.
  // `living.answerLists()` can take over again later.
  if (list) desktop.answer('listMaterialLibrary', list);
  // This is the conversation the window is in before the library opens, and the one that later
  // tests expect to return to.
  desktop.answerCommand('vevavi.setActive', ({ type }) => runtimeCommandCompleted(type, { sessionId: 'session-1' }));
  await loadWorkspaceView();
  const page = renderPage(<WorkspaceWindow />, { bridge: desktop });
  const user = pageUser();
  await settle();
  await user.press('Spring tea');
  await user.press('Materials');
  await settle();
  // Looked up anew on each call, since cards come and go as the view changes.
  const cards = () => [...page.container.querySelectorAll<HTMLElement>('.material')];
  return {
    ...page,
    desktop,
    living,
    user,
    cards,
    names: () => cards().map((card) => card.querySelector('b')?.textContent),
    // Follows the order of the sheet, not the order in which the cards were selected.
    selected: () =>
      cards().flatMap((card) => (card.matches('.is-selected') ? card.querySelector('b')!.textContent : [])),
    text: () => page.container.querySelector('.library')?.textContent,
    sent: <Type extends RuntimeCommandType>(type: Type) =>
      desktop.commands.filter((command): command is RuntimeCommandOf<Type> => command.type === type),
    /** Presses an action with the keys on the card, as only then it offers anything. */
    async pressAt(name: string, action: string) {
      await act(async () => user.button(`View asset details: ${name}`).focus());
      await user.press(`${action}: ${name}`);
    },
    async shiftPress(name: string) {
      // The event is built by hand to carry the Shift key, which makes the click extend the
      // selection up to this card.
      const event = new MouseEvent('click', { bubbles: true, cancelable: true, shiftKey: true });
      await act(async () => void user.button(`View asset details: ${name}`).dispatchEvent(event));
    },
  };
}

/**
 * Ranges in the tests below are to be read against this order, with Ada at index 0 and Ed at index
 * 4.
 */
const cats = ['Ada', 'Bo', 'Cy', 'Di', 'Ed'];

test('what is selected is placed, favoured and collected together', async () => {
  const { user, pressAt, shiftPress, selected, sent, names, text } = await openLibrary(
    cats.map((name) => material(name)),
  );
  // The range runs from index 1 to index 3 and so takes Cy in the middle, which is then taken out
  // by itself.
  await pressAt('Bo', 'Select');
  await shiftPress('Di');
  expect(selected()).toEqual(['Bo', 'Cy', 'Di']);
  await user.press('Deselect: Cy');
  expect(text()).toContain('2 selected');
  // They go along with a message.
  const chips = document.querySelectorAll('.composer__references .chip');
  expect([...chips].map(({ textContent }) => textContent)).toEqual(['Bo', 'Di']);

  await user.press('New collection');
  // The spaces are there on purpose: the collection is found further down as "Quiet", without
  // them.
  await user.write('Collection name', ' Quiet ');
  await user.submit();
  await settle();
  // The view has moved to the new collection, which already holds the two that were selected.
  expect(names()).toEqual(['Bo', 'Di']);
  await user.press('All assets');
  await pressAt('Ed', 'Select');
  const choice = document.querySelector<HTMLSelectElement>('.selection-bar select')!;
  // Setting the value alone tells React nothing; the change event has to bubble up to where it
  // listens.
  await act(async () => {
    choice.value = 'collection-Quiet';
    choice.dispatchEvent(new Event('change', { bubbles: true }));
  });
  await user.press('Add');
  await settle();
  expect(selected()).toEqual([]);
  // Two came with the creation and Ed was added since, which makes three.
  await user.press('Quiet, Spring tea, 3 assets');
  await settle();
  expect(names()).toEqual(['Bo', 'Di', 'Ed']);

  await user.press('All assets');
  await pressAt('Ada', 'Select');
  await pressAt('Ed', 'Select');
  await act(async () => document.querySelector<HTMLElement>('.selection-bar .btn--solid')!.click());
  await settle();
  // One command takes both versions: the array must match in length too, so a command for each
  // material would fail here.
  expect(sent('material.library.projectMany')).toMatchObject([{ versionIds: ['version-Ada', 'version-Ed'] }]);
  expect(selected()).toEqual([]);
  expect(text()).toContain('2 assets are on the canvas now');
});

test('a range begins where the user began it, also when a material has come before that', async () => {
  const { living, pressAt, shiftPress, selected } = await openLibrary(cats.map((name) => material(name)));
  await pressAt('Bo', 'Select');
  // The new material moves Bo from index 1 to index 2. A range that remembered the index would now
  // begin at Ada and select four instead of three.
  living.items = [material('New'), ...living.items];
  await pressAt('Ed', 'Favorites');
  await settle();
  await shiftPress('Di');
  expect(selected()).toEqual(['Bo', 'Cy', 'Di']);
});

test('the sheet is one stop for the Tab key, and everything on it can be done by keys', async () => {
  // Seven cards in all; the last two are not deletable, which matters for the favourites below.
  const { cards, selected, living } = await openLibrary([
    ...cats.map((name) => material(name)),
    ...['Fay', 'Gus'].map((name) => material(name, { deletable: false })),
  ]);
  // Counts the buttons that the Tab key can reach. Cards without focus must keep theirs out of
  // that order.
  const stops = () =>
    [...document.querySelectorAll<HTMLElement>('.material button')].filter((key) => key.tabIndex === 0);
  expect(stops()).toHaveLength(1);
  await act(async () => stops()[0]!.focus());
  const press = async (key: string, more: KeyboardEventInit = {}) => {
    const event = new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true, ...more });
    await act(async () => void document.activeElement!.dispatchEvent(event));
  };
  const here = () => document.activeElement?.querySelector('b')?.textContent;
  await press('ArrowRight');
  // The focused card offers its actions too, so the one stop becomes five.
  expect([here(), stops().length]).toEqual(['Bo', 5]);
  // Space selects Bo at index 1. End goes to Gus at index 6, the left arrow back to Fay at index
  // 5, and Shift with Space selects from 1 to 5.
  await press(' ');
  await press('End');
  await press('ArrowLeft');
  await press(' ', { shiftKey: true });
  expect([here(), selected()]).toEqual(['Fay', ['Bo', 'Cy', 'Di', 'Ed', 'Fay']]);

  // Of a selection, what can be changed is changed.
  await act(async () => document.querySelectorAll<HTMLElement>('.selection-bar .btn')[1]!.click());
  await settle();
  // Five are selected but four become favourites: Fay is left out and does not keep the others
  // from being changed.
  expect(living.items.filter(({ favorite }) => favorite).map(({ name }) => name)).toEqual(['Bo', 'Cy', 'Di', 'Ed']);
  expect(cards()).toHaveLength(7);

  // The bar goes with the selection, and the keys are back on the sheet.
  const clear = [...document.querySelectorAll<HTMLElement>('.selection-bar button')].at(-1)!;
  // `click()` does not move the focus, so it is set first. Only then is the focus inside the bar
  // when the bar goes, and has to be led back to a card.
  await act(async () => clear.focus());
  await act(async () => clear.click());
  await settle(100);
  expect([here(), selected()]).toEqual(['Fay', []]);
});

test('the End key leads to the last material, however many were read by then', async () => {
  const many = Array.from({ length: 130 }, (_, index) => material(`Still ${index + 1}`));
  const { cards } = await openLibrary(many);
  await act(async () => cards()[0]!.querySelector<HTMLElement>('.material__open')!.focus());
  const end = new KeyboardEvent('keydown', { key: 'End', bubbles: true });
  await act(async () => void document.activeElement!.dispatchEvent(end));
  // The last card can take the focus only when everything up to it has been read and it has been
  // drawn, hence the longer wait.
  await settle(100);
  expect(document.activeElement?.querySelector('b')?.textContent).toBe('Still 130');
});

test('in the viewer the arrow keys lead from one material to the next', async () => {
  const { user } = await openLibrary(cats.map((name) => material(name)));
  await user.press('View asset details: Bo');
  await settle(100);
  const viewer = () => document.querySelector('.artifact-dialog')?.getAttribute('aria-label');
  const seen = [viewer()];
  // From Bo the keys lead to Cy, back to Bo and on to Ada. The last press stays at Ada, since the
  // row does not begin again at its other end.
  for (const key of ['ArrowRight', 'ArrowLeft', 'ArrowLeft', 'ArrowLeft']) {
    await user.key(key);
    seen.push(viewer());
  }
  expect(seen).toEqual(['Bo', 'Cy', 'Bo', 'Ada', 'Ada'].map((name) => `Preview ${name}`));
});

test('importing says how many files are to come, begins once at a time, and leaves a search alone', async () => {
  const { user, desktop, text, living, names } = await openLibrary([material('Ada'), material('Bo')]);
  let finish = () => {};
  // The choice of files stays open until `finish` is called, which keeps the import running while
  // the test searches.
  desktop.answer('selectAssets', () => new Promise((resolve) => (finish = () => resolve(null))));
  await user.press('Import');
  // Nothing is said before the number of files is known; it comes with the next step.
  expect(text()).not.toContain('Importing');
  await act(async () => desktop.pushAssetImport(2_400));
  expect([text(), (user.button('Import') as HTMLButtonElement).disabled]).toEqual([
    expect.stringContaining('Importing, 2400 files to go…'),
    true,
  ]);
  await settle();
  await user.press('Search');
  await user.write('Search assets', 'Bo');
  await user.submit();
  await settle();
  // Both arrive while the search for "Bo" holds. Only Bob matches it, so Cy must not turn up in
  // the view afterwards.
  living.items = [material('Bob'), material('Cy'), ...living.items];
  finish();
  await settle();
  expect(text()).not.toContain('Importing');
  expect(names()).toEqual(['Bob', 'Bo']);
});

test('a removed material can be brought back for a while', async () => {
  const { user, pressAt, names } = await openLibrary(cats.map((name) => material(name)));
  await pressAt('Cy', 'More actions');
  await act(async () => document.querySelector<HTMLElement>('.library [role="menuitem"].is-danger')!.click());
  await settle();
  expect(names()).toEqual(['Ada', 'Bo', 'Di', 'Ed']);
  await user.press('Undo');
  await settle();
  // Only its presence is checked, as the place it comes back to is not what this test is about.
  expect(names()).toContain('Cy');
});

test('a removed material says from which library, and where it remains', async () => {
  // Ada lies in the personal library as well, so removing it from the project leaves it there and
  // the notice has to say so.
  const { user, pressAt, text } = await openLibrary([
    material('Ada', { otherScopeIds: ['library-personal'] }),
    material('Bo'),
  ]);
  await pressAt('Ada', 'Select');
  await user.press('Remove from "Spring tea"');
  await settle();
  expect(text()).toContain('"Ada" removed');
  expect(text()).toContain('Still in "Personal"');
});

test('several materials are removed and brought back together, but for those that are read only', async () => {
  const { user, pressAt, names, selected, text } = await openLibrary(
    cats.map((name) => material(name, { deletable: name !== 'Bo' })),
  );
  for (const name of ['Ada', 'Bo', 'Di']) await pressAt(name, 'Select');
  await user.press('Remove from "Spring tea"');
  await settle();
  // Bo is read only: it stays in the view and stays selected, and the notice counts two, not
  // three.
  expect(names()).toEqual(['Bo', 'Cy', 'Ed']);
  expect(selected()).toEqual(['Bo']);
  expect(text()).toContain('2 assets removed');
  await user.press('Undo');
  await settle();
  // Sorted before comparing, because those brought back may stand elsewhere than before.
  expect(names()?.toSorted()).toEqual(cats);
});

test('search and filters narrow the view, and can be taken back at once', async () => {
  const { user, names, text } = await openLibrary([
    ...cats.map((name) => material(name)),
    material('Rain', { kind: 'audio' }),
  ]);
  await user.press('Search');
  await user.write('Search assets', 'a');
  await user.submit();
  await settle();
  expect(names()).toEqual(['Ada', 'Rain']);
  // The fourth choice is the one for audio. Together with the search it leaves Rain alone, and the
  // button counts two conditions.
  await act(async () => document.querySelectorAll<HTMLInputElement>('.choices input')[3]!.click());
  await settle();
  expect(names()).toEqual(['Rain']);
  expect(user.button('Search, 2 filters applied')).toBeTruthy();
  await user.press('Reset');
  await settle();
  expect(names()).toHaveLength(6);
  // With no condition left the search form is gone, and its Reset button with it.
  expect(text()).not.toContain('Reset');
});

test('a search is in sight as long as it holds, and "All assets" ends it', async () => {
  const { user, names } = await openLibrary(cats.map((name) => material(name)));
  const field = () => document.querySelector<HTMLInputElement>('.library__search input')?.value;
  await user.press('Search');
  await user.write('Search assets', 'Bo');
  await user.submit();
  await settle();
  // The first press leaves the library and the second opens it again. The search has to outlast
  // that, and its field has to show it.
  await user.press('Materials');
  await settle();
  await user.press('Materials');
  await settle();
  expect([names(), field()]).toEqual([['Bo'], 'Bo']);
  await user.press('All assets');
  await settle();
  // Undefined means that the field is no longer there, not that it is empty.
  expect([names(), field()]).toEqual([cats, undefined]);
});

test('a collection takes the materials of its library that are dropped on it', async () => {
  const { user, cards, container, names } = await openLibrary([
    ...cats.map((name) => material(name)),
    material('Far', { scopeId: 'library-elsewhere' }),
  ]);
  await user.press('New collection');
  await user.write('Collection name', 'Quiet');
  await user.submit();
  await settle();
  await user.press('All assets');
  await settle();
  // The collection just made is the last of the sources.
  const collection = () => [...container.querySelectorAll<HTMLElement>('.material-source')].at(-1)!;
  // It stores nothing and gives nothing back, so the collection can know what is dropped only from
  // what the panel keeps during the drag.
  const dataTransfer = { types: [], files: [], setData() {} };
  const send = (target: Element, type: string) =>
    act(async () => {
      const event = Object.assign(new Event(type, { bubbles: true, cancelable: true }), { dataTransfer });
      target.dispatchEvent(event);
    });
  // Index 1 is Bo, of the same library as the collection; index 5 is Far, of another one, and must
  // not be taken.
  for (const index of [1, 5]) {
    await send(cards()[index]!, 'dragstart');
    await send(collection(), 'drop');
    // Ends the drag as a browser would, which empties the carried materials before the next round.
    await send(cards()[index]!, 'dragend');
    await settle();
    expect(container.querySelector('.stage__library.is-aside')).toBeNull();
  }
  await act(async () => collection().click());
  await settle();
  expect(names()).toEqual(['Bo']);
});

test('a new collection takes the selected materials that its library lists', async () => {
  // Bo belongs to the personal library but is listed in the project too, so it counts as one of
  // its materials. Cy is only in the personal one and is left out.
  const { user, pressAt, sent } = await openLibrary([
    material('Ada'),
    material('Bo', { scopeId: 'library-personal', otherScopeIds: ['library-project'] }),
    material('Cy', { scopeId: 'library-personal' }),
  ]);
  for (const name of ['Ada', 'Bo', 'Cy']) await pressAt(name, 'Select');
  await user.press('New collection');
  await user.write('Collection name', 'Quiet');
  await user.submit();
  await settle();
  const [added] = sent('material.library.collection.members.add');
  expect(added?.assetIds).toEqual(['asset-Ada', 'asset-Bo']);
});

test('keys select materials, remove them and bring them back, and a search needs none', async () => {
  const { user, names, selected } = await openLibrary(cats.map((name) => material(name)));
  // Sent to the body and not to a card: the keys of the library must work wherever the focus is,
  // as long as it is not in a field.
  const press = (init: KeyboardEventInit) =>
    act(async () => void document.body.dispatchEvent(new KeyboardEvent('keydown', { bubbles: true, ...init })));
  await user.press('Search');
  await user.write('Search assets', 'd');
  // Nothing is submitted here. The search starts by itself after a pause in the writing, which the
  // wait has to outlast.
  await settle(400);
  expect(names()).toEqual(['Ada', 'Di', 'Ed']);
  await press({ key: 'a', ctrlKey: true });
  // Only what the search shows is selected, so the Delete key must leave Bo and Cy alone.
  expect(selected()).toEqual(['Ada', 'Di', 'Ed']);
  await press({ key: 'Delete' });
  await settle();
  await user.press('Reset');
  await settle();
  expect(names()).toEqual(['Bo', 'Cy']);
  await press({ key: 'z', ctrlKey: true });
  await settle();
  expect(names()?.toSorted()).toEqual(cats);
});

test('what cannot be placed is not offered', async () => {
  const { user, cards } = await openLibrary([
    material('Lost', { integrityStatus: 'offline' }),
    material('Set', { shape: 'files' }),
    material('Whole'),
  ]);
  // For each card, whether it can be dragged and whether its button for the canvas is disabled.
  // The two have to agree.
  const offers: unknown[] = [];
  for (const card of cards()) {
    await act(async () => card.querySelector('button')!.focus());
    // The buttons are looked up after the focus is set, since a card offers its actions only then.
    offers.push([card.getAttribute('draggable'), (user.button('Put on canvas') as HTMLButtonElement).disabled]);
  }
  expect(offers).toEqual([
    ['false', true],
    ['false', true],
    ['true', false],
  ]);
});

test('the library speaks with an agent of its own, and leads back to the conversation before', async () => {
  const { user, desktop, sent, container } = await openLibrary([material('Ada')]);
  expect(sent('session.create')).toMatchObject([{ agentDefinitionId: 'material-library-agent' }]);
  expect(container.querySelector('.agent-column')?.textContent).toContain('Material library Agent');
  await user.press('Materials');
  await settle();
  expect(sent('session.setActive')).toMatchObject([{ sessionId: 'session-1' }]);
  expect(container.querySelector('.library')).toBeNull();
  await user.press('Materials');
  await settle();
  // Opening the library again takes up its conversation instead of creating another: there is
  // still one creation, and the last activation names the library's session.
  expect(sent('session.create')).toHaveLength(1);
  expect(sent('session.setActive').at(-1)).toMatchObject({ sessionId: 'session-library' });
  expect(desktop.calls.filter(({ method }) => method === 'listMaterialLibrary').length).toBeGreaterThan(1);
});

test('a material that is dropped on the canvas leads to its card there', async () => {
  const { desktop, container } = await openLibrary([material('Ada')]);
  // The command answers with a card that the sample canvas already has, so that there is something
  // to lead to and select.
  const nodeId = sampleSnapshot().activeVevavi!.nodes[0]!.id;
  desktop.answerCommand('material.library.projectMany', ({ type }) =>
    runtimeCommandCompleted(type, { nodeIds: [nodeId] }),
  );
  const dataTransfer = { files: [], getData: () => JSON.stringify({ versionIds: ['version-Ada'] }) };
  const event = Object.assign(new Event('drop', { bubbles: true }), { clientX: 0, clientY: 0, dataTransfer });
  await act(async () => void container.querySelector('.stage__vevavi')!.dispatchEvent(event));
  await settle(100);
  expect(container.querySelector('.library')).toBeNull();
  expect(container.querySelector('.react-flow__node.selected')?.getAttribute('data-id')).toBe(nodeId);
});

test('materials that are dropped on the message go along with it, and not onto the canvas', async () => {
  const { sent, cards, container } = await openLibrary(['Ada', 'Bo', 'Cy'].map((name) => material(name)));
  for (const name of ['Ada', 'Cy']) {
    const data = JSON.stringify({ versionIds: [`version-${name}`] });
    const dataTransfer = { files: [], types: ['application/x-ambrel-material-versions'], getData: () => data };
    const event = Object.assign(new Event('drop', { bubbles: true, cancelable: true }), { dataTransfer });
    // Each material is dropped by itself. The second drop has to add to the selection and not
    // replace it, so Ada is still selected after Cy.
    await act(async () => void container.querySelector('.agent-column [role=textbox]')!.dispatchEvent(event));
  }
  expect(cards().map(({ className }) => className.includes('is-selected'))).toEqual([true, false, true]);
  expect(container.querySelectorAll('.agent-column .composer__references li')).toHaveLength(2);
  expect(sent('material.library.projectMany')).toEqual([]);
});

test('who opens the library and closes it at once is back in the conversation before', async () => {
  const { user, sent, container } = await openLibrary([material('Ada')]);
  await user.press('Materials');
  await settle();
  // The two presses follow without any wait, so the library is closed while its opening is still
  // under way. The answer to the opening must not win over the closing.
  const press = () => act(() => user.button('Materials').click());
  press();
  press();
  await settle();
  expect(container.querySelector('.library')).toBeNull();
  expect(sent('session.setActive').at(-1)).toMatchObject({ sessionId: 'session-1' });
  expect(container.querySelector('.session-selector')?.textContent).toContain('Three places');
});

test('who leaves the library for the projects comes back to the canvas', async () => {
  const { user, container } = await openLibrary([material('Ada')]);
  // The library is left open when going to the projects, and must not be open when the project is
  // entered again.
  await user.press('Back to the project list');
  await user.press('Spring tea');
  await settle();
  expect(container.querySelector('.library')).toBeNull();
  expect(container.querySelector('.agent-panel')?.getAttribute('data-agent-harness')).toBe('vevavi-agent');
});

test('of a large library only what is near the view is drawn', async () => {
  const { cards } = await openLibrary(Array.from({ length: 400 }, (_, index) => material(`No ${index}`)));
  // The bounds are loose, as the exact number depends on the size of the view; what counts is that
  // it stays far below 400.
  expect(cards().length).toBeGreaterThan(10);
  expect(cards().length).toBeLessThan(80);
});

test('an empty library, and one that cannot be read, say so', async () => {
  const empty = await openLibrary([]);
  expect(empty.text()).toContain('Whatever is made on a canvas');
  // The personal library has a text of its own when empty, different from that of a project.
  await empty.user.press('Personal');
  await settle();
  expect(empty.text()).toContain('Choose "Add to library"');
  // Otherwise both windows would be in the document, and a button could be found in the wrong one.
  empty.unmount();
  const broken = await openLibrary([material('Ada')], async () => Promise.reject(new Error('gone')));
  expect(broken.text()).toContain('Reading the material library failed');
  // From here on lists are answered again, so pressing "Try again" has to lead from the failure to
  // the materials.
  broken.living.answerLists();
  await broken.user.press('Try again');
  await settle();
  expect(broken.names()).toEqual(['Ada']);
});
