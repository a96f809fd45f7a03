/*
 * Plays random sequences of steps on a canvas folder, mixing actions through the app with changes
 * made straight on the disk. Each step picks its card, file and name by a number from what exists
 * at that moment, so any sequence can be played. After an action of ours, every content that was
 * in the files before must still be found somewhere below the project root. Errors are accepted
 * only if they match the known refusals, and at the end cards and files must agree.
 */
import { existsSync, readdirSync, readFileSync, renameSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import * as fc from 'fast-check';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { sha256Hex } from '../../../platform/sha256-hex.js';
import { openCanvasFolder } from '../../testing/canvas-folder-fixture.js';

beforeEach(() => void vi.spyOn(console, 'warn').mockImplementation(() => {}));
afterEach(() => void vi.restoreAllMocks());

type Canvas = ReturnType<typeof openCanvasFolder>;

/** Chosen among what is there; empty when there is nothing. */
interface Choice {
  canvas: Canvas;
  cardId: string;
  trashedId: string;
  file: string;
  text: string;
  number: number;
}

/**
 * Few names, so that steps collide often; two of them differ only in case.
 */
const names = ['Plan.md', 'Plan 2.md', 'sky.png', 'notes.txt', 'Sky.png'];

/**
 * Wraps the number around the list: 7 among five names gives index 2. An empty list makes the
 * index NaN, hence the empty string, on which the actions that need a card or file do nothing.
 */
function pick(items: readonly string[], number: number): string {
  return items[number % items.length] ?? '';
}

const ours = {
  addText: ({ canvas, text, number }: Choice) => canvas.addText(pick(['Plan', 'plan', 'sky', ''], number), text),
  importFile: ({ canvas, text, number }: Choice) => canvas.importFile(pick(names, number), text),
  fillText: ({ canvas, cardId, text }: Choice) => cardId && canvas.fillText(cardId, text),
  describe: ({ canvas, cardId, text }: Choice) => cardId && canvas.describe(cardId, text),
  bind: ({ canvas, cardId, text, number }: Choice) => cardId && canvas.bind(cardId, pick(names, number), text),
  setCurrent: ({ canvas, cardId, number }: Choice) => {
    // Stays empty or undefined without a card or file, and the step is skipped. Otherwise the
    // revision lies between 1 and the count: number 7 with 3 revisions gives 2.
    const count = cardId && canvas.node(cardId).file?.revisions.length;
    return count && canvas.setCurrent(cardId, 1 + (number % count));
  },
  trash: ({ canvas, cardId }: Choice) => cardId && canvas.services.vevaviNodeTrash.remove(canvas.vevaviId, [cardId]),
  restore: ({ canvas, trashedId }: Choice) =>
    trashedId && canvas.services.vevaviTrashRestore.restore(canvas.vevaviId, [trashedId]),
  undo: ({ canvas }: Choice) => canvas.undo(),
  redo: ({ canvas }: Choice) => canvas.redo(),
  read: ({ canvas }: Choice) => expectTogether(canvas),
};

/**
 * These go past the app, which has to notice them by itself. A rename onto a taken name replaces
 * the file there, so content may vanish.
 */
const theirs = {
  write: ({ canvas, text, number }: Choice) => save(canvas.pathOf(pick(names, number)), text),
  edit: ({ canvas, file, text }: Choice) => file && save(canvas.pathOf(file), text),
  rename: ({ canvas, file, number }: Choice) =>
    file && renameSync(canvas.pathOf(file), canvas.pathOf(pick(names, number))),
  remove: ({ canvas, file }: Choice) => file && rmSync(canvas.pathOf(file)),
};

/** Never twice at one time: nobody could tell two files of one size apart without reading them. */
function save(path: string, text: string): void {
  writeFileSync(path, text);
  utimesSync(path, seconds, seconds);
  seconds += 1;
}

/**
 * Never set back between runs, so each saved file gets a time of its own.
 */
let seconds = 1_000;

/** What the user is told when something cannot be done now. */
const refusals =
  /^A file already exists|^Trashed file for Node .* (is unavailable|does not exist)|^This Revision retains metadata only/;
/** What they are told besides of a file that somebody else has deleted or changed. */
const refusalAfterThem = /^Revision content file is unavailable/;

/** Every file is that of one card, and the card knows what is in it. */
function expectTogether(canvas: Canvas): void {
  // Cards whose file is gone from the disk are left out. The paths are compared as sorted lists
  // and not as sets, so two cards claiming one file fail as surely as a file without a card.
  const files = canvas
    .read()
    .nodes.flatMap(({ file }) => file ?? [])
    .filter(({ vevaviRelativePath }) => existsSync(canvas.pathOf(vevaviRelativePath)));
  expect(files.map(({ vevaviRelativePath }) => vevaviRelativePath).sort()).toEqual(Object.keys(canvas.files()).sort());
  for (const { vevaviRelativePath, currentRevisionId, revisions } of files) {
    const current = revisions.find(({ id }) => id === currentRevisionId);
    expect(current?.contentHash).toBe(sha256Hex(readFileSync(canvas.pathOf(vevaviRelativePath))));
  }
}

function contentsIn(folder: string): string[] {
  return readdirSync(folder, { recursive: true, withFileTypes: true }).flatMap((entry) =>
    entry.isFile() ? readFileSync(join(entry.parentPath, entry.name), 'utf8') : [],
  );
}

const actions = { ...ours, ...theirs };
const kinds = Object.keys(actions) as (keyof typeof actions)[];
/**
 * The size is set to the maximum so that long sequences really come up, not mostly short ones.
 */
const steps = fc.array(fc.tuple(fc.constantFrom(...kinds), fc.nat(20)), { maxLength: 30, size: 'max' });

it('files and cards stay together, and we lose no content, whatever anybody does', async () => {
  await fc.assert(
    fc.property(steps, (steps) => {
      const canvas = openCanvasFolder();
      const idsOf = (condition: string) =>
        canvas.database
          .prepare<[], string>(`SELECT id FROM vevavi_nodes WHERE trashed_at ${condition} ORDER BY rowid`)
          .pluck()
          .all();
      for (const [index, [kind, number]] of steps.entries()) {
        // Taken before the action, to be compared with what is left after it.
        const files = canvas.files();
        try {
          actions[kind]({
            canvas,
            number,
            text: `text ${index}`,
            cardId: pick(idsOf('IS NULL'), number),
            trashedId: pick(idsOf('IS NOT NULL'), number),
            file: pick(Object.keys(files), number),
          });
        } catch (error) {
          const { message } = error as Error;
          // A missing revision file is excused only if one of the steps before this one came from
          // outside; with our own actions alone it fails the property.
          const isLostByThem =
            refusalAfterThem.test(message) && steps.slice(0, index).some(([earlier]) => earlier in theirs);
          if (!isLostByThem) expect(message).toMatch(refusals);
        }
        // Looks through the whole project root, since replaced or trashed content may have moved
        // elsewhere. It also runs after a refused action, which must not lose anything either.
        // Each step writes its own text, so a lost content cannot hide behind an equal one from
        // another step.
        if (kind in ours) expect(contentsIn(canvas.projectRoot)).toEqual(expect.arrayContaining(Object.values(files)));
      }
      expectTogether(canvas);
    }),
    { numRuns: 40 },
  );
}, 60_000);
