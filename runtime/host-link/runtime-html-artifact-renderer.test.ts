/*
 * Checks that each render gets its own answer, that cancelling and closing end the wait, and that
 * unusable input never reaches the host. A port that only records stands in for the host, and the
 * tests hand answers back by the place of the message in `posted`. That list also holds cancel
 * messages, so they count as places too.
 */
import { beforeEach, expect, it } from 'vitest';
import { isRuntimeHostRequest } from '../../shared/contracts/runtime-messages.js';
import { RuntimeHtmlArtifactRenderer } from './runtime-html-artifact-renderer.js';

const hash = 'ab'.repeat(32);
const page = { verificationId: hash, contentHash: hash, html: Buffer.from(`<!doctype html>${' '.repeat(80)}`) };
const picture = { renderer: 'desktop.webengine', elementCount: 3 };

let posted: { kind: string; requestId: string; html?: Uint8Array }[];
let renderer: RuntimeHtmlArtifactRenderer;

const answer = (place: number, members: object) =>
  renderer.accept({
    kind: 'runtime.host.html-render.result',
    requestId: posted[place]?.requestId ?? crypto.randomUUID(),
    ...members,
  });

beforeEach(() => {
  posted = [];
  renderer = new RuntimeHtmlArtifactRenderer({
    port: { postMessage: (message) => void posted.push(message as (typeof posted)[number]), on: () => {} },
  });
});

it('matches answers to renders, in whatever order they come', async () => {
  const renders = [renderer.renderHtml(page), renderer.renderHtml(page)];
  expect(posted.every(isRuntimeHostRequest)).toBe(true);
  // No render has place 9, so the id is a random one. The message is still accepted for its kind,
  // and both renders go on waiting.
  expect(answer(9, { ok: true, result: picture })).toBe(true);
  answer(1, { ok: true, result: { ...picture, elementCount: 2 } });
  answer(0, { ok: true, result: picture });
  expect(await Promise.all(renders)).toMatchObject([{ elementCount: 3 }, { elementCount: 2 }]);
  expect(renderer.accept({ kind: 'runtime.host.auth-token.result', requestId: posted[0]?.requestId, ok: true })).toBe(
    false,
  );
});

it('tells the host once when the caller gives up', async () => {
  const stop = new AbortController();
  const render = renderer.renderHtml(page, stop.signal);
  // The reason is a string and not an Error, so the caller gets the fixed message instead.
  stop.abort('enough');
  await expect(render).rejects.toThrow('HTML browser rendering was cancelled');
  answer(0, { ok: false, error: 'HTML browser rendering was cancelled' });
  expect(posted.slice(1)).toEqual([{ kind: 'runtime.host.cancel', requestId: posted[0]?.requestId }]);

  const settled = new AbortController();
  const whole = renderer.renderHtml(page, settled.signal);
  // Place 0 was the first render and place 1 its cancel message.
  answer(2, { ok: true, result: picture });
  await whole;
  // The listener went with the answer, so this posts no second cancel message.
  settled.abort();
  await expect(renderer.renderHtml(page, settled.signal)).rejects.toThrow('aborted');
  expect(posted).toHaveLength(3);
});

// The run \r\n\t becomes a single space, and text over 300 characters is cut. If nothing is left,
// or success comes without a result, a fixed message stands in.
it.each([
  [{ ok: false, error: 'HTML browser\r\n\tfailed ' }, 'HTML browser failed'],
  [{ ok: false, error: 'x'.repeat(400) }, 'x'.repeat(300)],
  [{ ok: false, error: '\n\0\x7f' }, 'HTML browser rendering failed'],
  [{ ok: true }, 'HTML browser rendering failed'],
])('fails with the error of the host in one short line', async (members, message) => {
  const render = renderer.renderHtml(page);
  answer(0, members);
  expect(await render.catch((error: Error) => error.message)).toBe(message);
});

// 79 bytes is one too few, 50,331,649 is one too many, and the hash has to be in lower case.
it('refuses at once what the host would leave unanswered', async () => {
  for (const input of [
    { ...page, html: new Uint8Array(79) },
    { ...page, html: new Uint8Array(48 * 1024 * 1024 + 1) },
    { ...page, contentHash: hash.toUpperCase() },
  ]) {
    await expect(renderer.renderHtml(input)).rejects.toThrow('80 bytes to 48 MiB');
  }
  expect(posted).toEqual([]);
});

it('leaves nobody waiting when it closes', async () => {
  const render = renderer.renderHtml(page);
  renderer.close();
  await expect(render).rejects.toThrow('Agent Runtime closed the HTML browser rendering request');
});
