import type { ArtifactItem } from '../../../shared/contracts/assets.js';
import type { ActiveVevavi, VevaviNode } from '../../../shared/contracts/vevavi.js';
import { withoutFileEnding } from '../../../shared/files/without-file-ending.js';
import { askHost } from '../../app/errors/ask-host.js';
import type { Translate } from '../../app/locale/translate.js';
import { type ContextMenuProps, contextMenuPosition, type MenuAction } from '../../app/ui/vevavi-node-context-menu.js';
import { openNode } from '../artifact/artifact-actions.js';
import { type SavedItem, type SavedText, saveItems } from '../artifact/item-files.js';
import type { VevaviContext } from '../context/vevavi-context.js';
import type { NodeMenuRequest } from '../context/vevavi-view.js';
import { isTooLargeForService } from '../rules/longest-service-side.js';
import { nodeOpenMode, pickArtifactItem, transformableImageItem } from '../rules/node-content.js';
import { nodeTitle } from '../rules/node-title.js';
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
  node?: VevaviNode;
  nodeIds: string[];
  selectedNodes: VevaviNode[];
  batch: boolean;
  downloadableItems: SavedItem[];
  texts: SavedText[];
  /** The selected cards with a file of their own in the project folder. */
  fileNodes: VevaviNode[];
  transformImage?: ArtifactItem;
}

export function nodeMenuTarget(nodes: VevaviNode[], menu?: NodeMenuRequest): NodeMenuTarget {
  const node = menu?.nodeId === undefined ? undefined : nodes.find(({ id }) => id === menu.nodeId);
  const nodeIds = menu?.nodeIds ?? (node ? [node.id] : []);
  const wanted = new Set(nodeIds);
  const selectedNodes = nodes.filter(({ id }) => wanted.has(id));
  return {
    node,
    nodeIds,
    selectedNodes,
    batch: selectedNodes.length > 1,
    downloadableItems: selectedNodes.flatMap(({ data }) => {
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
  const actions = contextMenuActions(context, shown);
  if (!actions.length) return undefined;
  const { node, batch } = nodeMenuTarget(nodes, request);
  return {
    title: node ? nodeTitle(node, t) : t('vevavi.default'),
    ...(!node && { label: t('vevavi.menuLabel') }),
    ...contextMenuPosition({
      ...request.clientPoint,
      // The entries for several cards are longer than the others.
      windowWidth: window.innerWidth - (batch ? selectionMenuSurplus : 0),
      windowHeight: window.innerHeight,
      itemCount: actions.length,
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
  if (isGone) return [];
  const actions = target.batch
    ? selectionActions(context, shown, target)
    : target.node
      ? nodeActions(context, shown, target, target.node)
      : vevaviActions(context, shown);
  return actions.map((action, index) => ({
    ...action,
    dividerBefore: index > 0 && action.dividerBefore,
    onSelect() {
      view.update({ contextMenu: undefined });
      action.onSelect();
    },
  }));
}

function selectionActions(context: VevaviContext, { t, nodes }: ShownMenu, target: NodeMenuTarget): MenuAction[] {
  const { downloadableItems, texts, fileNodes, selectedNodes } = target;
  const selectedIds = selectedNodes.map(({ id }) => id);
  const group: MenuAction = {
    id: 'group-many',
    label: t('vevavi.createGroup'),
    icon: 'collection',
    onSelect: () => void groupCards(context, selectedIds),
  };
  return [
    ...(canBeGrouped(selectedIds, nodes) ? [group] : []),
    {
      id: 'copy-many',
      label: t('vevavi.menu.copyMany'),
      icon: 'copy',
      onSelect: () => void copyNodes(context, selectedIds),
    },
    {
      id: 'save-many',
      label: t('vevavi.menu.saveMany'),
      icon: 'download',
      disabled: downloadableItems.length + texts.length === 0,
      onSelect: () => void saveItems(context, downloadableItems, texts),
    },
    {
      id: 'reveal-many',
      label: t('vevavi.menu.revealMany'),
      icon: 'library',
      disabled: fileNodes.length === 0,
      onSelect: () => void revealFiles(context, fileNodes),
    },
    {
      id: 'delete-many',
      label: t('vevavi.menu.moveManyToTrash'),
      icon: 'close',
      intent: 'danger',
      dividerBefore: true,
      onSelect: () => void removeNodes(context, selectedIds),
    },
  ];
}

function nodeActions(context: VevaviContext, { t }: ShownMenu, target: NodeMenuTarget, node: VevaviNode): MenuAction[] {
  const { view, agent } = context;
  const { transformImage: image, downloadableItems } = target;
  const isGroup = node.kind === 'group';
  const previewUrl = image?.previewUrl;
  const title = image?.name ?? '';
  const source = { sourceNodeId: node.id, title, previewUrl: previewUrl ?? '' };
  const { width = 0, height = 0 } = image ?? {};
  const versionId = image?.assetRef?.versionId ?? '';
  const isTooLarge = isTooLargeForService(image);
  const ask = (prompt: string) => () => void agent.sendPrompt({ prompt, selectedNodeIds: [node.id] });
  const entries: (MenuAction & { when: boolean })[] = [
    {
      id: 'version-history',
      label: t('artifact.versionHistory'),
      icon: 'history',
      when: (node.file?.revisions.length ?? 0) > 1,
      onSelect: () => openNode(context, node, { historyOnly: true }),
    },
    {
      id: 'rename',
      label: t('common.rename'),
      icon: 'edit',
      when: isGroup,
      onSelect: () => view.update({ renamingGroupId: node.id }),
    },
    {
      id: 'inspect',
      label: t('vevavi.menu.viewEdit'),
      icon: 'file',
      when: !isGroup && nodeOpenMode(node) === 'preview',
      onSelect: () => openNode(context, node),
    },
    {
      id: 'reverse-prompt',
      label: t('vevavi.menu.reversePrompt'),
      icon: 'file',
      when: image !== undefined,
      onSelect: ask(t('vevavi.ask.reversePrompt')),
    },
    {
      id: 'camera-angle',
      label: t('cameraAngle.label'),
      icon: 'sparkle',
      when: previewUrl !== undefined,
      onSelect: () => view.update({ cameraAngle: source }),
    },
    {
      id: 'mask',
      label: t('vevavi.menu.maskEdit'),
      icon: 'image',
      // Where it is missing, nobody finds out why.
      disabled: isTooLarge,
      ...(isTooLarge && { note: t('vevavi.pictureTooLarge') }),
      when: Boolean(previewUrl) && width > 0 && height > 0,
      onSelect: () => view.update({ vevaviMask: { ...source, versionId, width, height } }),
    },
    {
      id: 'collect',
      label: t('vevavi.menu.collect'),
      icon: 'library',
      dividerBefore: true,
      when: image !== undefined,
      onSelect: ask(t('vevavi.ask.collect', { name: withoutFileEnding(title) })),
    },
    {
      id: 'copy',
      label: t('vevavi.menu.copy'),
      icon: 'copy',
      shortcut: '⌘ / Ctrl + C',
      dividerBefore: image === undefined,
      when: true,
      onSelect: () => void copyNodes(context, [node.id]),
    },
    {
      id: 'save-as',
      label: t('vevavi.menu.saveAs'),
      icon: 'download',
      when: downloadableItems.length > 0,
      onSelect: () => void saveItems(context, downloadableItems),
    },
    {
      id: 'reveal-file',
      label: t('vevavi.menu.revealInFolder'),
      icon: 'library',
      when: target.fileNodes.length > 0,
      onSelect: () => void revealFiles(context, [node]),
    },
    {
      id: 'ungroup',
      label: t('vevavi.menu.ungroup'),
      icon: 'collection',
      dividerBefore: true,
      when: isGroup,
      onSelect: () => void ungroup(context, node.id),
    },
    {
      id: 'split',
      label: t('imageTools.tab.split'),
      icon: 'collection',
      when: (node.data.items?.length ?? 0) > 1,
      onSelect: () => void splitItems(context, node.id),
    },
    {
      id: 'delete',
      label: t('node.info.moveToTrash'),
      icon: 'close',
      intent: 'danger',
      dividerBefore: true,
      when: true,
      onSelect: () => void removeNodes(context, [node.id]),
    },
  ];
  return entries.flatMap(({ when, ...action }) => (when ? action : []));
}

function vevaviActions(context: VevaviContext, { request, vevaviHistory, t }: ShownMenu): MenuAction[] {
  const { view } = context;
  const { clientPoint, position } = request;
  const { undoAvailable, redoAvailable } = vevaviHistory;
  return [
    {
      id: 'upload',
      label: t('vevavi.menu.uploadAssets'),
      icon: 'import',
      onSelect: () => void importNodes(context),
    },
    {
      id: 'add-node',
      label: t('vevavi.newNode'),
      icon: 'plus',
      onSelect: () => view.update({ createNodeRequest: { clientPoint, position } }),
    },
    {
      id: 'add-group',
      label: t('vevavi.menu.createEmptyGroup'),
      icon: 'collection',
      onSelect: () => void createGroup(context, [], position),
    },
    {
      id: 'undo',
      label: t('common.undo'),
      icon: 'history',
      shortcut: '⌘ / Ctrl + Z',
      dividerBefore: true,
      disabled: !undoAvailable,
      onSelect: () => void undo(context),
    },
    {
      id: 'redo',
      label: t('vevavi.menu.redo'),
      icon: 'history',
      shortcut: '⌘ / Ctrl + Y',
      disabled: !redoAvailable,
      onSelect: () => void redo(context),
    },
    {
      id: 'paste',
      label: t('vevavi.menu.paste'),
      icon: 'file',
      shortcut: '⌘ / Ctrl + V',
      dividerBefore: true,
      onSelect: () => void pasteNodes(context, position),
    },
    {
      id: 'export-vevavi',
      label: t('vevavi.menu.export'),
      icon: 'download',
      dividerBefore: true,
      onSelect: () => void exportVevavi(context),
    },
    {
      id: 'import-vevavi',
      label: t('vevavi.menu.import'),
      icon: 'import',
      onSelect: () => void importVevavi(context),
    },
  ];
}

async function ungroup({ conversation, view, invoke }: VevaviContext, groupId: string): Promise<void> {
  if (!conversation) return;
  await invoke({ type: 'vevavi.group.remove', sessionId: conversation.id, groupIds: [groupId] });
  view.selectNodes([]);
}

async function splitItems({ conversation, view, invoke }: VevaviContext, nodeId: string): Promise<void> {
  if (!conversation) return;
  const split = await invoke({ type: 'vevavi.node.splitItems', sessionId: conversation.id, nodeId });
  if (split) view.selectNodes(split.nodeIds ?? [], 'application');
}

async function revealFiles(context: VevaviContext, nodes: VevaviNode[]): Promise<void> {
  const { conversation } = context;
  if (!conversation) return;
  await askHost(context, 'app.error.revealNodeFile', (desktop) =>
    Promise.all(nodes.map(({ id }) => desktop.revealVevaviNodeFile(conversation.id, id))),
  );
}
