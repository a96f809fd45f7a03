const start = /<\0?l\0?i\0?n\0?k(?=\0?[\s/>])/gi;

/**
 * A page whose `<link>`s mean nothing. No policy keeps the browser from greeting the servers that they name, and ports of this
 * machine are open to it. `<meta>` is as long, stands in the same places, and shows as little.
 */
export function withoutLinks(page: Uint8Array): Uint8Array {
  const text = Buffer.from(page.buffer, page.byteOffset, page.byteLength).toString('latin1');
  const found = [...text.matchAll(start)];
  if (found.length === 0) return page;
  const copy = Buffer.from(page);
  for (const { 0: tag, index } of found) {
    // Pages in UTF-16 have a zero beside each letter.
    const step = tag.includes('\0') ? 2 : 1;
    for (const [place, letter] of [...'meta'].entries()) copy.write(letter, index + step * (place + 1), 'latin1');
  }
  return copy;
}
