/*
 * Checks that `observeBilling` reports valid billing records and passes the body on byte for byte.
 * `responseOf` makes a response out of given pieces, and `observe` reads it to its end, because
 * records are reported only while the body is being read.
 */
import { expect, it } from 'vitest';
import type { AmbrelLLMBilling } from './ambrel-llm-billing.js';
import { observeBilling } from './observe-billing.js';

/**
 * The characters beyond ASCII would come out garbled if a piece were decoded by itself. A balance
 * of 0 is still valid, unlike the -1 tried below.
 */
const billing = {
  request_id: '请求-1',
  status: 'charged',
  rated_power_points: 3,
  charged_power_points: 2.5,
  balance_after: 0,
  currency: '算力点',
};

/** A response whose body comes in these pieces. */
const responseOf = (...chunks: Uint8Array[]) =>
  new Response(
    new ReadableStream({
      pull(controller) {
        const chunk = chunks.shift();
        if (chunk) controller.enqueue(chunk);
        else controller.close();
      },
    }),
    { status: 201, statusText: 'Made', headers: { 'x-trace': '7' } },
  );

async function observe(...chunks: Uint8Array[]) {
  const seen: AmbrelLLMBilling[] = [];
  const response = observeBilling(responseOf(...chunks), (record) => seen.push(record));
  return { response, bytes: Buffer.from(await response.arrayBuffer()), seen };
}

it('finds billing data wherever the stream is cut, and changes no byte of it', async () => {
  const text = `data: {"text":"你好"}\r\n\r\ndata:{"ambrel_billing":${JSON.stringify(billing)}}\r\n\r\ndata: [DONE]`;
  const bytes = Buffer.from(text);
  // Tries each cut, including those within a character, within the marker and between `\r` and
  // `\n`. At both ends of the range one of the pieces is empty.
  for (let at = 0; at <= bytes.length; at += 1) {
    const { bytes: passed, seen } = await observe(bytes.subarray(0, at), bytes.subarray(at));
    expect(passed.equals(bytes)).toBe(true);
    expect(seen).toEqual([billing]);
  }
  const single = await observe(...[...bytes].map((byte) => Uint8Array.of(byte)));
  expect(single.seen).toEqual([billing]);
  expect(single.response).toMatchObject({ status: 201, statusText: 'Made' });
  expect(single.response.headers.get('x-trace')).toBe('7');
});

it('reads an unfinished last line, and takes no other data for billing data', async () => {
  const line = (data: unknown) => Buffer.from(`data: ${JSON.stringify(data)}\n`);
  // The refused records are followed by a line without the `data:` prefix and one with broken
  // JSON. The last record has lost its line feed, so it is found only when the stream ends.
  const { seen } = await observe(
    line({ ambrel_billing: { ...billing, balance_after: -1 } }),
    line({ ambrel_billing: { ...billing, status: 'pending' } }),
    line({ ambrel_billing: { ...billing, request_id: 7 } }),
    line({ text: 'the member "ambrel_billing"' }),
    line(null),
    Buffer.from(`event: ambrel_billing\n{"ambrel_billing":${JSON.stringify(billing)}}\ndata: {"ambrel_billing":\n`),
    line({ ambrel_billing: { ...billing, balance_after: 5 } }).subarray(0, -1),
  );
  expect(seen).toMatchObject([{ balance_after: 5 }]);
});

it('reads no faster than its reader, and lets go with it', async () => {
  let read = 0;
  let cancelled = false;
  const source = new ReadableStream(
    {
      pull: (controller) => {
        read += 1;
        controller.enqueue(Buffer.from(`data: ${read}\n`));
      },
      cancel: () => {
        cancelled = true;
      },
    },
    { highWaterMark: 0 },
  );
  const reader = observeBilling(new Response(source), () => {}).body!.getReader();
  // Both streams have a high water mark of 0, so nothing is pulled ahead and one read outside
  // causes one pull inside.
  expect(read).toBe(0);
  await reader.read();
  expect(read).toBe(1);
  await reader.cancel();
  expect(cancelled).toBe(true);
});
