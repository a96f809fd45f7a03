export interface AssetByteRange {
  start: number;
  /** The last byte of the range, not the one behind it. */
  end: number;
  /** False when no range was asked for. */
  partial: boolean;
}

/** What a `Range` header asks for of so many bytes; nothing when it cannot be satisfied. */
export function parseAssetByteRange(header: string | undefined, total: number): AssetByteRange | undefined {
  if (!Number.isSafeInteger(total) || total < 0) return undefined;
  const lastByte = total - 1;
  if (!header) return { start: 0, end: Math.max(0, lastByte), partial: false };
  const [, first = '', last = ''] = /^bytes=(\d*)-(\d*)$/.exec(header.trim()) ?? [];
  if (total === 0 || (!first && !last)) return undefined;
  const [from, to] = [Number(first), last ? Number(last) : lastByte];
  if (!Number.isSafeInteger(from) || !Number.isSafeInteger(to)) return undefined;
  // Without a first byte, the number says how many of the last ones are wanted.
  const start = first ? from : Math.max(0, total - to);
  const end = first ? Math.min(to, lastByte) : lastByte;
  return start <= end ? { start, end, partial: true } : undefined;
}
