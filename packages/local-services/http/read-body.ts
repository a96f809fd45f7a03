import type { IncomingMessage } from 'node:http';

/** The body as a value, by its content type, and how long it was. */
export async function readBody(incoming: IncomingMessage): Promise<{ body: unknown; bytes: number }> {
  const chunks: Buffer[] = [];
  for await (const chunk of incoming) chunks.push(chunk);
  const content = Buffer.concat(chunks);
  return {
    body: content.length ? decode(content, incoming.headers['content-type'] ?? '') : undefined,
    bytes: content.length,
  };
}

function decode(content: Buffer, type: string): unknown {
  if (type.startsWith('application/x-www-form-urlencoded')) {
    return Object.fromEntries(new URLSearchParams(content.toString()));
  }
  if (/^application\/([\w.-]+\+)?json/.test(type)) {
    try {
      return JSON.parse(content.toString());
    } catch {
      return content.toString(); // recorded as it came; the route misses its members
    }
  }
  return type.startsWith('text/') ? content.toString() : new Uint8Array(content);
}
