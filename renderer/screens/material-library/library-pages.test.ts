// @vitest-environment happy-dom
import { afterEach, expect, test } from 'vitest';
import type { MaterialLibraryPage } from '../../../shared/contracts/assets.js';
import type { MaterialLibraryQuery } from '../../../shared/contracts/desktop.js';
import { FakeAmbrelDesktop } from '../../testing/fake-ambrel-desktop.js';
import { LivingLibrary, material } from '../../testing/living-library.js';
import { sampleSnapshot } from '../../testing/sample-snapshot.js';
import { LibraryPages } from './library-pages.js';

/**
 * Replaced by each `openPages`, so the desktop is taken away again after the test. It starts as a
 * function that does nothing, for a test that fails before that.
 */
let remove = () => {};
afterEach(() => remove());

/** A library of 100 materials whose answers come when the test says so. */
function openPages() {
  const desktop = new FakeAmbrelDesktop();
  const living = new LivingLibrary(
    desktop,
    sampleSnapshot(),
    Array.from({ length: 100 }, (_, index) => material(`${index}`, { favorite: index % 2 === 0 })),
  );
  remove = desktop.install();
  // Taken before the bridge is replaced below, so the held requests still get their answers from
  // the living library.
  const list = desktop.bridge.listMaterialLibrary;
  const waiting: (() => void)[] = [];
  const held = { now: false };
  /** The places from which on the library was read. */
  const asked: (number | undefined)[] = [];
  window.ambrelDesktop = {
    ...desktop.bridge,
    // Notes the request first and then waits if told to. The library is read only after the wait,
    // so an answer shows its state at release and not at the time of asking.
    listMaterialLibrary: async (query: MaterialLibraryQuery): Promise<MaterialLibraryPage> => {
      asked.push(query.cursor);
      // Looked at once for each request: setting it to false later does not release those already
      // waiting.
      if (held.now) await new Promise<void>((resolve) => waiting.push(resolve));
      return list(query);
    },
  };
  const errors: (string | null)[] = [];
  const activeSessionId: { current: string | undefined } = { current: 'session-1' };
  // The list of errors also receives null, which stands for a message that was cleared.
  const pages = new LibraryPages({
    replica: { activeSessionId, setError: (error) => void errors.push(error as string | null) },
    wording: { errorMessage: (error) => (error as Error).message },
    onChange: () => {},
  });
  return { living, pages, asked, held, waiting, errors, activeSessionId };
}

test('what the user asks for next goes on from what is still on its way', async () => {
  const { pages, held, waiting } = openPages();
  await pages.load('session-1', { query: '7' });
  held.now = true;
  // The second change does not mention the query, so it has to build on the first one, whose
  // answer has not come yet. Building on the shown page would bring back the 7.
  const answers = [pages.changeView({ query: undefined }), pages.changeView({ favoriteOnly: true })];
  // The newest request is answered first, so the older answer comes last and must not win.
  for (const answer of waiting.reverse()) answer();
  await Promise.all(answers);
  expect(pages.page).toMatchObject({ favoriteOnly: true });
  expect(pages.page?.query).toBeUndefined();
});

test('reads on, and sees changes as far as it has read', async () => {
  const { living, pages } = openPages();
  await pages.load('session-1');
  await pages.loadMore();
  // Two reads of 40 make 80, and the next one starts there.
  expect([pages.page?.items.length, pages.page?.nextCursor]).toEqual([80, 80]);
  living.items = living.items.toSpliced(70, 1);
  await pages.reload();
  // Without number 70, number 71 moves up into its place, and the reload fills the list to 80
  // again.
  expect([pages.page?.items.length, pages.page?.items[70]?.name]).toEqual([80, '71']);
  await pages.loadMore();
  // 99 materials are left, so the last read adds 19 and there is no further place to read from.
  expect([pages.page?.items.length, pages.page?.nextCursor]).toEqual([99, undefined]);
});

test('still has what the user looks at after hundreds have come above it', async () => {
  const { living, pages } = openPages();
  await pages.load('session-1');
  await pages.loadMore();
  const last = pages.page!.items.at(-1)!;
  // The last one shown moves from index 79 to 379, far past the 80 that were loaded, so the reload
  // has to read on until it is included.
  living.items = [...Array.from({ length: 300 }, (_, index) => material(`New ${index}`)), ...living.items];
  await pages.reload();
  expect(pages.page?.items).toContainEqual(last);
});

test('reads of a long list only what is in view again, also when others have come', async () => {
  const { living, pages, asked } = openPages();
  await pages.load('session-1');
  await pages.loadMore();
  await pages.loadMore();
  // All 100 are loaded by now, and this range lies within the second read, from 40 to 79.
  pages.lookAt(45, 75);
  const favorite = pages.page!.items[50]!;
  pages.change([favorite], (item) => ({ ...item, favorite: true }));
  expect(pages.page?.items[50]?.favorite).toBe(true);
  // The library gets the same change and one new material at the top, which moves all others down
  // by one.
  living.items = living.items.toSpliced(50, 1, { ...favorite, favorite: true }).toSpliced(0, 0, material('New'));
  asked.length = 0;
  await pages.reload();
  // The part from 80 on is not asked for again, yet the next check wants the whole list right, so
  // the items already loaded must be joined on without a gap or a double.
  expect(asked).toEqual([0, 40]);
  expect(pages.page?.items.map(({ name }) => name)).toEqual(living.items.map(({ name }) => name));

  // Where the order has changed, all of it is read again, with what is selected below.
  pages.lookAt(0, 10);
  living.items = living.items.toSpliced(5, 1);
  await pages.reload();
  expect(pages.page?.items.map(({ name }) => name)).toEqual(living.items.map(({ name }) => name));

  // What leaves the view does so at once.
  await pages.changeView({ favoriteOnly: true });
  // No reload follows: the change alone must take the first one out, so that the second moves up.
  const [first, second] = pages.page!.items;
  pages.change([first!], (item) => ({ ...item, favorite: false }));
  expect(pages.page?.items[0]).toEqual(second);
});

test('shows what was asked for last, in whatever order the answers come', async () => {
  const { pages, held, waiting } = openPages();
  await pages.load('session-1');
  held.now = true;
  // Both loads are held, and two more calls follow before either has an answer.
  const all = pages.load('session-1', { sort: 'name' });
  const favorites = pages.load('session-1', { favoriteOnly: true });
  // Neither a change of the canvas nor the end of the old list takes the user back.
  const more = pages.loadMore();
  const change = pages.reload();
  // Ends the holding before the answers are released, so that any request made from then on is
  // answered directly.
  held.now = false;
  for (const answer of waiting.reverse()) answer();
  // Calls that were overtaken answer with undefined. Only the reload, asked for last, gives a
  // page, and it keeps to the favorites although that view had not arrived when it was called.
  expect(await Promise.all([all, favorites, more])).toEqual([undefined, undefined, undefined]);
  expect((await change)?.favoriteOnly).toBe(true);
  expect(pages.page?.favoriteOnly).toBe(true);
});

test('who has closed the library does not hear that reading it has failed, and finds it again as it was asked for', async () => {
  const { pages, errors } = openPages();
  await pages.load('session-1');
  const { listMaterialLibrary } = window.ambrelDesktop!;
  let refuse = () => {};
  window.ambrelDesktop!.listMaterialLibrary = () =>
    new Promise((_, reject) => {
      // Lets the test decide when the request fails, here after the library was closed.
      refuse = () => reject(new Error('The conversation was left'));
    });
  const answer = pages.changeView({ favoriteOnly: true });
  pages.cancel();
  refuse();
  // The failure leaves no mark: no page, no failed state, and null as the last error.
  expect([await answer, pages.failed, errors.at(-1)]).toEqual([undefined, false, null]);
  window.ambrelDesktop!.listMaterialLibrary = listMaterialLibrary;
  // Closing gives up the request but not the wish, so the next reload still asks for favorites.
  expect((await pages.reload())?.favoriteOnly).toBe(true);
});

test('an answer for a conversation that was left, or a failure of an old request, changes nothing', async () => {
  const { pages, held, waiting, errors, activeSessionId } = openPages();
  await pages.load('session-1');
  const shown = pages.page;
  held.now = true;
  const late = pages.load('session-1', { favoriteOnly: true });
  // Another conversation becomes active while the request is on its way, so its answer must be
  // dropped and the shown page stay.
  activeSessionId.current = 'session-2';
  waiting[0]?.();
  expect([await late, pages.page]).toEqual([undefined, shown]);
  held.now = false;
  // Without a bridge the next load fails. It belongs to the active conversation, so this failure
  // is reported, while the page from before stays in place.
  delete window.ambrelDesktop;
  await pages.load('session-2');
  expect([pages.failed, errors.at(-1), pages.page]).toEqual([true, 'The desktop bridge is not loaded', shown]);
});
