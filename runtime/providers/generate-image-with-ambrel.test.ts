/*
 * Runs the image client against a test gateway whose answers can be scripted and whose received
 * requests can be read back. It covers the whole way from order to addresses, then the reading of
 * single states, refused orders and the ends of waiting. Each test opens its own gateway through
 * `openGeneration`.
 */
import { describe, expect, it, vi } from 'vitest';
import { openTestGateway } from '../gateway/gateway-fixture.js';
import {
  generateImageWithAmbrel,
  queryImageGenerationWithAmbrel,
  submitImageGenerationWithAmbrel,
  waitForImageGenerationWithAmbrel,
} from './generate-image-with-ambrel.js';

const order = { prompt: 'A boat at night', aspectRatio: '1:1', batchCount: 2 };

async function openGeneration() {
  const { services, authTokenClient } = await openTestGateway();
  const { accessToken, openApiBaseUrl } = await authTokenClient.getAmbrelApiCredential();
  // No delay between queries, so that waiting takes no real time unless a test asks for it.
  return { services, request: { apiKey: `Bearer ${accessToken}`, openApiBaseUrl, pollDelayMs: () => 0 } };
}

it('orders pictures and waits for them, and names the order before it asks for the first time', async () => {
  const { services, request } = await openGeneration();
  const progress = vi.fn();
  // The check sits inside the callback because only there can it show that no query has gone out
  // yet.
  const onSubmitted = vi.fn(async () => {
    expect(await services.requests('run-query')).toEqual([]);
  });
  const { executionId, urls } = await generateImageWithAmbrel({
    ...request,
    ...order,
    onSubmitted,
    onProgress: progress,
  });
  expect(urls).toEqual([expect.stringMatching(/^https:/), expect.stringMatching(/^https:/)]);
  expect(onSubmitted).toHaveBeenCalledExactlyOnceWith(executionId);
  // 32 comes before the order, 42 with the first query and 45 with the second, at 3 a query.
  expect(progress.mock.calls).toEqual([
    [32, 'Submitting an image-generation task to Ambrel'],
    [42, 'Ambrel generation in progress · running'],
    [45, 'Ambrel generation in progress · success'],
  ]);
  const [sent] = await services.requests('run-create');
  expect(sent?.body).toEqual({
    agent: { name: 'z-image', version: 'v1.0' },
    input: { taskName: 'Ambrel Desktop Agent Run' },
    params: { textDescription: order.prompt, aspectRatio: '1:1', batchCount: 2 },
  });
});

describe('a generation', () => {
  // An execution without a status of its own is judged by its results. In the half done case they
  // read success and pending, so it is pending, though the first address is already handed out. In
  // the part failure one failed result outweighs an execution that succeeded.
  it.each<[string, object[], object]>([
    ['nobody has begun', [], { status: 'pending', terminal: false, succeeded: false, urls: [] }],
    ['at work', [{ status: ' Running ' }], { status: 'running', terminal: false }],
    ['half done', [{ result: [{ status: 'success', image: 'a' }, {}] }], { status: 'pending', urls: ['a'] }],
    ['done', [{ result: [{ status: 'SUCCEEDED', image: 'a' }] }], { status: 'success', succeeded: true, urls: ['a'] }],
    [
      'failed in part',
      [{ status: 'success' }, { result: [{ status: 'failed', error: 'Too dark' }, {}] }],
      { status: 'failed', terminal: true, succeeded: false, error: 'Too dark' },
    ],
    ['cancelled', [{ status: 'canceled' }], { terminal: true, error: 'Ambrel image generation failed' }],
  ])('may be %s', async (_case, executions, state) => {
    const { services, request } = await openGeneration();
    await services.script({ service: 'run-query', body: { success: true, data: { executions } } });
    // The slash and the space must arrive encoded, or the id would split into two parts of the
    // path.
    const query = await queryImageGenerationWithAmbrel({ ...request, executionId: 'a/b c' });
    expect(query).toMatchObject({ executionId: 'a/b c', ...state });
    expect((await services.requests('run-query'))[0]?.url).toMatch(/\/agent\/runs\/a%2Fb%20c$/);
  });

  // The HTTP 500 row says `success: true` in its body and must fail all the same: the status and
  // the body both have to agree.
  it.each<[string, object]>([
    ['Quota（E1）', { body: { success: false, error: { code: 'E1', message: 'Quota' } } }],
    ['Ambrel API request failed (HTTP 500)', { status: 500, body: { success: true } }],
    ['Ambrel API returned an unparseable response (HTTP 502)', { status: 502, body: '<html>' }],
    ['Ambrel API did not return an executionId', { body: { success: true } }],
  ])('is ordered once, whatever the answer: %s', async (message, answer) => {
    const { services, request } = await openGeneration();
    await services.script({ service: 'run-create', ...answer });
    await expect(submitImageGenerationWithAmbrel({ ...request, ...order })).rejects.toThrow(new Error(message));
    // A second request could mean a second paid order, so the count matters as much as the
    // message.
    expect(await services.requests('run-create')).toHaveLength(1);
  });

  it('is waited for no longer than the caller wants', async () => {
    const { services, request } = await openGeneration();
    const wait = (options: object) => waitForImageGenerationWithAmbrel({ ...request, executionId: 'one', ...options });
    const answer = (execution: object) => ({
      service: 'run-query' as const,
      body: { success: true, data: { executions: [execution] } },
    });
    const stop = new AbortController();
    // The wait has already begun when the signal is aborted. Unless the abort cut the delay short,
    // this would hang for a minute.
    const left = wait({ pollDelayMs: () => 60_000, signal: stop.signal });
    stop.abort(new Error('Enough'));
    await expect(left).rejects.toThrow('Enough');
    // The two running answers are used up by the wait with two attempts; the success without a
    // picture is left for the last one.
    await services.script({ ...answer({ status: 'running' }), times: 2 }, answer({ status: 'success' }));
    await expect(wait({ maxAttempts: 2 })).rejects.toThrow('query the task record later');
    await expect(wait({})).rejects.toThrow('completed without returning an image');
  });
});
