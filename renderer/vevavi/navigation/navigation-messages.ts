/*
 * Holds the wording for finding one's way on the canvas: the view controls, the card list with its
 * search, the map, the choice of a card type, the trash, and undoing or redoing up to a step. Each
 * key has a pair, Chinese first and English second.
 */
import type { MessageFamily } from '../../app/locale/message-family.js';

/**
 * `{{title}}` and `{{directory}}` are filled by the caller and stand in both wordings of their
 * pair. Several texts serve as names of buttons, by which the navigation tests find them: "Open
 * the card list" changed here would break those presses.
 */
export const navigationMessages = {
  'vevaviView.controls': ['画布视图控制', 'Canvas view controls'],
  'vevaviView.openNavigator': ['打开节点列表', 'Open the card list'],
  'vevaviView.closeNavigator': ['关闭节点列表', 'Close the card list'],
  'vevaviView.navigator': ['节点列表', 'Card list'],
  'vevaviView.zoomOut': ['缩小画布', 'Zoom out'],
  'vevaviView.zoomIn': ['放大画布', 'Zoom in'],
  'vevaviView.fitView': ['全局查看画布', 'Show the whole canvas'],
  'vevaviView.fitViewShort': ['全局查看', 'Whole canvas'],
  'vevaviView.openMinimap': ['打开画布地图', 'Open the canvas map'],
  'vevaviView.closeMinimap': ['关闭画布地图', 'Close the canvas map'],
  'vevaviView.minimap': ['画布地图', 'Canvas map'],

  'navigator.searchPlaceholder': ['搜索节点名称或类型', 'Search by card name or type'],
  'navigator.searchLabel': ['搜索画布节点', 'Search the canvas cards'],
  'navigator.searchResults': ['搜索结果', 'Search results'],
  'navigator.vevaviOrder': ['按画布顺序', 'In canvas order'],
  'navigator.nodes': ['画布节点', 'Canvas cards'],
  'navigator.focusNode': ['定位到节点：{{title}}', 'Go to the card: {{title}}'],
  'navigator.noMatch': ['没有匹配的节点', 'No matching card'],
  'navigator.empty': ['画布暂无节点', 'No card on this canvas yet'],
  'navigator.folderHint': [
    '放进“{{directory}}”的文件会出现在这里。',
    'Files that you put into “{{directory}}” appear here.',
  ],

  'minimap.overview': ['画布空间总览', 'The canvas at a glance'],

  'nodeType.label': ['选择节点类型', 'Choose a card type'],
  'nodeType.createFromNode': ['引用该节点创建', 'Create from this card'],
  'nodeType.createFromNodes': ['引用这些节点创建', 'Create from these cards'],

  'trash.label': ['画布回收站', 'Vevavi trash'],
  'trash.restoreNode': ['恢复节点：{{title}}', 'Restore the card: {{title}}'],
  'trash.empty': ['回收站为空。', 'The trash is empty.'],
  'vevavi.undoUpTo': ['一直撤销到', 'Undo everything up to'],
  'vevavi.redoUpTo': ['一直重做到', 'Redo everything up to'],
} as const satisfies MessageFamily;
