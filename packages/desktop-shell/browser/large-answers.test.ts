/*
 * Runs `LargeAnswers` over real HTTP on the loopback interface. A test offers `Response` objects,
 * gets an address for each and fetches it as the browser would, so order, status and broken
 * connections are seen from the reader's side. Each test has an instance of its own, which is
 * closed even when an expectation fails.
 */
import { expect, onTestFinished, test } from 'vitest';
import { LargeAnswers } from './large-answers.js';

test('an answer is given once, at an address that nobody can guess, until the browser has gone', async () => {
  const answers = new LargeAnswers();
  onTestFinished(() => answers.close());
  const offer = (text: string) =>
    answers.offer(new Response(text, { status: 206, headers: { 'Content-Type': 'image/png' } }));

  const [first, second] = [await offer('first'), await offer('second')];
  const response = await fetch(first);
  expect([response.status, response.headers.get('content-type'), await response.text()]).toEqual([
    206,
    'image/png',
    'first',
  ]);
  // The fetch above used up `first`, and `/` was never offered. Neither request touches `second`,
  // which still waits.
  for (const address of [first, new URL('/', second)]) expect((await fetch(address)).status).toBe(404);
  // 32 random bytes make 43 characters of base64url, so the path has 44 with its slash.
  expect(new URL(second).pathname.length).toBeGreaterThan(40);

  await answers.close();
  await expect(fetch(second)).rejects.toThrow();
});

test('content that nobody can read to its end breaks the connection, and is let go when the page has gone on', async () => {
  const answers = new LargeAnswers();
  onTestFinished(() => answers.close());
  let cancelled = false;
  const answer = (end: (content: ReadableStreamDefaultController) => void) =>
    new Response(
      new ReadableStream({
        start: (content) => content.enqueue(Buffer.from('begin')),
        pull: end,
        cancel: () => {
          cancelled = true;
        },
      }),
    );
  const broken = fetch(await answers.offer(answer((content) => content.error(new Error('The file has changed')))));
  await expect(broken.then((response) => response.text())).rejects.toThrow();

  const endless = await fetch(await answers.offer(answer((content) => content.enqueue(Buffer.alloc(10_000)))));
  // Cancelling drops the connection, which ends the `pipeline` on the other side and with it the
  // source stream.
  await endless.body?.cancel();
  await expect.poll(() => cancelled).toBe(true);
});

test('of several very large answers one is sent at a time, and smaller ones pass them', async () => {
  const answers = new LargeAnswers();
  onTestFinished(() => answers.close());
  const content = (size: number) => {
    const bytes = Buffer.alloc(size);
    // The turn is decided by this header alone. Without it even 50 MB would count as small.
    return answers.offer(new Response(bytes, { headers: { 'Content-Length': String(size) } }));
  };
  const [first, second, small] = await Promise.all([content(50_000_000), content(5_000_000), content(1_000_000)]);
  const ended: string[] = [];
  const read = async (name: string, response: Response | Promise<Response>) => {
    await (await response).arrayBuffer();
    ended.push(name);
  };
  const begun = await fetch(first); // more than the connection holds, so it waits for its reader
  // 5,000,000 is above the limit of 4,194,304 bytes, so this one queues behind `first`; 1,000,000
  // is below and goes out directly.
  const waiting = read('second', fetch(second));
  await read('small', fetch(small));
  await read('first', begun);
  await waiting;
  expect(ended).toEqual(['small', 'first', 'second']);
});
