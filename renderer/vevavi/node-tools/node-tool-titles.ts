import type { MessageKey } from '../../app/locale/message-catalog.js';
import type { NodeTool } from '../context/node-bar-inputs.js';

/** What a card is called until it has its picture. */
export const nodeToolTitles: Readonly<Record<NodeTool, MessageKey>> = {
  resize: 'imageTools.tab.resize',
  crop: 'imageTools.tab.crop',
  split: 'imageTools.tab.split',
  upscale: 'vevavi.nodeTools.upscale',
  orient: 'imageTools.tab.orient',
  'remove-background': 'vevavi.nodeTools.removeBackground',
  'expand-image': 'vevavi.nodeTools.expandImage',
};
