/*
 * Holds the texts for the labels of the graph view, each as a pair with the Chinese wording first
 * and the English one second.
 */
import type { MessageFamily } from '../../app/locale/message-family.js';

/**
 * The place of a text in its pair decides its language, so the two must not be swapped. Names in
 * double braces are filled in by flowAriaLabels and have to be the same in both languages. Tests
 * find buttons by the English wording, such as "Show the whole canvas" and "Zoom in".
 */
export const flowMessages = {
  'vevaviFlow.nodeDescription': [
    '按 Enter 或空格键选择节点。按 Delete 删除，按 Escape 取消。',
    'Press Enter or Space to select a node. Press Delete to remove it and Escape to cancel.',
  ],
  'vevaviFlow.nodeDescriptionKeyboard': [
    '按 Enter 或空格键选择节点，再用方向键移动。按 Delete 删除，按 Escape 取消。',
    'Press Enter or Space to select a node, then move it with the arrow keys. Press Delete to remove it and Escape to cancel.',
  ],
  'vevaviFlow.edgeDescription': [
    '按 Enter 或空格键选择连线。按 Delete 断开，按 Escape 取消。',
    'Press Enter or Space to select a connection. Press Delete to cut it and Escape to cancel.',
  ],
  'vevaviFlow.controls': ['画布控制', 'Canvas controls'],
  'vevaviFlow.zoomIn': ['放大', 'Zoom in'],
  'vevaviFlow.zoomOut': ['缩小', 'Zoom out'],
  'vevaviFlow.fitView': ['全局查看', 'Show the whole canvas'],
  'vevaviFlow.toggleInteractivity': ['锁定或解锁画布', 'Lock or unlock the canvas'],
  'vevaviFlow.minimap': ['画布地图', 'Canvas map'],
  'vevaviFlow.handle': ['连接点', 'Connection handle'],
  'vevaviFlow.moved': [
    '已将所选节点{{direction}}移动。新位置：x {{x}}，y {{y}}。',
    'Moved the selected node {{direction}}. New position: x {{x}}, y {{y}}.',
  ],
  'vevaviFlow.direction.left': ['向左', 'left'],
  'vevaviFlow.direction.right': ['向右', 'right'],
  'vevaviFlow.direction.up': ['向上', 'up'],
  'vevaviFlow.direction.down': ['向下', 'down'],
} as const satisfies MessageFamily;
