/*
 * Holds the labels of the cover's comparison slider as pairs, Chinese first and English second.
 */
import type { MessageFamily } from '../../app/locale/message-family.js';

export const skillCoverMessages = {
  'skillCover.original': ['原图', 'Original'],
  'skillCover.result': ['结果图', 'Result'],
  'skillCover.comparePosition': ['原图与 Cover 对比位置', 'Where original and cover meet'],
} as const satisfies MessageFamily;
