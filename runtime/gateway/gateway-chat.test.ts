/*
 * Sends real requests from requestGatewayChat to a local gateway and checks the answer, its
 * billing and the ways a call can end. Scripts set what the gateway replies next, and its list of
 * received requests shows how often it was asked.
 */
import sharp from 'sharp';
import { expect, it, onTestFinished, vi } from 'vitest';
import { requestGatewayChat } from './gateway-chat.js';
import { openTestGateway } from './gateway-fixture.js';

/**
 * The size matters: the first test looks for 8 × 6 in the answer, which shows that the picture
 * arrived readable.
 */
const image = await sharp({ create: { width: 8, height: 6, channels: 3, background: 'red' } })
  .jpeg()
  .toBuffer();

/**
 * Each test opens its own gateway, so the counts of requests start from zero.
 */
async function openChat() {
  const { services, authTokenClient } = await openTestGateway();
  const credential = await authTokenClient.getLLMGatewayCredential();
  const question = { ...credential, model: 'gemini-3.5-flash', instructions: 'Look.', text: 'What is it?', image };
  return { services, question };
}

it('asks one question about one picture and says what it cost', async () => {
  const { services, question } = await openChat();
  const answer = await requestGatewayChat(question);
  expect(answer.text).toContain('8 × 6 pixels');
  expect(answer.billing).toMatchObject({ status: 'charged', balance_after: 999 });
  expect(answer).toMatchObject({ structured: undefined, usage: { total_tokens: expect.any(Number) } });
  const [request] = await services.requests('chat');
  expect(request?.body).toMatchObject({ messages: [{ role: 'system', content: 'Look.' }, { role: 'user' }] });
});

it('gives the value behind a structured answer, if there is one', async () => {
  const { services, question } = await openChat();
  const responseSchema = { name: 'verdict', description: 'A verdict', schema: { type: 'object' } };
  expect((await requestGatewayChat({ ...question, responseSchema })).structured).toMatchObject({ verdict: 'fail' });
  // Text that is not JSON must leave structured undefined rather than make the call fail, and the
  // same goes for missing billing.
  await services.script({ service: 'chat', chat: { parts: [{ text: 'Nice' }], billing: false } });
  const { text, structured, billing } = await requestGatewayChat({ ...question, responseSchema });
  expect([text, structured, billing]).toEqual(['Nice', undefined, undefined]);
});

it('never asks twice, and waits no longer than its caller or a minute', async () => {
  const { services, question } = await openChat();
  const untilAsked = (times: number) =>
    vi.waitFor(async () => expect(await services.requests('chat')).toHaveLength(times), { interval: 5 });
  // The refusal serves the first call; the two hanging replies are for the call that is aborted
  // and the one that times out.
  await services.script({ service: 'chat', status: 401, body: 'No' }, { service: 'chat', fault: 'hang', times: 2 });
  await expect(requestGatewayChat(question)).rejects.toThrow('401 Unauthorized: No');

  const stop = new AbortController();
  const left = requestGatewayChat({ ...question, signal: stop.signal });
  // Exactly two requests show that the 401 was not tried again. Waiting for the second also makes
  // the abort hit a call under way.
  await untilAsked(2);
  stop.abort(new Error('Enough'));
  await expect(left).rejects.toThrow('Enough');
  await expect(requestGatewayChat({ ...question, signal: stop.signal })).rejects.toThrow('Enough');

  // The clock is replaced before the call, so that its time limit uses a timer the test can move.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const slow = requestGatewayChat(question);
  // The call may fail before the last line awaits it; this handler keeps that from being reported
  // as an unhandled rejection.
  slow.catch(() => {});
  // The third request is this one, so the call with the signal already aborted never reached the
  // gateway.
  await untilAsked(3);
  vi.advanceTimersByTime(60_000);
  await expect(slow).rejects.toThrow('timed out');
});
