// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import { formatByteSize } from './format-byte-size.js';
import { formatCompactRelativeTime, formatRelativeTime } from './format-relative-time.js';
import { isPreviewCloseKey } from './use-outside-dismiss.js';

// 1023 and 1024 lie on either side of the first change of unit; the last row shows that nothing
// larger than MB is used.
test.each([
  [undefined, undefined],
  [0, '0 B'],
  [1023, '1023 B'],
  [1024, '1.0 KB'],
  [1_048_576, '1.0 MB'],
  [5_000_000_000, '4768.4 MB'],
])('%s bytes are %s', (bytes, text) => {
  expect(formatByteSize(bytes)).toBe(text);
});

const minute = 60_000;
const day = 24 * 60 * minute;
// The negative age lies in the future. Those with `- 1` are the last millisecond before the next
// unit begins.
test.each([
  [-minute, 'just now', '刚刚'],
  [minute - 1, 'just now', '刚刚'],
  [60 * minute - 1, '59 min ago', '59 分钟前'],
  [day - 1, '23 h ago', '23 小时前'],
  [day, '1 d ago', '1 天前'],
  [30 * day, 'Jan 30', '1月30日'],
])('%s ms ago is “%s”', (age, english, chinese) => {
  // Months count from 0, so this is noon UTC on 1 March, and 30 days earlier is 30 January.
  const now = Date.UTC(2030, 2, 1, 12);
  const time = new Date(now - age).toISOString();
  expect(formatRelativeTime(time, 'en-US', now)).toBe(english);
  expect(formatRelativeTime(time, 'zh-CN', now)).toBe(chinese);
  expect(formatRelativeTime('yesterday', 'en-US', now)).toBe('');
});

// The second time is 30 seconds after `now`. The last is nine days old and already shows its date,
// where the long form would still count days.
test.each([
  ['nonsense', ''],
  ['2030-03-01T12:00:30Z', 'just now'],
  ['2030-03-01T11:01:00Z', '59m ago'],
  ['2030-02-28T12:01:00Z', '23h ago'],
  ['2030-02-20T12:00:00Z', 'Feb 20'],
])('%s was %s in few letters', (time, text) => {
  expect(formatCompactRelativeTime(time, Date.parse('2030-03-01T12:00:00Z'), 'en-US')).toBe(text);
});

// Space counts only as a single press without Shift, and Escape not while text is being composed.
test.each([
  [{ key: 'Escape' }, true],
  [{ key: 'Escape', isComposing: true }, false],
  [{ key: ' ' }, true],
  [{ key: ' ', repeat: true }, false],
  [{ key: ' ', shiftKey: true }, false],
  [{ key: 'Enter' }, false],
])('%o closes a preview: %s', (key, closes) => {
  expect(isPreviewCloseKey(new KeyboardEvent('keydown', key))).toBe(closes);
});
