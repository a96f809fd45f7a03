/*
 * Checks estimated text widths, in pixels, and the line counts that follow from them.
 */
import { describe, expect, it } from 'vitest';
import { textLines, textWidth } from './text-lines.js';

const written = { fontSize: 13 };

describe('the width of a text', () => {
  it.each([
    ['图说:雨夜提灯的巡河人。', 149.9],
    ['地址:滨江路18号B座302室', 165.2],
    ['价格:128元/份;会员:98元/份。', 183.9],
    ['他说:"明天见!"然后走了。', 153.4],
    ['运行用户授权的项目 Shell 命令', 179.1],
    ['•第一项 •第二项 →第三项', 165.1],
  ])('is what pages draw: %s', (text, drawn) => {
    // With 0 digits, less than half a pixel may differ: the first text has 11 full-width
    // characters, a colon of 278 and two gaps of 125, so 11.528 × 13 ≈ 149.9.
    expect(textWidth(text, written)).toBeCloseTo(drawn, 0);
    expect(textLines(text, Math.floor(drawn), written)).toBe(2);
    expect(textLines(text, Math.ceil(drawn), written)).toBe(1);
  });
});

describe('lines break', () => {
  it.each([
    ['nowhere in a path', 'river/house', 40, 2],
    ['beside a long dash, not in it', '河流——我们', 39, 3],
    ['after a hyphen', 'black-white', 40, 2],
  ])('%s', (_, text, width, lines) => {
    expect(textLines(text, width, written)).toBe(lines);
  });
});
