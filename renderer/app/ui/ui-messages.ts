/*
 * Words how long ago something was, Chinese first and English second, with {{count}} standing for
 * the number.
 */
import type { MessageFamily } from '../locale/message-family.js';

export const uiMessages = {
  'time.justNow': ['刚刚', 'just now'],
  'time.minutesAgoCompact': ['{{count}} 分钟前', '{{count}}m ago'],
  'time.hoursAgoCompact': ['{{count}} 小时前', '{{count}}h ago'],
  'time.minutesAgo': ['{{count}} 分钟前', '{{count}} min ago'],
  'time.hoursAgo': ['{{count}} 小时前', '{{count}} h ago'],
  'time.daysAgo': ['{{count}} 天前', '{{count}} d ago'],
} as const satisfies MessageFamily;
