export interface TruncationRecord {
  totalBytes: number;
  outputBytes: number;
  totalLines: number;
  outputLines: number;
}

/** What a tool gives the model at most in one result. */
export const standardOutputBytes = 50 * 1024;

/** Keeps the beginning of a text, in whole lines unless the first one alone is too long. */
export function truncateHead(
  text: string,
  options: { maxBytes?: number; maxLines?: number } = {},
): { text: string; truncation?: TruncationRecord } {
  const { maxBytes = standardOutputBytes, maxLines = Number.POSITIVE_INFINITY } = options;
  const bytes = Buffer.from(text);
  const lineEnds: number[] = [];
  for (let at = bytes.indexOf(0x0a); at >= 0; at = bytes.indexOf(0x0a, at + 1)) lineEnds.push(at);
  lineEnds.push(bytes.length);
  const totalLines = lineEnds.length;
  if (bytes.length <= maxBytes && totalLines <= maxLines) return { text };

  const fitting = lineEnds.findIndex((end, index) => end > maxBytes || index >= maxLines);
  const end = fitting > 0 ? (lineEnds[fitting - 1] as number) : characterStart(bytes, maxBytes);
  const outputLines = Math.max(fitting, 1);
  return {
    text: bytes.subarray(0, end).toString(),
    truncation: { totalBytes: bytes.length, outputBytes: end, totalLines, outputLines },
  };
}

/** The last place up to `at` where a UTF-8 character begins. */
export function characterStart(bytes: Uint8Array, at: number): number {
  let start = at;
  while (start > 0 && ((bytes[start] ?? 0) & 0xc0) === 0x80) start -= 1;
  return start;
}
