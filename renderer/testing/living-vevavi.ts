/*
 * Keeps a canvas in memory and carries out editing commands on it. Each command has an edit in a
 * table, which takes the present document and returns a new one; `carryOut` runs it, records the
 * old document for undo, and `publish` pushes the difference as a delta. Undo and redo take the
 * same way with a recorded document in place of an edit. Edits must leave the old document
 * untouched, since the history keeps it and the difference is found by comparing objects.
 */
import type { AppSnapshot } from '../../shared/contracts/application.js';
import type { Point } from '../../shared/contracts/foundation.js';
import type { RuntimeCommand, RuntimeCommandOf, RuntimeCommandType } from '../../shared/contracts/runtime-commands.js';
import { runtimeCommandCompleted } from '../../shared/contracts/runtime-messages.js';
import type {
  ActiveVevavi,
  VevaviEdge,
  VevaviHistoryEntry,
  VevaviNode,
  VevaviSight,
} from '../../shared/contracts/vevavi.js';
import type { VevaviChange } from '../../shared/contracts/vevavi-document.js';
import { RoomInSight } from '../../shared/vevavi/room-in-sight.js';
import { DRAFT_NODE_CARD_SIZE as draftSize } from '../../shared/vevavi/vevavi-node-geometry.js';
import type { FakeAmbrelDesktop } from './fake-ambrel-desktop.js';

type Direction = VevaviHistoryEntry['direction'];
/**
 * The part of a canvas that edits change and the history brings back. Title, revision and the rest
 * of the canvas stay outside.
 */
type Document = Pick<ActiveVevavi, 'nodes' | 'edges' | 'trash'>;

interface Edit {
  document: Document;
  /** Named in the answer. */
  nodeIds?: string[];
}

/**
 * A canvas that does what it is told, for trying the pages by hand and in the browser. It knows the commands and their
 * deltas, not the rules of the runtime: cards do not make way, and groups do not grow.
 */
export class LivingVevavi {
  private readonly desktop: FakeAmbrelDesktop;
  /**
   * The newest state, replaced at each `publish`. Its active canvas is what the next command
   * starts from.
   */
  private snapshot: AppSnapshot;
  /** The newest first, each with what its step leads to. */
  private history: (VevaviHistoryEntry & { document: Document })[] = [];
  /**
   * One count for all ids, those of history entries included.
   */
  private created = 0;
  /**
   * What the window last said it shows. Until the first report, new cards cannot be placed by it.
   */
  private sight?: VevaviSight;

  constructor(desktop: FakeAmbrelDesktop, snapshot: AppSnapshot) {
    this.desktop = desktop;
    this.snapshot = snapshot;
    // `Object.entries` loses the link between a command's name and its type, hence the casts; the
    // type of the table has already checked each pair.
    for (const [type, edit] of Object.entries(edits)) {
      desktop.answerCommand(type as RuntimeCommandType, (command) => this.carryOut(command, edit as AnyEdit));
    }
    // Looking around is no edit: it leaves the document, the history and the revision alone.
    desktop.answerCommand('vevavi.sight.report', (command) => {
      this.sight = command as RuntimeCommandOf<'vevavi.sight.report'>;
      return runtimeCommandCompleted(command.type);
    });
    // Registered again after the loop, because this command needs the reported sight, which an
    // edit cannot see.
    desktop.answerCommand('vevavi.node.create', (command) => {
      const creation = command as RuntimeCommandOf<'vevavi.node.create'>;
      // A position in the command lies over the one found here. If neither exists, the edit itself
      // chooses a place.
      const placed = { position: this.placeInSight(creation), ...creation };
      return this.carryOut(placed, edits['vevavi.node.create'] as AnyEdit);
    });
    // Hands out the newest snapshot, so a window that starts again finds the edits made so far.
    desktop.answerCommand('bootstrap', () => this.snapshot);
    desktop.answerCommand('vevavi.undo', () => this.goBack('undo', 'redo'));
    desktop.answerCommand('vevavi.redo', () => this.goBack('redo', 'undo'));
  }

  /**
   * Reads through the snapshot each time, so after `publish` it gives the new canvas.
   */
  private get vevavi(): ActiveVevavi {
    return this.snapshot.activeVevavi!;
  }

  newId(kind: string): string {
    // The number runs on across kinds: 'node-new-1' may be followed by 'edge-new-2' and
    // 'entry-new-3'.
    this.created += 1;
    return `${kind}-new-${this.created}`;
  }

  private carryOut(command: RuntimeCommand, edit: AnyEdit) {
    const before = documentOf(this.vevavi);
    const { document, nodeIds } = edit(before, command, (kind) => this.newId(kind));
    // Recording comes before publishing, because `record` takes the document as it stands, and
    // undo has to lead there. Only undo entries stay: after a new edit there is nothing left to
    // redo.
    this.record('undo', ({ direction }) => direction === 'undo');
    this.publish(document);
    return runtimeCommandCompleted(command.type, { nodeIds });
  }

  /** Where a card comes that follows from nothing. */
  private placeInSight({ sourceNodeIds = [] }: RuntimeCommandOf<'vevavi.node.create'>): Point | undefined {
    // A card with sources, or one made before any sight was reported, gets no place here; the edit
    // then puts it beside its sources or at the origin.
    if (!this.sight || sourceNodeIds.length) return undefined;
    const { x, y, width, height } = this.sight.visibleBounds;
    // The upper left corner that puts the middle of the card in the middle of the visible area.
    const middle = { x: Math.round(x + (width - draftSize) / 2), y: Math.round(y + (height - draftSize) / 2) };
    // Every card counts with the same size here, whatever its own data say.
    const cards = this.vevavi.nodes.map(({ position }) => ({ ...position, width: columnWidth, height: draftSize }));
    const draft = { width: draftSize, height: draftSize, hasPrompt: true };
    return new RoomInSight(this.sight, cards).find([middle], draft);
  }

  /**
   * `stays` decides which older entries remain: a new edit keeps just those for undo, while a step
   * back or forward drops the one it takes.
   */
  private record(direction: Direction, stays: (entry: VevaviHistoryEntry) => boolean): void {
    const document = documentOf(this.vevavi);
    const entry = { id: this.newId('entry'), direction, reason: '', createdAt: '', nodeCount: 0, edgeCount: 0 };
    this.history = [{ ...entry, document }, ...this.history.filter(stays)];
  }

  private goBack(direction: Direction, opposite: Direction) {
    // The newest entry comes first, so this finds the nearest step. With two edits from A over B
    // to C, the history is undo B, undo A. Undo takes B and records redo C; redo then takes C and
    // records undo B, which gives the first history again.
    const taken = this.history.find((entry) => entry.direction === direction);
    if (taken) {
      this.record(opposite, (entry) => entry !== taken);
      this.publish(taken.document);
    }
    // Without an entry in that direction nothing changes, but the command is still completed.
    return runtimeCommandCompleted(`vevavi.${direction}`);
  }

  private publish(document: Document): void {
    const { vevavi } = this;
    // The two flags tell whether a step is left in either direction. The recorded documents are
    // taken out of the entries, since they serve only this class.
    const vevaviHistory = {
      undoAvailable: this.history.some(({ direction }) => direction === 'undo'),
      redoAvailable: this.history.some(({ direction }) => direction === 'redo'),
      entries: this.history.map(({ document: _document, ...entry }) => entry),
    };
    // Compares with the canvas as it was before this step, which `vevavi` still holds after the
    // snapshot is replaced below.
    const changes = [...changesBetween(vevavi, document), { type: 'history.replaced' as const, vevaviHistory }];
    const fromRevision = vevavi.documentRevision;
    // Each publication raises the revision by exactly one, undo and redo too: going back to an
    // older document is a new revision, not an old one.
    const toRevision = fromRevision + 1;
    const nodeCount = document.nodes.length;
    const activeVevavi = { ...vevavi, ...document, vevaviHistory, nodeCount, documentRevision: toRevision };
    this.snapshot = { ...this.snapshot, activeVevavi };
    // A deep copy, so a receiver that changes what it gets cannot reach into the snapshot or the
    // history.
    const value = structuredClone({ vevaviId: vevavi.id, fromRevision, toRevision, changes });
    this.desktop.push({ type: 'snapshot.delta', delta: { domain: 'vevavi.document', value } });
  }
}

/**
 * Takes just the three lists out of a whole canvas. `publish` spreads a document over the canvas,
 * so any further field would bring back an old value on undo.
 */
const documentOf = ({ nodes, edges, trash }: Document): Document => ({ nodes, edges, trash });

/**
 * What has gone is found by id, what is new or changed by object identity. An edit that returns a
 * new object for one node thus causes one upsert, while a node changed in place would not be
 * noticed.
 */
function changesBetween(before: Document, after: Document): VevaviChange[] {
  const missing = <Entry extends { id: string }>(from: Entry[], to: Entry[]) => {
    const ids = new Set(to.map(({ id }) => id));
    return from.filter(({ id }) => !ids.has(id)).map(({ id }) => id);
  };
  const added = <Entry>(from: Entry[], to: Entry[]) => {
    const known = new Set(from);
    return to.filter((entry) => !known.has(entry));
  };
  const gone = missing(before.nodes, after.nodes);
  // A node that left the canvas counts as trashed if the new trash holds it. Undoing a restore is
  // therefore told as trashing, and undoing a creation as removal.
  const trashed = gone.filter((nodeId) => after.trash.some(({ id }) => id === nodeId));
  const removed = gone.filter((nodeId) => !trashed.includes(nodeId));
  const cutEdges = missing(before.edges, after.edges);
  // Nodes come before edges, so an edge is told of after the cards it joins. Empty groups of
  // changes are left out.
  return [
    ...(trashed.length
      ? [{ type: 'nodes.trashed' as const, nodeIds: trashed, trashedAt: new Date().toISOString() }]
      : []),
    ...(removed.length ? [{ type: 'nodes.removed' as const, nodeIds: removed }] : []),
    ...added(before.nodes, after.nodes).map((node) => ({ type: 'node.upsert' as const, node })),
    ...(cutEdges.length ? [{ type: 'edges.removed' as const, edgeIds: cutEdges }] : []),
    ...added(before.edges, after.edges).map((edge) => ({ type: 'edge.upsert' as const, edge })),
  ];
}

type NewId = (kind: string) => string;
type AnyEdit = (document: Document, command: RuntimeCommand, newId: NewId) => Edit;
/**
 * Gives each edit the exact type of its command, so a wrong field name fails when types are
 * checked.
 */
type Edits = {
  [Type in RuntimeCommandType]?: (document: Document, command: RuntimeCommandOf<Type>, newId: NewId) => Edit;
};

/**
 * Unnamed nodes stay the same objects, which keeps them out of the delta. Ids that match no node
 * change nothing, but are still named in the answer.
 */
const changeNodes = (document: Document, nodeIds: string[], change: (node: VevaviNode) => VevaviNode): Edit => ({
  document: { ...document, nodes: document.nodes.map((node) => (nodeIds.includes(node.id) ? change(node) : node)) },
  nodeIds,
});

/**
 * Merges one level deep. A key given as `undefined` overwrites the old value, which is how filling
 * in text takes the draft away.
 */
const withData = (node: VevaviNode, data: Partial<VevaviNode['data']>): VevaviNode => ({
  ...node,
  data: { ...node.data, ...data },
});

/** Members go along with their group. */
function moveNode(document: Document, nodeId: string, { x, y }: Point): Document {
  const moved = document.nodes.find(({ id }) => id === nodeId);
  // An unknown id gives back the same document, so a list of moves goes on past it.
  if (!moved) return document;
  // The command names a destination, but members need the distance. A group going from x 100 to
  // 160 travels 60, so its member at 120 comes to 180.
  const travel = { x: x - moved.position.x, y: y - moved.position.y };
  const nodes = document.nodes.map((node) =>
    node.id === nodeId || (moved.kind === 'group' && node.groupId === nodeId)
      ? { ...node, position: { x: node.position.x + travel.x, y: node.position.y + travel.y } }
      : node,
  );
  return { ...document, nodes };
}

/**
 * The step between columns and rows in the automatic layout, the assumed width of a card, and the
 * measure for placing one beside its sources.
 */
const columnWidth = 260;

/** The place of a card that comes without one: to the right of its sources. */
function placeBeside(document: Document, sourceNodeIds: string[]): Point {
  const sources = document.nodes.filter(({ id }) => sourceNodeIds.includes(id)).map(({ position }) => position);
  // Without this, the maximum and minimum of nothing would be infinite.
  if (!sources.length) return { x: 0, y: 0 };
  // One and a half columns to the right of the rightmost source, level with the highest. Sources
  // at (0, 40) and (300, 10) give (690, 10).
  return { x: Math.max(...sources.map(({ x }) => x)) + 1.5 * columnWidth, y: Math.min(...sources.map(({ y }) => y)) };
}

/**
 * Moves are applied one after another, each to the result of the one before, and the whole counts
 * as one step for undo.
 */
const edits: Edits = {
  'vevavi.nodes.move': (document, { positions }) => ({
    document: positions.reduce((moved, { nodeId, ...place }) => moveNode(moved, nodeId, place), document),
  }),
  'vevavi.group.dropNode'(document, { nodeId, position, groupId, others = [] }) {
    const moved = others.reduce((moved, { nodeId, ...place }) => moveNode(moved, nodeId, place), document);
    // Brings the dropped card and the others together, each with the group it is to have.
    const groups = new Map([[nodeId, groupId], ...others.map((other) => [other.nodeId, other.groupId] as const)]);
    // `undefined` means that the card keeps its group. A null does count as a change: it becomes
    // `undefined` on the node below, which takes the card out of its group.
    const regrouped = [...groups.keys()].filter((id) => groups.get(id) !== undefined);
    // The answer names only the cards whose group was set, not all those moved.
    return changeNodes(moveNode(moved, nodeId, position), regrouped, (node) => ({
      ...node,
      groupId: groups.get(node.id) ?? undefined,
    }));
  },
  'vevavi.node.resize': (document, { nodeId, width, height, position }) =>
    changeNodes(document, [nodeId], (node) => ({
      ...withData(node, { width, height }),
      position: position ?? node.position,
    })),
  'vevavi.group.resize': (document, { nodeId, width, height }) =>
    changeNodes(document, [nodeId], (node) => withData(node, { width, height })),
  'vevavi.node.update': (document, { nodeId, title, prompt }) =>
    changeNodes(document, [nodeId], (node) =>
      withData(node, {
        ...(title !== undefined && { title }),
        ...(prompt !== undefined && node.data.draft && { draft: { ...node.data.draft, prompt } }),
      }),
    ),
  'vevavi.node.fillText': (document, { nodeId, text }) =>
    changeNodes(document, [nodeId], (node) =>
      withData(node, { description: text, contentKind: 'text', draft: undefined }),
    ),
  'vevavi.group.setCollapsed': (document, { groupId, collapsed }) =>
    changeNodes(document, [groupId], (node) => withData(node, { collapsed })),

  'vevavi.node.create'(document, command, newId) {
    const { title, requestedKind, draftImageTransform: imageTransform, sourceNodeIds = [] } = command;
    // The position may come from the command or from the sight; only without both does the place
    // depend on the sources.
    const position = command.position ?? placeBeside(document, sourceNodeIds);
    const id = newId('node');
    const node: VevaviNode = {
      id,
      kind: 'instruction',
      position,
      data: { title, draft: { requestedKind, imageTransform } },
    };
    // One edge from each source to the new card, which is why the card's id is made first.
    const edges = sourceNodeIds.map((source) => ({ id: newId('edge'), source, target: id }));
    return {
      document: { ...document, nodes: [...document.nodes, node], edges: [...document.edges, ...edges] },
      nodeIds: [id],
    };
  },

  'vevavi.node.remove'(document, { nodeIds }) {
    // A node goes if it is named itself or if its group is.
    const isGone = ({ id, groupId = '' }: VevaviNode) => nodeIds.includes(id) || nodeIds.includes(groupId);
    const gone = document.nodes.filter(isGone);
    // Holds the members of a removed group as well, so that their edges are cut too and none is
    // left without an end.
    const goneIds = new Set(gone.map(({ id }) => id));
    const trashedAt = new Date().toISOString();
    // Groups do not go to the trash. For a group with two cards, the delta names the cards as
    // trashed and the group as removed.
    return {
      document: {
        nodes: document.nodes.filter((node) => !isGone(node)),
        edges: document.edges.filter(({ source, target }) => !goneIds.has(source) && !goneIds.has(target)),
        trash: [
          ...document.trash,
          ...gone.filter(({ kind }) => kind !== 'group').map((node) => ({ ...node, trashedAt })),
        ],
      },
      nodeIds,
    };
  },

  'vevavi.node.restore'(document, { nodeIds }) {
    // The group is dropped along with the time, as it may no longer exist; a restored card stands
    // alone at its old position. Its edges do not come back with it.
    const back = document.trash
      .filter(({ id }) => nodeIds.includes(id))
      .map(({ trashedAt: _, groupId: __, ...node }) => node);
    return {
      document: {
        ...document,
        nodes: [...document.nodes, ...back],
        trash: document.trash.filter(({ id }) => !nodeIds.includes(id)),
      },
      nodeIds,
    };
  },

  'vevavi.edge.connect'(document, { relations }, newId) {
    // The direction counts: an edge from one card to another does not stand in the way of one
    // leading back.
    const isNew = ({ source, target }: Omit<VevaviEdge, 'id'>) =>
      !document.edges.some((edge) => edge.source === source && edge.target === target);
    const edges = relations.filter(isNew).map((relation) => ({ id: newId('edge'), ...relation }));
    return { document: { ...document, edges: [...document.edges, ...edges] } };
  },
  'vevavi.edge.disconnect': (document, { relations }) => ({
    document: {
      ...document,
      edges: document.edges.filter(
        (edge) => !relations.some(({ source, target }) => edge.source === source && edge.target === target),
      ),
    },
  }),

  'vevavi.group.create'(document, { title, nodeIds, position }, newId) {
    const id = newId('group');
    const members = document.nodes.filter((node) => nodeIds.includes(node.id));
    const xs = members.map((node) => node.position.x);
    const ys = members.map((node) => node.position.y);
    // The frame follows from the positions of the members, not from their sizes. Members at (100,
    // 100) and (400, 200) give a corner at (62, 46), a width of 300 + 276 = 576 and a height of
    // 100 + 272 = 372. Without members there is no smallest position, so the given place or the
    // origin is used with a fixed size.
    const frame = members.length
      ? {
          x: Math.min(...xs) - 38,
          y: Math.min(...ys) - 54,
          width: Math.max(...xs) - Math.min(...xs) + 276,
          height: Math.max(...ys) - Math.min(...ys) + 272,
        }
      : { x: position?.x ?? 0, y: position?.y ?? 0, width: 420, height: 220 };
    const { x, y, ...size } = frame;
    // Counts the members that were found, which may be fewer than the ids asked for.
    const data = { title, groupMemberCount: members.length, ...size };
    const group: VevaviNode = { id, kind: 'group', position: { x, y }, data };
    const grouped = changeNodes(document, nodeIds, (node) => ({ ...node, groupId: id }));
    // The answer names the members; the new group reaches the window through the delta.
    return { document: { ...grouped.document, nodes: [...grouped.document.nodes, group] }, nodeIds };
  },

  'vevavi.group.remove'(document, { groupIds }) {
    // Only the frame goes. The members stay where they are and lose their group, and nothing is
    // put into the trash.
    const nodes = document.nodes
      .filter(({ id }) => !groupIds.includes(id))
      .map((node) => (groupIds.includes(node.groupId ?? '') ? { ...node, groupId: undefined } : node));
    return { document: { ...document, nodes } };
  },

  'vevavi.autoLayout'(document) {
    // Groups and their members keep their places; only cards that stand alone are arranged.
    const free = document.nodes.filter(({ kind, groupId }) => kind !== 'group' && !groupId);
    // As near to a square as possible: five cards give three columns, and the fifth, at index 4,
    // goes to the second column of the second row, 260 right of and 260 below the corner.
    const columns = Math.ceil(Math.sqrt(free.length));
    // The corner is where the leftmost and the topmost card already lie, so the layout stays in
    // its region. With no free card this is infinite, but the loop below then has nothing to move.
    const left = Math.min(...free.map(({ position }) => position.x));
    const top = Math.min(...free.map(({ position }) => position.y));
    const placed = free.reduce(
      (moved, { id }, index) =>
        moveNode(moved, id, {
          x: left + (index % columns) * columnWidth,
          y: top + Math.floor(index / columns) * columnWidth,
        }),
      document,
    );
    return { document: placed };
  },
};
