import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import fc from 'fast-check';
import { expect, it } from 'vitest';
import type { VevaviNode } from '../../../../shared/contracts/vevavi.js';
import type { VevaviChange } from '../../../../shared/contracts/vevavi-document.js';
import { nodeTrashTargetPath, projectRelativePath, uniqueNodeFileName } from '../../../project-folder/project-paths.js';
import { openVevavi } from '../../../testing/vevavi-fixture.js';
import { runVevaviFileChange } from './run-vevavi-file-change.js';
import { changedVevaviNodeUpserts, commitVevaviDocumentDelta } from './vevavi-document-delta-commit.js';

/**
 * A canvas under random changes. Numbers choose the nodes: the same choice means another node when the canvas differs,
 * but always one that is there.
 */
class RandomVevavi {
  readonly canvas = openVevavi();
  readonly #documents = this.canvas.documents;
  readonly #vevaviId = this.canvas.vevaviId;
  readonly #root = this.canvas.workspace!.vevaviRoot;
  #created = 0;

  constructor() {
    for (const id of ['a', 'b', 'draft']) {
      this.#change(
        () => {
          this.canvas.insertNode({ id });
          if (id !== 'draft') this.#bindFile(id);
        },
        { recordHistory: false },
      );
    }
  }

  readonly changes = {
    create: (x: number, y: number) =>
      this.#change(() => {
        const id = `card ${++this.#created}`;
        this.canvas.insertNode({ id, x, y });
        if (x % 3 > 0) this.#bindFile(id);
      }),
    move: (first: number, x: number) => {
      const node = pick(this.#cards(), first);
      if (!node) return;
      const geometry = { nodeId: node.id, x, y: first, ...node.size };
      this.canvas.change(() => {
        this.#documents.updateNodePositions(this.#vevaviId, [geometry]);
        return [geometry];
      });
    },
    resize: (first: number, width: number) => {
      const node = pick(this.#cards(), first);
      if (!node) return;
      const size = { width: 100 + width, height: 100 + ++this.#created };
      const data = { ...node.data, ...size, resizeMode: first % 2 ? ('free' as const) : ('preserve' as const) };
      this.#change(() => this.#documents.updateNodeSize({ vevaviId: this.#vevaviId, nodeId: node.id, data, ...size }));
    },
    write: (first: number) => {
      const node = pick(
        this.#cards().filter(({ file }) => !file),
        first,
      );
      if (!node) return;
      const data = { ...node.data, description: `Text ${++this.#created}` };
      this.#change(() => this.#documents.updateNodeData(this.#vevaviId, node.id, data));
    },
    connect: (first: number, second: number) => {
      const [source, target] = this.#twoCards(first, second);
      if (!target) return;
      const edge = { id: `edge ${++this.#created}`, source: source!.id, target: target.id };
      if (this.canvas.stored().edges.some((known) => known.source === edge.source && known.target === edge.target)) {
        return;
      }
      this.#change(() => this.#documents.insertEdgeIfMissing({ ...edge, vevaviId: this.#vevaviId }), {
        told: [{ type: 'edge.upsert', edge }],
      });
    },
    disconnect: (first: number) => {
      const edge = pick(this.canvas.stored().edges, first);
      if (!edge) return;
      this.#change(() => this.#documents.deleteEdges(this.#vevaviId, [edge]), {
        told: [{ type: 'edges.removed', edgeIds: [edge.id] }],
      });
    },
    group: (first: number, second: number) => {
      const members = this.#twoCards(first, second);
      this.#change(() => {
        const groupId = `group ${++this.#created}`;
        this.canvas.insertNode({ id: groupId, kind: 'group', data: { width: 300, height: 200 } });
        this.#documents.updateNodeGroups(
          this.#vevaviId,
          members.map(({ id }) => ({ nodeId: id, groupId })),
        );
      });
    },
    ungroup: (first: number) => {
      const group = pick(
        this.canvas.stored().nodes.filter(({ kind }) => kind === 'group'),
        first,
      );
      if (!group) return;
      this.#change(
        () => {
          const members = this.#documents.listActiveGroupMembers(this.#vevaviId, [group.id]);
          this.#documents.updateNodeGroups(
            this.#vevaviId,
            members.map(({ id }) => ({ nodeId: id, groupId: null })),
          );
          this.#documents.deleteNodes(this.#vevaviId, [group.id]);
        },
        { told: [{ type: 'nodes.removed', nodeIds: [group.id] }] },
      );
    },
    trash: (first: number, second: number) => {
      const nodes = this.#twoCards(first, second);
      if (nodes.length > 0) this.#trash(nodes);
    },
    /** As when an agent fills a draft: undo leaves the new file alone. */
    fill: (first: number) => {
      const node = pick(
        this.#cards().filter(({ file }) => !file),
        first,
      );
      if (node) this.#change(() => this.#bindFile(node.id), { recordHistory: false });
    },
  };

  /** What a person sees, apart from the names of files. Reads every file, so none may be missing. */
  look() {
    const { nodes, edges } = this.canvas.stored();
    const cards = nodes.map(({ file, ...card }) => ({ ...card, ...(file && { text: this.canvas.textOf(card.id) }) }));
    return { cards, edges };
  }

  /** Every file belongs to one card: on the canvas under its name, and in the trash where its row says. */
  checkFiles(): void {
    const { nodes } = this.canvas.stored();
    expect(readdirSync(this.#root).sort()).toEqual(nodes.flatMap((node) => node.file?.vevaviRelativePath ?? []).sort());
    const trashed = this.#documents.listTrashNodes(
      this.#vevaviId,
      this.canvas.stored().trash.map(({ id }) => id),
    );
    for (const { id, filePath, trashPath } of trashed) {
      if (filePath) expect(readFileSync(join(this.canvas.workspace!.projectRoot, trashPath!), 'utf8')).toBe(id);
    }
  }

  #cards(): VevaviNode[] {
    return this.canvas.stored().nodes.filter(({ kind }) => kind !== 'group');
  }

  /** One, or none, when the numbers mean the same. */
  #twoCards(first: number, second: number): VevaviNode[] {
    const cards = this.#cards();
    return [...new Set([pick(cards, first), pick(cards, second)])].filter((node) => node !== undefined);
  }

  #change(
    write: () => unknown,
    { told = [], recordHistory = true }: { told?: VevaviChange[]; recordHistory?: boolean } = {},
  ): void {
    const before = this.#documents.listActiveDocumentNodes(this.#vevaviId);
    this.canvas.change(
      () => {
        write();
        return [...told, ...changedVevaviNodeUpserts(this.#documents, this.#vevaviId, before)];
      },
      { recordHistory },
    );
  }

  /** All files want the same name. */
  #bindFile(nodeId: string): void {
    this.canvas.bindFile(nodeId, uniqueNodeFileName({ vevaviRoot: this.#root, title: 'Note' }), nodeId);
  }

  #trash(nodes: readonly VevaviNode[]): void {
    const { projectRoot } = this.canvas.workspace!;
    const vevaviId = this.#vevaviId;
    const fromRevision = this.#documents.getDocumentRevision(vevaviId);
    const toRevision = fromRevision + 1;
    const delta = runVevaviFileChange(this.canvas, (events, moveFiles) =>
      this.canvas.mutations.mutateDatabase({
        vevaviId,
        reason: 'Trash',
        mutation: () => {
          const files = nodes.flatMap(({ id, file }) => {
            const source = file && join(this.#root, file.vevaviRelativePath);
            return source ? { id, source, target: nodeTrashTargetPath(projectRoot, id, source) } : [];
          });
          moveFiles({ projectRoot, vevaviId, toRevision }, files);
          const trashPaths = new Map(files.map(({ id, target }) => [id, projectRelativePath(projectRoot, target)]));
          const trashedAt = this.canvas.now();
          const trashed = nodes.map(({ id }) => ({ id, trashPath: trashPaths.get(id) }));
          this.#documents.markNodesTrashed(vevaviId, trashed, trashedAt);
          return commitVevaviDocumentDelta({
            ...{
              vevaviDocuments: this.#documents,
              events,
              clock: this.canvas.clock,
              eventId: this.canvas.createEventId,
            },
            ...{ vevaviId, fromRevision, toRevision },
            changes: [{ type: 'nodes.trashed', nodeIds: nodes.map(({ id }) => id), trashedAt }],
          });
        },
      }),
    );
    this.canvas.host.publishVevaviDocumentDelta(delta);
  }
}

function pick<T>(list: readonly T[], number: number): T | undefined {
  return list[number % list.length];
}

type Sight = ReturnType<RandomVevavi['look']>;

/** Filling a draft cannot be undone, so every earlier and later sight has the new text too, at its own size. */
function adoptText(sights: readonly Sight[], { cards }: Sight): void {
  for (const card of sights.flatMap((sight) => sight.cards)) {
    const present = cards.find(({ id }) => id === card.id);
    if (!present?.text) continue;
    const { width, height, resizeMode } = card.data;
    const frame = Object.fromEntries(
      Object.entries({ width, height, resizeMode }).filter(([, value]) => value !== undefined),
    );
    const { width: _width, height: _height, resizeMode: _mode, ...content } = present.data;
    Object.assign(card, { text: present.text, data: { ...content, ...frame } });
  }
}

type Kind = keyof RandomVevavi['changes'] | 'undo' | 'redo';
const kinds: Kind[] = [
  'create',
  'move',
  'resize',
  'write',
  'connect',
  'disconnect',
  'group',
  'ungroup',
  'trash',
  'fill',
];
const step = fc.tuple(fc.constantFrom<Kind[]>(...kinds, 'create', 'undo', 'undo', 'redo'), fc.nat(20), fc.nat(20));

it('shows in pages what a read gives, and undo takes back everything that was seen to change', () => {
  const run = (steps: [Kind, number, number][]) => {
    const random = new RandomVevavi();
    const { canvas } = random;
    const stacks: Record<'undo' | 'redo', Sight[]> = { undo: [], redo: [] };
    for (const [kind, first, second] of steps) {
      const before = random.look();
      if (kind === 'undo' || kind === 'redo') {
        // Up to three steps at once.
        const entries = canvas.revisions.listHistory(canvas.vevaviId).filter(({ direction }) => direction === kind);
        const count = Math.min(1 + (first % 3), entries.length);
        if (count < 2) canvas.revisions.restoreLatest(canvas.vevaviId, kind);
        else canvas.revisions.restoreHistoryRevision(canvas.vevaviId, entries[count - 1]!.id, kind);
        let sight = before;
        for (let index = 0; index < count; index += 1) {
          stacks[kind === 'undo' ? 'redo' : 'undo'].push(sight);
          sight = stacks[kind].pop()!;
        }
        expect(random.look()).toEqual(sight);
      } else {
        const revision = canvas.documents.getDocumentRevision(canvas.vevaviId);
        random.changes[kind](first, second);
        const isChanged = canvas.documents.getDocumentRevision(canvas.vevaviId) > revision;
        if (kind === 'fill') adoptText([...stacks.undo, ...stacks.redo], random.look());
        else if (isChanged) {
          stacks.undo.push(before);
          stacks.redo = [];
        }
      }
      expect(canvas.shown()).toEqual(canvas.stored());
      random.checkFiles();
    }
  };
  fc.assert(fc.property(fc.array(step, { maxLength: 25, size: 'max' }), run), {
    numRuns: Number(process.env.RUNS ?? 50),
  });
});
