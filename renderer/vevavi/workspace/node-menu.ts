/*
 * Works out what a context menu on the canvas is about and which entries it offers. A request and
 * the current cards are first resolved to a target; from it one of three lists is chosen, for
 * several cards, for one card or for the free canvas. Entries that do not apply are dropped, the
 * rest are wrapped so that they close the menu, and the result is handed on with a title and a
 * position. Nothing is stored here: the target and the entries are derived again from the cards at
 * each call, so an open menu follows changes on the canvas. The entries act through the view
 * state, the agent or the edits of the workspace.
 */
import type { ArtifactItem } from '../../../shared/contracts/assets.js';
import type { ActiveVevavi, VevaviNode } from '../../../shared/contracts/vevavi.js';
import { withoutFileEnding } from '../../../shared/files/without-file-ending.js';
import { askHost } from '../../app/errors/ask-host.js';
import type { MessageKey } from '../../app/locale/message-catalog.js';
import type { Translate } from '../../app/locale/translate.js';
import { type ContextMenuProps, contextMenuPosition, type MenuAction } from '../../app/ui/vevavi-node-context-menu.js';
import { openNode } from '../artifact/artifact-actions.js';
import { type SavedItem, type SavedText, saveItems } from '../artifact/item-files.js';
import type { VevaviContext } from '../context/vevavi-context.js';
import type { NodeMenuRequest } from '../context/vevavi-view.js';
import { isTooLargeForService } from '../rules/longest-service-side.js';
import { nodeOpenMode, pickArtifactItem, transformableImageItem } from '../rules/node-content.js';
import { nodeTitle } from '../rules/node-title.js';
import { canStep } from './can-step.js';
import { canBeGrouped, groupCards } from './group-cards.js';
import {
  copyNodes,
  createGroup,
  exportVevavi,
  importNodes,
  importVevavi,
  pasteNodes,
  redo,
  removeNodes,
  undo,
} from './vevavi-edits.js';

/** What an open menu is about. */
export interface NodeMenuTarget {
  /**
   * The card on which the menu was opened. It is undefined on the free canvas, and also when the
   * requested card is no longer among the nodes; contextMenuActions tells the two apart by looking
   * at the request again.
   */
  node?: VevaviNode;
  /**
   * The ids as requested, so they may still name cards that have gone. The entries for several
   * cards take their ids from selectedNodes instead.
   */
  nodeIds: string[];
  selectedNodes: VevaviNode[];
  /**
   * Counts the cards that are still there, not the requested ids: of three requested cards with
   * two removed, one is left and this is false.
   */
  batch: boolean;
  /**
   * At most one item for each card, the one that pickArtifactItem chooses, and only if it has an
   * export token.
   */
  downloadableItems: SavedItem[];
  /**
   * Cards with a file but without items. A card with items is left out here, so no card is in both
   * this list and downloadableItems.
   */
  texts: SavedText[];
  /** The selected cards with a file of their own in the project folder. */
  fileNodes: VevaviNode[];
  transformImage?: ArtifactItem;
}

/**
 * Without a request the target is empty: no node, no ids, and batch is false.
 */
export function nodeMenuTarget(nodes: VevaviNode[], menu?: NodeMenuRequest): NodeMenuTarget {
  const node = menu?.nodeId === undefined ? undefined : nodes.find(({ id }) => id === menu.nodeId);
  // An explicit list wins over the single card, so a menu opened on one card of a selection can be
  // about the whole selection.
  const nodeIds = menu?.nodeIds ?? (node ? [node.id] : []);
  const wanted = new Set(nodeIds);
  // Filtering the canvas's own list gives the cards in its order, each once, whatever order or
  // repetition the requested ids have.
  const selectedNodes = nodes.filter(({ id }) => wanted.has(id));
  return {
    node,
    nodeIds,
    selectedNodes,
    batch: selectedNodes.length > 1,
    downloadableItems: selectedNodes.flatMap(({ data }) => {
      // An empty array makes flatMap leave the card out, so the list can be shorter than
      // selectedNodes.
      const item = pickArtifactItem(data.items);
      return item?.exportToken ? { item, title: data.title } : [];
    }),
    texts: selectedNodes.flatMap(({ id, data, file }) =>
      file?.vevaviRelativePath && !data.items?.length ? { nodeId: id, title: data.title } : [],
    ),
    fileNodes: selectedNodes.filter(({ file }) => file?.vevaviRelativePath),
    transformImage: node && transformableImageItem(node),
  };
}

/** How much wider `.vevavi-selection-menu` is than other menus. */
const selectionMenuSurplus = 60;

/** What a menu shows, as it is when it is drawn. */
export interface ShownMenu extends Pick<ActiveVevavi, 'nodes' | 'vevaviHistory'> {
  request: NodeMenuRequest;
  t: Translate;
}

/** The open menu; none when there is nothing to offer. */
export function vevaviContextMenu(context: VevaviContext, shown: ShownMenu): ContextMenuProps | undefined {
  const { request, nodes, t } = shown;
  // Asked first, because an empty list means that no menu is drawn, for example once its card has
  // been removed.
  const actions = contextMenuActions(context, shown);
  if (!actions.length) return undefined;
  const { node, batch } = nodeMenuTarget(nodes, request);
  // With several cards a window 1,200 wide is handed over as 1,140, which keeps room for the wider
  // menu. Twelve entries of which one has a note are counted as 13.
  return {
    title: node ? nodeTitle(node, t) : t('vevavi.default'),
    ...(!node && { label: t('vevavi.menuLabel') }),
    ...contextMenuPosition({
      ...request.clientPoint,
      // The entries for several cards are longer than the others.
      windowWidth: window.innerWidth - (batch ? selectionMenuSurplus : 0),
      // One with a note is as high as two.
      itemCount: actions.length + actions.filter(({ note }) => note).length,
    }),
    actions,
    className: batch ? 'vevavi-selection-menu' : undefined,
    autoFocus: true,
    onDismiss: () => context.view.update({ contextMenu: undefined }),
  };
}

/** The entries of the open menu: of one card, of several, or of the empty canvas. Each closes it before it acts. */
export function contextMenuActions(context: VevaviContext, shown: ShownMenu): MenuAction[] {
  const { view } = context;
  const target = nodeMenuTarget(shown.nodes, shown.request);
  // The agent has taken the card away: the hand that was going to press an entry must not find another one there.
  const isGone = shown.request.nodeId !== undefined && !target.node;
  // The empty list makes vevaviContextMenu return undefined, so the whole menu disappears instead
  // of turning into the one for the free canvas. This holds even if other cards of the selection
  // are still there.
  if (isGone) return [];
  // Several cards come before the single one: a request can have both a node and a longer list,
  // and then the entries must be about the list.
  const offers = target.batch
    ? selectionActions(context, shown, target)
    : target.node
      ? nodeActions(context, shown, target, target.node)
      : vevaviActions(context, shown);
  const actions = offers.filter((offer) => offer !== false);
  // The index counts after the filter, so whichever entry ends up first loses its divider. In the
  // menu of a collapsed group without older versions that is "rename", which asks for one.
  return actions.map((action, index) => ({
    ...action,
    dividerBefore: index > 0 && action.dividerBefore,
    // This stands after the spread so that it replaces the entry's own handler, which is still
    // called through `action`. Closing first also means that an entry which opens something else
    // does so with the menu already gone.
    onSelect() {
      view.update({ contextMenu: undefined });
      action.onSelect();
    },
  }));
}

/**
 * The label is a message key here and becomes text only in entriesIn, so the table itself does not
 * depend on the language.
 */
type Looks = Omit<MenuAction, 'id' | 'label' | 'onSelect'> & { label: MessageKey };

/** What each entry says, and how it looks. */
const looks = {
  'group-many': { label: 'vevavi.createGroup', icon: 'collection' },
  'copy-many': { label: 'vevavi.menu.copyMany', icon: 'copy' },
  'save-many': { label: 'vevavi.menu.saveMany', icon: 'download' },
  'reveal-many': { label: 'vevavi.menu.revealMany', icon: 'library' },
  'delete-many': { label: 'vevavi.menu.moveManyToTrash', icon: 'close', intent: 'danger', dividerBefore: true },

  'version-history': { label: 'artifact.versionHistory', icon: 'history' },
  rename: { label: 'common.rename', icon: 'edit' },
  inspect: { label: 'vevavi.menu.viewEdit', icon: 'file' },
  'reverse-prompt': { label: 'vevavi.menu.reversePrompt', icon: 'file' },
  'camera-angle': { label: 'cameraAngle.label', icon: 'sparkle' },
  mask: { label: 'vevavi.menu.maskEdit', icon: 'image' },
  collect: { label: 'vevavi.menu.collect', icon: 'library', dividerBefore: true },
  copy: { label: 'vevavi.menu.copy', icon: 'copy', shortcut: '⌘ / Ctrl + C' },
  'save-as': { label: 'vevavi.menu.saveAs', icon: 'download' },
  'reveal-file': { label: 'vevavi.menu.revealInFolder', icon: 'library' },
  ungroup: { label: 'vevavi.menu.ungroup', icon: 'collection', dividerBefore: true },
  split: { label: 'imageTools.tab.split', icon: 'collection' },
  delete: { label: 'node.info.moveToTrash', icon: 'close', intent: 'danger', dividerBefore: true },

  upload: { label: 'vevavi.menu.uploadAssets', icon: 'import' },
  'add-node': { label: 'vevavi.newNode', icon: 'plus' },
  'add-group': { label: 'vevavi.menu.createEmptyGroup', icon: 'collection' },
  undo: { label: 'common.undo', icon: 'history', shortcut: '⌘ / Ctrl + Z', dividerBefore: true },
  redo: { label: 'vevavi.menu.redo', icon: 'history', shortcut: '⌘ / Ctrl + Y' },
  paste: { label: 'vevavi.menu.paste', icon: 'file', shortcut: '⌘ / Ctrl + V', dividerBefore: true },
  'export-vevavi': { label: 'vevavi.menu.export', icon: 'download', dividerBefore: true },
  'import-vevavi': { label: 'vevavi.menu.import', icon: 'import' },
} satisfies Record<string, Looks>;

/**
 * Binds the translation once and then builds entries by id. The state is spread last and therefore
 * overrides the table: "copy" gains a divider that way, and "paste" loses its own in a group.
 */
const entriesIn =
  (t: Translate) =>
  (id: keyof typeof looks, onSelect: () => void, state: Partial<MenuAction> = {}): MenuAction => ({
    ...looks[id],
    id,
    label: t(looks[id].label),
    onSelect,
    ...state,
  });

/** Entries that make no sense there are `false`. */
type Offers = (MenuAction | false)[];

/**
 * Saving and revealing stay visible but disabled when there is nothing for them, whereas grouping
 * is left out if canBeGrouped refuses. Two cards with exportable items and one text give three
 * things to save.
 */
function selectionActions(context: VevaviContext, { t, nodes }: ShownMenu, target: NodeMenuTarget): Offers {
  const { downloadableItems: items, texts, fileNodes, selectedNodes } = target;
  const ids = selectedNodes.map(({ id }) => id);
  const entry = entriesIn(t);
  return [
    canBeGrouped(ids, nodes) && entry('group-many', () => void groupCards(context, ids)),
    entry('copy-many', () => void copyNodes(context, ids)),
    entry('save-many', () => void saveItems(context, items, texts), { disabled: items.length + texts.length === 0 }),
    entry('reveal-many', () => void revealFiles(context, fileNodes), { disabled: fileNodes.length === 0 }),
    entry('delete-many', () => void removeNodes(context, ids)),
  ];
}

function nodeActions(context: VevaviContext, shown: ShownMenu, target: NodeMenuTarget, node: VevaviNode): Offers {
  const { t } = shown;
  const { view, agent } = context;
  const { transformImage: image, downloadableItems } = target;
  const isGroup = node.kind === 'group';
  const previewUrl = image?.previewUrl;
  const title = image?.name ?? '';
  const source = { sourceNodeId: node.id, title, previewUrl: previewUrl ?? '' };
  // A picture of unknown size gets 0 here, and the entry for the mask is left out unless both
  // sides are above 0.
  const { width = 0, height = 0 } = image ?? {};
  const mask = { ...source, versionId: image?.assetRef?.versionId ?? '', width, height };
  // Where it is missing, nobody finds out why.
  const barred = isTooLargeForService(image) ? { disabled: true, note: t('vevavi.pictureTooLarge') } : {};
  // Returns the handler rather than running it, so nothing is sent to the agent while the menu is
  // being drawn.
  const ask = (prompt: string) => () => void agent.sendPrompt({ prompt, selectedNodeIds: [node.id] });
  // A single revision is the present state itself, so the history is offered from the second one
  // on.
  const hasVersions = (node.file?.revisions.length ?? 0) > 1;
  const isPreviewed = !isGroup && nodeOpenMode(node) === 'preview';
  const entry = entriesIn(t);
  // An open group has ground of its own, on which cards can be made and pasted at the point of the
  // click. A collapsed group offers neither.
  const ground = isGroup && !node.data.collapsed ? actionsAtPoint(context, shown) : undefined;
  // The order here is the order in the menu. "copy" asks for a divider only without an image,
  // because with one "collect" right above it already begins that section.
  return [
    ground?.addNode ?? false,
    ground ? { ...ground.paste, dividerBefore: false } : false,
    hasVersions && entry('version-history', () => openNode(context, node, { historyOnly: true })),
    isGroup && entry('rename', () => view.update({ renamingGroupId: node.id }), { dividerBefore: true }),
    isPreviewed && entry('inspect', () => openNode(context, node)),
    image !== undefined && entry('reverse-prompt', ask(t('vevavi.ask.reversePrompt'))),
    previewUrl !== undefined && entry('camera-angle', () => view.update({ cameraAngle: source })),
    Boolean(previewUrl && width && height) && entry('mask', () => view.update({ vevaviMask: mask }), barred),
    image !== undefined && entry('collect', ask(t('vevavi.ask.collect', { name: withoutFileEnding(title) }))),
    entry('copy', () => void copyNodes(context, [node.id]), { dividerBefore: image === undefined }),
    downloadableItems.length > 0 && entry('save-as', () => void saveItems(context, downloadableItems)),
    target.fileNodes.length > 0 && entry('reveal-file', () => void revealFiles(context, [node])),
    isGroup && entry('ungroup', () => void ungroup(context, node.id)),
    (node.data.items?.length ?? 0) > 1 && entry('split', () => void splitItems(context, node.id)),
    entry('delete', () => void removeNodes(context, [node.id])),
  ];
}

/** What the free canvas and the ground of a group offer for the place at which the user points. */
function actionsAtPoint(context: VevaviContext, { request: { clientPoint, position }, t }: ShownMenu) {
  const entry = entriesIn(t);
  return {
    addNode: entry('add-node', () => context.view.update({ createNodeRequest: { clientPoint, position } })),
    paste: entry('paste', () => void pasteNodes(context, position)),
  };
}

/**
 * Undo and redo are disabled rather than left out, so the entries keep their places. A new group
 * starts without cards at the requested position, while the import of files is given no position.
 */
function vevaviActions(context: VevaviContext, shown: ShownMenu): Offers {
  const { request, t } = shown;
  const { addNode, paste } = actionsAtPoint(context, shown);
  const entry = entriesIn(t);
  return [
    entry('upload', () => void importNodes(context)),
    addNode,
    entry('add-group', () => void createGroup(context, [], request.position)),
    entry('undo', () => void undo(context), { disabled: !canStep(context.snapshot, 'undo') }),
    entry('redo', () => void redo(context), { disabled: !canStep(context.snapshot, 'redo') }),
    paste,
    entry('export-vevavi', () => void exportVevavi(context)),
    entry('import-vevavi', () => void importVevavi(context)),
  ];
}

/**
 * The selection is emptied only after the command has been awaited, so that it does not go on
 * naming the group that was removed.
 */
async function ungroup({ conversation, view, invoke }: VevaviContext, groupId: string): Promise<void> {
  if (!conversation) return;
  await invoke({ type: 'vevavi.group.remove', sessionId: conversation.id, groupIds: [groupId] });
  view.selectNodes([]);
}

async function splitItems({ conversation, view, invoke }: VevaviContext, nodeId: string): Promise<void> {
  if (!conversation) return;
  const split = await invoke({ type: 'vevavi.node.splitItems', sessionId: conversation.id, nodeId });
  // Without a result the selection stays as it was. A result without ids empties it.
  if (split) view.selectNodes(split.nodeIds ?? []);
}

/**
 * Asks for the files of the given cards all at once, one call for each. A single failure rejects
 * the combined promise, although the other calls have already been started.
 */
async function revealFiles(context: VevaviContext, nodes: VevaviNode[]): Promise<void> {
  const { conversation } = context;
  if (!conversation) return;
  await askHost(context, 'app.error.revealNodeFile', (desktop) =>
    Promise.all(nodes.map(({ id }) => desktop.revealVevaviNodeFile(conversation.id, id))),
  );
}
