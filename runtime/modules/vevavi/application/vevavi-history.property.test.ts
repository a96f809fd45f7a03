/*
 * Runs random series of changes, undo and redo on a canvas and checks what it shows against a
 * simple model. The model has two stacks of sights, each a copy of the canvas as `look` sees it.
 * `makeChange` takes the sight before a change and adds it when an undo entry appears, while
 * `travel` moves sights from one stack to the other and compares the last with the canvas. Both
 * rely on the stacks matching the stored entries one for one, so no change may go past them. The
 * second test has no such model: it undoes everything, then expects redo to pass the same sights
 * in reverse.
 */
import { isDeepStrictEqual } from 'node:util';
import * as fc from 'fast-check';
import { expect, it } from 'vitest';
import type { VevaviNode } from '../../../../shared/contracts/vevavi.js';
import { uniqueNodeFileName } from '../../../project-folder/node-file-places.js';
import { openVevaviContent } from '../../../testing/vevavi-content-fixture.js';
import { VevaviGroupingService } from './vevavi-grouping-service.js';
import { VevaviNodeGeometryMutationService } from './vevavi-node-geometry-mutation-service.js';
import { VevaviRelationService } from './vevavi-relation-service.js';

type Canvas = ReturnType<typeof open>;

function open() {
  const canvas = openVevaviContent();
  const { host, workspace, vevaviId, creations, content, documents, bindFile } = canvas;
  // All texts want the same name, so that a file from the trash may find it taken.
  const bindText = ({ nodeId, content }: { nodeId: string; content: string }) => {
    // A card that has a file already is written to that same file. Only one without gets a new
    // name made from the shared title.
    const { filePath } = documents.findNodeFileState(vevaviId, nodeId)!;
    const name = filePath ?? uniqueNodeFileName({ vevaviRoot: workspace!.vevaviRoot, title: 'Note' });
    bindFile(nodeId, name, content);
  };
  // Both ways of binding a file are replaced on the host, so that instruction cards and other text
  // cards compete for the same names.
  Object.assign(host, { bindInstructionFile: bindText, bindTextNodeFile: bindText });
  const addText = (description: string) =>
    creations.addNode({ sessionOrVevaviId: vevaviId, kind: 'instruction', data: { title: 'Note', description } });
  return {
    ...canvas,
    addText,
    fill: (nodeId: string, text: string) => content.fillText(vevaviId, { nodeId, text }),
    update: (nodeId: string, update: { title?: string; description?: string }) =>
      content.update({ sessionOrVevaviId: vevaviId, updates: [{ nodeId, ...update }] }),
    geometry: new VevaviNodeGeometryMutationService(canvas),
    groups: new VevaviGroupingService(canvas),
    relations: new VevaviRelationService(canvas),
  };
}

/** The numbers choose among what is there; `text` is new each time. */
interface Choice {
  first?: VevaviNode;
  second?: VevaviNode;
  group?: VevaviNode;
  draft?: VevaviNode;
  trashed?: VevaviNode;
  number: number;
  text: string;
}

/**
 * The keys are also the kinds that the tests draw from, so a new member is tried without further
 * work. Where the chosen card is missing, a change does nothing or gets an empty list, which the
 * model takes as a step without an entry.
 */
const changes = {
  addText: ({ addText }: Canvas, { text }: Choice) => addText(text),
  addDraft: ({ creations, vevaviId }: Canvas) => creations.addDraft({ sessionOrVevaviId: vevaviId }),
  writePrompt: ({ content, vevaviId }: Canvas, { draft, text }: Choice) =>
    draft && content.updateDraftIntent(vevaviId, { nodeId: draft.id, prompt: text }),
  /** The first text of a draft goes with it, if that was made just before. */
  fill: ({ fill }: Canvas, { draft, first, number, text }: Choice) => {
    // A number that 3 divides takes any card, which may have a text already; others take a draft.
    // So 3 fills a card from the whole list, and 1 or 4 a draft.
    const card = number % 3 === 0 ? first : draft;
    return card && fill(card.id, text);
  },
  rename: ({ update }: Canvas, { first, text }: Choice) => first && update(first.id, { title: text }),
  describe: ({ update }: Canvas, { first, text }: Choice) => first && update(first.id, { description: text }),
  move: ({ geometry, vevaviId }: Canvas, { first, number }: Choice) =>
    first && geometry.move({ sessionOrVevaviId: vevaviId, positions: [{ nodeId: first.id, x: number * 99, y: 0 }] }),
  // Only the width varies: 0 asks for 300 by 300 and 17 for 317 by 300. The same number twice for
  // one card asks for the size it has already.
  resize: ({ geometry, vevaviId }: Canvas, { first, number }: Choice) =>
    first && geometry.resize({ sessionOrVevaviId: vevaviId, nodeId: first.id, width: 300 + number, height: 300 }),
  connect: ({ relations, vevaviId }: Canvas, { first, second }: Choice) =>
    first && second && relations.connect(vevaviId, [{ source: first.id, target: second.id }]),
  disconnect: ({ relations, vevaviId, stored }: Canvas) => relations.disconnect(vevaviId, stored().edges.slice(0, 1)),
  // With fewer than two sources the reversed order is the same as before, so nothing is asked to
  // change.
  orderSources: ({ relations, vevaviId, stored }: Canvas, { first }: Choice) => {
    const sources = stored().edges.filter(({ target }) => target === first?.id);
    return first && relations.order(vevaviId, first.id, sources.map(({ source }) => source).reverse());
  },
  // Both numbers may lead to the same card, whose id is then in the list twice. Cards that are
  // missing are left out.
  createGroup: ({ groups, vevaviId }: Canvas, { first, second }: Choice) =>
    groups.createGroup(vevaviId, { title: 'Group', nodeIds: [first, second].flatMap((node) => node?.id ?? []) }),
  dropIntoGroup: ({ groups, vevaviId }: Canvas, { first, group }: Choice) =>
    first && groups.dropNode(vevaviId, { nodeId: first.id, groupId: group?.id, position: { x: 0, y: 0 } }),
  ungroup: ({ groups, vevaviId }: Canvas, { group }: Choice) => group && groups.ungroup(vevaviId, [group.id]),
  // One number in four goes for a group, such as 8, and the rest for a card. Without a group the
  // list is empty.
  trash: ({ trash, vevaviId }: Canvas, { first, group, number }: Choice) =>
    trash.remove(
      vevaviId,
      [number % 4 === 0 ? group : first].flatMap((node) => node?.id ?? []),
    ),
  restore: ({ trashRestore, vevaviId }: Canvas, { trashed }: Choice) =>
    trashed && trashRestore.restore(vevaviId, [trashed.id]),
};

/**
 * Any number finds something as long as the list has an entry: 10 in a list of three gives index
 * 1. For an empty list the index is NaN, which gives undefined.
 */
const pick = <T>(list: readonly T[], number: number): T | undefined => list[number % list.length];

/**
 * It reads the canvas as it is now, so it has to be called right before its change; an earlier
 * choice could name a card that has gone since. `first` decides on the card, group, draft and
 * trashed card alike, each within its own list.
 */
function choose({ stored }: Canvas, first: number, second: number, step: number): Choice {
  const { nodes, trash } = stored();
  const cards = nodes.filter(({ kind }) => kind !== 'group');
  return {
    first: pick(cards, first),
    second: pick(cards, second),
    group: pick(
      nodes.filter(({ kind }) => kind === 'group'),
      first,
    ),
    draft: pick(
      cards.filter(({ data }) => data.draft),
      first,
    ),
    trashed: pick(trash, first),
    number: first,
    text: `Text ${step}`,
  };
}

/** All that a person sees of a canvas, whatever its files are called. Fails when one is missing. */
function look({ stored, textOf }: Canvas) {
  // The name of the file is left out, since a restored card may have to take another one. Its text
  // is compared instead.
  const { nodes, edges } = stored();
  return { nodes: nodes.map(({ file, ...node }) => ({ ...node, text: file && textOf(node.id) })), edges };
}
type Sight = ReturnType<typeof look>;

/** What was written without an undo entry stays, whatever is undone and redone. So it is the same in all sights. */
function takeOverTexts(sights: readonly Sight[], before: Sight, present: Sight): void {
  const earlier = new Map(before.nodes.map(({ id, text }) => [id, text]));
  // A card counts as written when its text differs from that before the change, which includes a
  // new card that has come with a text.
  const written = new Map(
    present.nodes.filter(({ id, text }) => text !== earlier.get(id)).map((node) => [node.id, node]),
  );
  for (const node of sights.flatMap(({ nodes }) => nodes)) {
    const { kind, text, data } = written.get(node.id) ?? node;
    // Its size and what it lies on are the canvas's own.
    const { width, height, layer } = node.data;
    // The place stays that of the sight, as do size and layer. The new object for `data` keeps the
    // sight from changing others that share the old one.
    Object.assign(node, { kind, text, data: { ...data, width, height, layer } });
  }
}

/** Wishes that the canvas rightly refuses. */
const refusals =
  /must be empty or contain|already belong to another|already exists at the restore|connect to itself|cycle/;

/** What each undo and redo entry leads to, the newest last. */
type Stacks = Record<'undo' | 'redo', Sight[]>;

/**
 * The ids are expected with the newest first, while the sights in `Stacks` have the newest last.
 * Whoever pairs the two has to count from opposite ends.
 */
function entriesOf({ revisions, vevaviId }: Canvas, direction: keyof Stacks): string[] {
  const entries = revisions.listHistory(vevaviId).filter((entry) => entry.direction === direction);
  return entries.map(({ id }) => id);
}

function makeChange(canvas: Canvas, stacks: Stacks, change: () => unknown): void {
  const before = look(canvas);
  const [newest] = entriesOf(canvas, 'undo');
  const redo = entriesOf(canvas, 'redo');
  try {
    change();
  } catch (error) {
    expect((error as Error).message).toMatch(refusals);
    // A refused change must leave nothing half done. It then goes on below as a change without an
    // entry.
    expect(look(canvas)).toEqual(before);
  }
  // The id tells more than a count would, which stays the same when a new entry pushes out the
  // oldest.
  if (entriesOf(canvas, 'undo')[0] !== newest) {
    stacks.undo.push(before);
    stacks.redo = [];
  } else {
    // What would change nothing any more can no longer be redone.
    const left = new Set(entriesOf(canvas, 'redo'));
    // Pairs both lists from their old ends: with the ids c, b, a and the sights A, B, C, index 0
    // is A and `redo.at(-1)` is a. A sight goes when its entry has gone.
    stacks.redo = stacks.redo.filter((_, index) => left.has(redo.at(-1 - index)!));
    takeOverTexts([...stacks.undo, ...stacks.redo], before, look(canvas));
  }
}

/** Members that are undefined count as missing. */
const plain = (sight: Sight) => JSON.parse(JSON.stringify(sight));

/**
 * Several steps at once lead where as many single ones would. A single one also goes over those that change nothing any more,
 * as where a text was written that cannot be taken back, and the other stack gets none of these. Where there is nothing else
 * to take, it gets one step that changes nothing. Answers how many revisions of the canvas that may take.
 */
function travel(canvas: Canvas, stacks: Stacks, direction: keyof Stacks, steps: number): number {
  const { revisions, vevaviId } = canvas;
  const before = entriesOf(canvas, direction);
  // More steps than there are entries lead to the oldest: 3 steps with two entries take index 1.
  // An empty stack gives index -1 and so no target.
  const target = before[Math.min(steps, before.length) - 1];
  let sight = look(canvas);
  const other = stacks[direction === 'undo' ? 'redo' : 'undo'];
  const known = other.length;
  if (steps > 1 && target) revisions.restoreHistoryRevision(vevaviId, target, direction);
  else revisions.restoreLatest(vevaviId, direction);
  // Counted from what has left the stack, since a single step may take several entries.
  const taken = before.length - entriesOf(canvas, direction).length;
  for (let step = 0; step < taken; step += 1) {
    const next = stacks[direction].pop()!;
    // With A and B to undo and B equal to what is shown, one undo takes both. B adds nothing to
    // the other stack, then A adds B. `plain` is needed as the strict comparison tells undefined
    // members from missing ones.
    if (!isDeepStrictEqual(plain(next), plain(sight))) other.push(sight);
    sight = next;
  }
  expect(look(canvas)).toEqual(sight);
  // Entries were taken, but none led to another sight. The other stack then has one step that
  // changes nothing, and the model needs it too, or later steps would be off by one.
  const isUnseen = taken > 0 && other.length === known;
  if (isUnseen) other.push(sight);
  return (steps > 1 ? 1 : taken) + (isUnseen ? 1 : 0);
}

/**
 * For undo and redo only the first number counts, as the number of steps: 0 means one step and 10
 * means two, from 10 % 3 + 1.
 */
type Step = [kind: keyof typeof changes | keyof Stacks, first: number, second: number];

/** Some cards, so that most steps find what they need. */
const opening: Step[] = [
  ['addText', 0, 0],
  ['addText', 0, 0],
  ['addDraft', 0, 0],
];

function run(steps: readonly Step[]): void {
  const canvas = open();
  const { documents, vevaviId, deltas, shown, stored } = canvas;
  const stacks: Stacks = { undo: [], redo: [] };
  for (const [index, [kind, first, second]] of [...opening, ...steps].entries()) {
    // Both are read before the step, as only their growth is checked.
    const [revision, published] = [documents.getDocumentRevision(vevaviId), deltas.length];
    let mostRevisions = 1;
    if (kind === 'undo' || kind === 'redo') mostRevisions = travel(canvas, stacks, kind, (first % 3) + 1);
    else makeChange(canvas, stacks, () => changes[kind](canvas, choose(canvas, first, second, index)));
    const advance = documents.getDocumentRevision(vevaviId) - revision;
    expect(advance).toBeLessThanOrEqual(mostRevisions);
    // Each new revision must reach the pages as exactly one delta, and with these alone the pages
    // must show what is stored.
    expect(deltas.length - published).toBe(advance);
    expect(shown()).toEqual(stored());
  }
}

it('undoes and redoes everything that was seen to change, and pages follow', async () => {
  // Undo is in the list three times and redo twice, so that they come up more often than any
  // single change.
  const kinds = [
    ...(Object.keys(changes) as (keyof typeof changes)[]),
    'undo',
    'undo',
    'undo',
    'redo',
    'redo',
  ] as const;
  const step = fc.tuple(fc.constantFrom(...kinds), fc.nat(20), fc.nat(20));
  // Found earlier: a draft with a description got its first text.
  const examples: [Step[]][] = [
    [
      [
        ['addDraft', 0, 0],
        ['describe', 3, 0],
        ['addText', 0, 0],
        ['fill', 1, 0],
        ['undo', 0, 0],
      ],
    ],
    [
      [
        ['describe', 2, 0],
        ['fill', 1, 0],
        ['undo', 0, 0],
      ],
    ],
    [
      [
        ['resize', 0, 0],
        ['resize', 17, 0],
        ['fill', 4, 0],
        ['undo', 0, 0],
      ],
    ],
    [
      [
        ['addText', 0, 0],
        ['describe', 10, 0],
        ['addText', 0, 0],
        ['undo', 10, 0],
        ['fill', 1, 0],
        ['redo', 0, 0],
      ],
    ],
  ];
  // The examples run before the random series. `size` is needed for long ones, since fast-check
  // otherwise prefers arrays far shorter than `maxLength`.
  await fc.assert(fc.property(fc.array(step, { maxLength: 25, size: 'max' }), run), { numRuns: 30, examples });
}, 120_000);

it('leads back over what the agent does for an earlier order, and there again', async () => {
  // What these write stays when it is undone.
  const { fill, writePrompt, ...undoable } = changes;
  const kinds = Object.keys(undoable) as (keyof typeof undoable)[];
  const step = fc.tuple(fc.boolean(), fc.constantFrom(...kinds), fc.nat(20), fc.nat(20));
  const work = (steps: [isByAgent: boolean, kind: keyof typeof undoable, first: number, second: number][]) => {
    const canvas = open();
    const { revisions, vevaviId, now } = canvas;
    const seen = () => plain(look(canvas));
    const start = seen();
    // `group` is the id of a text card that becomes a member; the group itself is made in the next
    // statement.
    const [note, card, group] = [canvas.addText('Note'), canvas.addText('Card'), canvas.addText('Member')];
    canvas.groups.createGroup(vevaviId, { title: 'Group', nodeIds: [card, group] });
    canvas.relations.connect(vevaviId, [{ source: note, target: card }]);
    // All that the agent does gets this one time, however late it comes. Its entries may thus have
    // to go below steps that the user has done meanwhile.
    const orderedAt = now();
    for (const [index, [isByAgent, kind, first, second]] of steps.entries()) {
      const change = () => undoable[kind](canvas, choose(canvas, first, second, index));
      try {
        if (isByAgent) revisions.asAgent(change, orderedAt);
        else change();
      } catch (error) {
        expect((error as Error).message).toMatch(refusals);
      }
    }
    const sights = [seen()];
    // Undo goes on until nothing is left, the opening cards included, so the last sight must be
    // the empty start.
    while (revisions.restoreLatest(vevaviId, 'undo').restored) sights.push(seen());
    expect(sights.pop()).toEqual(start);
    // The start has been popped, since no redo leads there. From C, B, A the three redos must show
    // A, B and C, the last being the canvas before the first undo.
    for (const sight of sights.reverse()) {
      revisions.restoreLatest(vevaviId, 'redo');
      expect(seen()).toEqual(sight);
    }
  };
  await fc.assert(fc.property(fc.array(step, { maxLength: 9, size: 'max' }), work), { numRuns: 25 });
}, 120_000);
