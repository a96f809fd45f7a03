/*
 * Plays random sequences of canvas steps against a real folder and database, with failures thrown
 * in, and checks after each step that what pages show, what is stored and what lies on disk still
 * agree. A step gets its cards from two random numbers, taken modulo what the canvas or its trash
 * has at that moment, so that any sequence can be played. State noted before a step serves as the
 * measure for what a failed one must leave behind.
 */
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import * as fc from 'fast-check';
import { afterEach, expect, it, vi } from 'vitest';
import { openVevaviContent } from '../../../testing/vevavi-content-fixture.js';

type Canvas = ReturnType<typeof openVevaviContent>;

interface Choice {
  /** Two cards of the canvas, which may be one and the same. */
  ids: string[];
  /** The chosen cards of the trash. */
  trashedIds: string[];
  /**
   * Made of the step's name and its two numbers, such as `write 3 7`, so that texts on disk can
   * mostly be told apart.
   */
  text: string;
}

const items = ['sky', 'sea', 'sun'].map((id) => ({ id, name: `${id}.png`, kind: 'image' as const }));

/**
 * Each step must cope with an empty choice, as a sequence may begin with any of them, on a canvas
 * without cards or trash.
 */
const steps = {
  text: ({ creations, vevaviId }: Canvas, { ids, text }: Choice) =>
    creations.addNodeWithSources({
      sessionOrVevaviId: vevaviId,
      kind: 'instruction',
      data: { title: text },
      sourceNodeIds: ids,
    }),
  work: ({ creations, vevaviId }: Canvas, { ids: sourceNodeIds }: Choice) =>
    creations.addNodeWithSources({
      sessionOrVevaviId: vevaviId,
      kind: 'operation',
      data: { title: '' },
      sourceNodeIds,
    }),
  assets: ({ creations, vevaviId }: Canvas) =>
    creations.addNode({ sessionOrVevaviId: vevaviId, kind: 'collection', data: { title: '', items } }),
  split: ({ splits, vevaviId, stored }: Canvas) => {
    // The collection is recognised by its number of items, three, so a change of `items` needs no
    // change here. Without such a card the step does nothing.
    const node = stored().nodes.find(({ data }) => data.items?.length === items.length);
    if (node) splits.split(vevaviId, node.id);
  },
  write: ({ content, vevaviId }: Canvas, { ids, text }: Choice) =>
    content.update({
      sessionOrVevaviId: vevaviId,
      updates: ids.map((nodeId) => ({ nodeId, description: text })),
    }),
  fill: ({ content, vevaviId }: Canvas, { ids: [nodeId], text }: Choice) =>
    nodeId && content.fillText(vevaviId, { nodeId, text }),
  trash: ({ trash, vevaviId }: Canvas, { ids }: Choice) => trash.remove(vevaviId, ids),
  restore: ({ trashRestore, vevaviId }: Canvas, { trashedIds }: Choice) => trashRestore.restore(vevaviId, trashedIds),
  undo: ({ revisions, vevaviId }: Canvas) => revisions.restoreLatest(vevaviId, 'undo'),
  redo: ({ revisions, vevaviId }: Canvas) => revisions.restoreLatest(vevaviId, 'redo'),
  /** Somebody puts a file where that of a card in the trash belongs. */
  intrude: ({ workspace }: Canvas, { trashedIds: [nodeId], text }: Choice) =>
    nodeId && writeFileSync(join(workspace!.vevaviRoot, `${nodeId}.md`), text),
};

/**
 * Texts without their paths, sorted, so that moving or renaming a file leaves the result equal
 * while losing or rewriting one does not.
 */
function contents(folder: string): string[] {
  const files = readdirSync(folder, { withFileTypes: true, recursive: true }).filter((entry) => entry.isFile());
  return files.map((entry) => readFileSync(join(entry.parentPath, entry.name), 'utf8')).sort();
}

/**
 * With three nodes, 4 and 7 both lead to place 1, so the same card is chosen twice. That is
 * wanted: steps have to bear duplicate ids.
 */
function pickTwo(nodes: readonly { id: string }[], first: number, second: number): string[] {
  return nodes.length === 0 ? [] : [first, second].map((number) => nodes[number % nodes.length]!.id);
}

afterEach(() => void vi.restoreAllMocks());

it('keeps rows, files and pages in step, whatever fails', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const kind = fc.constantFrom(...(Object.keys(steps) as (keyof typeof steps)[]));
  // `undefined` stands here three times to weight the draw: about three steps in five run without
  // a planned failure.
  const failure = fc.constantFrom(undefined, undefined, undefined, 'before the commit', 'after the commit');
  const run = (
    choices: [keyof typeof steps, number, number, typeof failure extends fc.Arbitrary<infer F> ? F : never][],
  ) => {
    // Each run opens its own canvas, so a shorter sequence that fast-check tries after a failure
    // does not start from what an earlier one left.
    const canvas = openVevaviContent();
    const { host, workspace, documents, unitOfWork, vevaviId, stored, shown, files } = canvas;
    for (const [kind, first, second, failure] of choices) {
      const before = [stored(), files()];
      const texts = contents(workspace!.projectRoot);
      host.persistVevaviWorkspace = () => {
        if (failure === 'after the commit') throw new Error(failure);
      };
      let message = '';
      try {
        const choice = {
          ids: pickTwo(stored().nodes, first, second),
          trashedIds: pickTwo(stored().trash, first, second),
          text: `${kind} ${first} ${second}`,
        };
        if (failure === 'before the commit') {
          unitOfWork.run(() => {
            // The outer unit of work fails after the step has finished, which must take back its
            // files too. `intrude` is left out because it writes straight to the disk, where no
            // rollback would remove its file.
            if (kind !== 'intrude') steps[kind](canvas, choice);
            throw new Error(failure);
          });
        } else steps[kind](canvas, choice);
      } catch (error) {
        ({ message } = error as Error);
        expect(message).toMatch(/the commit$|^A file already exists at the restore location/);
        // An error from after the commit comes too late to take the change back, so only the other
        // errors demand the state from before.
        if (message !== 'after the commit') expect([stored(), files()]).toEqual(before);
      }
      expect(shown()).toEqual(stored());
      // The path is passed in an array, since a plain string such as `a.md` would be read as
      // property `md` of `a`.
      for (const { filePath } of documents.listCardFileNames(vevaviId)) expect(files()).toHaveProperty([filePath]);
      // Only writing replaces a text. Undo and redo exchange it for another that is kept, and the rest just moves files.
      const present = contents(workspace!.projectRoot);
      // Sets leave the number of copies open for undo and redo. The steps below compare sorted
      // lists, where a lost or an additional copy also counts.
      if (kind === 'undo' || kind === 'redo') expect(new Set(present)).toEqual(new Set(texts));
      else if (['trash', 'restore', 'split'].includes(kind)) expect(present).toEqual(texts);
    }
  };
  // Up to 25 steps a run and 50 runs, unless `RUNS` asks for another number.
  await fc.assert(fc.property(fc.array(fc.tuple(kind, fc.nat(20), fc.nat(20), failure), { maxLength: 25 }), run), {
    numRuns: Number(process.env.RUNS ?? 50),
  });
});
