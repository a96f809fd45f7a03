import type { VevaviNode } from '../../../shared/contracts/vevavi.js';
import type { AppLocale } from '../../../shared/copy/locale.js';
import { shapedVevaviNodeSize } from '../../../shared/vevavi/vevavi-node-geometry.js';
import { type Translate, translate } from '../../app/locale/translate.js';
import { isEqualSlice } from '../../app/replica/use-slice.js';
import type { CardWork, CreativeNodeData } from '../context/creative-node-data.js';
import type { ProjectedNode } from '../context/projected-node.js';
import type { VevaviViewState } from '../context/vevavi-view.js';
import { entryFinder } from '../flow/entry-finder.js';
import { groupSize } from '../rules/group-assignment.js';
import { nodeListLabel } from '../rules/node-kind-label.js';
import { nodeTitle } from '../rules/node-title.js';
import { withoutEnglishRole } from '../rules/without-english-role.js';
import { type GroupIndex, groupIndex } from './group-index.js';

export interface NodeProjectionInput {
  nodes: VevaviNode[];
  sessionId?: string;
  /** What goes on at cards, by their ids. */
  work: Readonly<Record<string, CardWork>>;
  locale: AppLocale;
  view: Pick<
    VevaviViewState,
    | 'selectedNodeIds'
    | 'raisedNodeIds'
    | 'rubberBandActive'
    | 'groupDropPreview'
    | 'selectionHandleTargetId'
    | 'recentlyRestoredNodeId'
  >;
  onResize: CreativeNodeData['onResize'];
}

/** What became of each card the last time, and of what. */
export interface KnownProjections {
  input?: NodeProjectionInput;
  cards?: readonly KnownCard[];
}

interface KnownCard {
  id: string;
  node: VevaviNode;
  added: Partial<CreativeNodeData>;
  projected: ProjectedNode;
}

/**
 * The cards as the graph view gets them: groups first, so that their members lie above them. A card that looks as before
 * keeps its objects and is not drawn again.
 */
export function projectNodes(input: NodeProjectionInput, known: KnownProjections = {}): ProjectedNode[] {
  const scene: Scene = {
    ...input,
    ...groupIndex(input.nodes),
    selected: new Set(input.view.selectedNodeIds),
    raised: new Set(input.view.raisedNodeIds),
  };
  const isGroup = ({ kind }: VevaviNode) => kind === 'group';
  const ordered = [...scene.groups.values(), ...input.nodes.filter((node) => !isGroup(node))];
  const { cards: before = [], input: lastInput } = known;
  const findBefore = entryFinder(before);
  const haveOnlyNodesChanged = lastInput !== undefined && isSameRecord({ ...lastInput, nodes: input.nodes }, input);
  const cards = ordered.map((node, index): KnownCard => {
    const last = findBefore(node.id, index);
    // Other cards have a say in the looks of groups and their members only.
    if (haveOnlyNodesChanged && last?.node === node && !isGroup(node) && !node.groupId) return last;
    const added = addedData(node, scene);
    const hasSameData = last?.node.data === node.data && isSameRecord(last.added, added);
    const data = hasSameData ? last.projected.data : { ...node.data, ...added };
    const next = { ...placeOf(node, scene), data };
    const projected = last && isSameRecord(last.projected, next) ? last.projected : next;
    return { id: node.id, node, added, projected };
  });
  Object.assign(known, { input, cards });
  return cards.map(({ projected }) => projected);
}

/** What every card asks for, found once. */
interface Scene extends NodeProjectionInput, GroupIndex {
  selected: ReadonlySet<string>;
  raised: ReadonlySet<string>;
}

function placeOf(node: VevaviNode, { groups, selected, raised, view, locale }: Scene): Omit<ProjectedNode, 'data'> {
  const { id, kind, position, data } = node;
  const isSelected = selected.has(id);
  const group = node.groupId ? groups.get(node.groupId) : undefined;
  const isGroup = kind === 'group';
  const { x, y } = group?.position ?? { x: 0, y: 0 };
  const { groupDropPreview: drop, recentlyRestoredNodeId } = view;
  const t: Translate = (key, values) => translate(locale, key, values);
  const classes = [
    isGroup && 'vevavi-group-flow-node',
    isGroup && !data.collapsed && data.openLayer && 'is-over-cards',
    group && 'is-member',
    drop?.groupId === id && `is-group-drop-${drop.mode}`,
    drop?.nodeId === id && `is-group-${drop.mode}`,
    selected.size > 1 && isSelected && 'is-in-multi-selection',
    recentlyRestoredNodeId === id && 'is-recently-restored',
  ];
  return {
    id,
    type: 'creative',
    position: { x: position.x - x, y: position.y - y },
    parentId: group?.id,
    hidden: Boolean(group?.data.collapsed),
    // An open group is ground below all edges, unless it was opened over cards.
    zIndex: isGroup && !data.collapsed && !data.openLayer ? -1 : (raised.has(id) ? 1002 : 2) + layerOf(node),
    selected: isSelected,
    // A rubber band is for what lies on the ground of a group, until it goes round that as well.
    selectable: !(view.rubberBandActive && isGroup && !data.collapsed),
    className: classes.filter(Boolean).join(' '),
    ariaLabel: `${nodeListLabel(node, locale)}: ${nodeTitle(node, t)}`,
    domAttributes: withoutEnglishRole,
    ...(isGroup ? groupSize(node) : cardSize(node)),
  };
}

const layerOf = ({ data: { collapsed, openLayer, layer = 0 } }: VevaviNode) =>
  collapsed ? layer : (openLayer ?? layer);

/**
 * The size of a card; without one it is as large as its content. The keys stay, so that the view forgets an earlier
 * size.
 */
function cardSize({ kind, data }: VevaviNode): Pick<ProjectedNode, 'width' | 'height'> {
  const { width, height } = data;
  if (data.draft || !Number.isFinite(width) || !Number.isFinite(height)) return { width: undefined, height: undefined };
  return shapedVevaviNodeSize({ kind, data }, { width: width ?? 0, height: height ?? 0 }) ?? { width, height };
}

/** What the canvas adds to the stored data of a card. */
function addedData(node: VevaviNode, scene: Scene): Partial<CreativeNodeData> {
  const { id, kind } = node;
  const { view, selected } = scene;
  const common = {
    kind,
    geometrySessionId: scene.sessionId,
    work: scene.work[id],
    mergedSelection: selected.size > 1 && selected.has(id),
    onResize: scene.onResize,
  };
  if (kind !== 'group') return { ...common, multiSelectionDragTarget: view.selectionHandleTargetId === id };
  return {
    ...common,
    work: common.work ?? (node.data.collapsed ? workInGroup(id, scene) : undefined),
    groupReferenceNodeCount: scene.referenceCounts.get(id) ?? 0,
    groupPreviewNodes: node.data.collapsed ? scene.previews.get(id) : undefined,
    groupHeadRoom: headRoom((scene.tops.get(id) ?? Infinity) - node.position.y),
  };
}

/** A card that the user has put higher lies in the place of the name, and one that is lower never comes near it. */
const headRoom = (room: number) => Math.min(56, Math.max(42, room));

/** What goes on at the cards that a folded group hides: first what the user has to know. */
function workInGroup(groupId: string, { nodes, work }: Scene): CardWork | undefined {
  const going = new Set(nodes.map((node) => (node.groupId === groupId ? work[node.id] : undefined)));
  return (['waiting', 'running', 'offline', 'queued'] as const).find((state) => going.has(state));
}

/** Field by field; lists and points count as the same when their entries are. */
function isSameRecord(one: object, other: object): boolean {
  const keys = Object.keys(other);
  const field = (record: object, key: string) => (record as Record<string, unknown>)[key];
  return (
    keys.length === Object.keys(one).length && keys.every((key) => isEqualSlice(field(one, key), field(other, key)))
  );
}
