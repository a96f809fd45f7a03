/*
 * Orders images from the Ambrel service over HTTP and asks for their state until they are
 * finished. `generateImageWithAmbrel` joins the two halves, submitting and waiting, which can also
 * be used alone when an id is already known. Every request passes through `call`, which turns
 * refusals and unreadable answers into errors. The loose statuses of an answer are boiled down to
 * a few words before anything is decided. Nothing is kept between calls; the execution id is the
 * only link.
 */
import { withinTimeLimit } from '../../platform/within-time-limit.js';
import { isRecord } from '../../shared/values/is-record.js';
import { parseJson } from '../../shared/values/parse-json.js';
import { recordsOf } from '../../shared/values/records-of.js';
import { ambrelOpenApiRoot } from '../infrastructure/network/ambrel-market-routing.js';
import type { FetchFunction } from '../infrastructure/network/network-functions.js';
import { abortableDelay } from '../kernel/abortable-delay.js';
import type { AmbrelGenerationBusinessInput } from './parse-ambrel-provider-execution-input.js';

export interface AmbrelGenerationRequest {
  /** The whole value of the header `Authorization`. */
  apiKey: string;
  /** The address of the service; that of the current market unless given. */
  openApiBaseUrl?: string;
  signal?: AbortSignal;
  fetchImpl?: FetchFunction;
  /**
   * Rounded and held between 1 and 120 seconds: 500 becomes 1,000. It applies to each request, not
   * to the whole wait.
   */
  requestTimeoutMs?: number;
}

export interface AmbrelGenerationWait extends AmbrelGenerationRequest {
  /**
   * How many queries are made before giving up.
   */
  maxAttempts?: number;
  /**
   * Called before every query, the first included; attempts count from 0.
   */
  pollDelayMs?(attempt: number): number;
  onProgress?(progress: number, text: string): void;
}

export interface AmbrelGenerationQuery {
  executionId: string;
  status: string;
  /** True when it has failed or succeeded. */
  terminal: boolean;
  succeeded: boolean;
  /** The addresses of the finished images. */
  urls: string[];
  /**
   * Present exactly when an execution has failed, and never empty. The waiting loop relies on this
   * to notice a failure.
   */
  error?: string;
}

type Order = Pick<AmbrelGenerationBusinessInput, 'prompt' | 'aspectRatio' | 'batchCount'>;
type Fields = Record<string, unknown>;

/**
 * Orders images, which the user pays for. After a failure nobody knows whether the order has arrived. Meant for machines
 * without the CLI, through which the application orders.
 */
export async function submitImageGenerationWithAmbrel({
  prompt,
  aspectRatio,
  batchCount,
  ...request
}: AmbrelGenerationRequest & Order): Promise<{ executionId: string }> {
  // The id of a new order stands under `meta`, whereas a query finds its executions under `data`.
  const { meta } = await call(request, '/agent/runs', {
    agent: { name: 'z-image', version: 'v1.0' },
    input: { taskName: 'Ambrel Desktop Agent Run' },
    params: { textDescription: prompt, aspectRatio, batchCount },
  });
  const executionId = textOf(meta, 'executionId');
  if (!executionId) throw new Error('Ambrel API did not return an executionId');
  return { executionId };
}

export async function queryImageGenerationWithAmbrel({
  executionId,
  ...request
}: AmbrelGenerationRequest & { executionId: string }): Promise<AmbrelGenerationQuery> {
  const { data } = await call(request, `/agent/runs/${encodeURIComponent(executionId)}`);
  const executions = recordsOf(data, 'executions');
  const results = executions.flatMap((execution) => recordsOf(execution, 'result'));
  const statuses = executions.map(executionStatus);
  const hasFailed = statuses.some(isFailure);
  // `every` is true for an empty list, so without the check of the length an order that nobody has
  // begun would count as done.
  const succeeded = !hasFailed && statuses.length > 0 && statuses.every(isSuccess);
  // `status` is that of the last execution alone. With a failed one followed by a successful one
  // it reads `success` while `succeeded` is false, so decide by the flags and use it for display.
  return {
    executionId,
    status: statuses.at(-1) ?? 'pending',
    terminal: hasFailed || succeeded,
    succeeded,
    urls: results.flatMap((result) => textOf(result, 'image') ?? []),
    ...(hasFailed && {
      error: results.map((result) => textOf(result, 'error')).find(Boolean) ?? 'Ambrel image generation failed',
    }),
  };
}

/** Asks until the images are there. */
export async function waitForImageGenerationWithAmbrel(
  options: AmbrelGenerationWait & { executionId: string },
): Promise<{ executionId: string; urls: string[] }> {
  // With these defaults the delays come to 3 × 1.5 + 157 × 3 = 475.5 seconds, about eight minutes,
  // plus the time of the requests.
  const { executionId, signal, onProgress, maxAttempts = 160, pollDelayMs = usualDelayMs } = options;
  for (let attempt = 0; attempt < maxAttempts; attempt += 1) {
    await abortableDelay(pollDelayMs(attempt), signal);
    // A query that throws ends the wait; it does not use up an attempt and go on.
    const { status, succeeded, urls, error } = await queryImageGenerationWithAmbrel(options);
    // Climbs by 3 a query and stops at 92: attempt 16 gives 90, attempt 17 would give 93. It is
    // reported before the outcome is examined, so a failed state is shown too.
    onProgress?.(Math.min(92, 42 + 3 * attempt), `Ambrel generation in progress · ${status}`);
    if (error) throw new Error(error);
    if (succeeded && urls.length === 0) throw new Error('The Ambrel task completed without returning an image');
    if (succeeded) return { executionId, urls };
  }
  // Only the asking ends here. No cancellation is sent, so the images may still be finished later.
  throw new Error('Timed out waiting for Ambrel image generation; query the task record later');
}

/** `onSubmitted` is waited for before anything else: whoever writes the id down there can find the images after a crash. */
export async function generateImageWithAmbrel({
  onSubmitted,
  ...options
}: AmbrelGenerationWait & Order & { onSubmitted?(executionId: string): Promise<void> }): Promise<{
  executionId: string;
  urls: string[];
}> {
  options.onProgress?.(32, 'Submitting an image-generation task to Ambrel');
  const { executionId } = await submitImageGenerationWithAmbrel(options);
  // If this rejects, the wait never starts, although the order has been placed.
  await onSubmitted?.(executionId);
  return waitForImageGenerationWithAmbrel({ ...options, executionId });
}

/** Never repeated here: only the caller's journal knows whether an order may be sent again. */
function call(
  {
    apiKey,
    openApiBaseUrl = `${ambrelOpenApiRoot()}/openapi`,
    signal,
    fetchImpl = fetch,
    requestTimeoutMs = 30_000,
  }: AmbrelGenerationRequest,
  path: string,
  order?: object,
): Promise<Fields> {
  const ms = Math.min(120_000, Math.max(1_000, Math.round(requestTimeoutMs)));
  // The body is read inside the limit as well, so an answer that stalls halfway is also covered.
  return withinTimeLimit({ ms, what: 'The Ambrel API', signal }, async (limited) => {
    // The presence of `order` makes this a POST with JSON; without it, a plain GET goes out.
    const response = await fetchImpl(`${openApiBaseUrl}${path}`, {
      headers: { Authorization: apiKey, ...(order && { 'Content-Type': 'application/json' }) },
      ...(order && { method: 'POST', body: JSON.stringify(order) }),
      signal: limited,
    });
    // Read before the status is looked at, because a refusal explains itself in the body.
    const answer = parseJson(await response.text());
    if (!isRecord(answer)) throw new Error(`Ambrel API returned an unparseable response (HTTP ${response.status})`);
    // Both must hold: an HTTP error with `success: true` is still a failure.
    if (response.ok && answer.success === true) return answer;
    const message = textOf(answer.error, 'message') ?? `Ambrel API request failed (HTTP ${response.status})`;
    const code = textOf(answer.error, 'code');
    throw new Error(code ? `${message}（${code}）` : message);
  });
}

const usualDelayMs = (attempt: number): number => (attempt < 3 ? 1_500 : 3_000);

/** What it says of itself, or else what its results come to. */
function executionStatus(execution: Fields): string {
  // `pending` also stands for a missing status, so only then are the results asked.
  const own = statusOf(execution);
  if (own !== 'pending') return own;
  const results = recordsOf(execution, 'result').map(statusOf);
  // One failed result fails the whole execution, even while others are unfinished.
  if (results.some(isFailure)) return 'failed';
  if (results.length > 0 && results.every(isSuccess)) return 'success';
  return results.at(-1) ?? 'pending';
}

/**
 * Makes ` Running ` into `running`. The `||` also catches a status of nothing but spaces, which
 * `??` would let through as empty text.
 */
const statusOf = (value: Fields): string => textOf(value, 'status')?.trim().toLowerCase() || 'pending';
const isSuccess = (status: string): boolean => ['success', 'succeeded', 'completed'].includes(status);
/**
 * A word in neither list counts as unfinished, so an unknown status keeps the wait going until its
 * attempts run out.
 */
const isFailure = (status: string): boolean => ['failed', 'failure', 'cancelled', 'canceled'].includes(status);

/**
 * Empty text counts as absent, as does a value that is no record, so callers can fall back with
 * `??` or drop the entry.
 */
function textOf(value: unknown, member: string): string | undefined {
  const text = isRecord(value) ? value[member] : undefined;
  return typeof text === 'string' && text ? text : undefined;
}
