/** JSON that carries bytes too, in the form in which Node.js writes a buffer. */
export const writeControlMessage = (value: unknown): string =>
  JSON.stringify(value, (_, part: unknown) => (part instanceof Uint8Array ? Buffer.from(part).toJSON() : part)) ??
  'null';

export const readControlMessage = (text: string): unknown =>
  JSON.parse(text, (_, part) => (part?.type === 'Buffer' && Array.isArray(part.data) ? Buffer.from(part.data) : part));
