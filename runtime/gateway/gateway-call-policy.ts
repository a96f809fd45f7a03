import { setTimeout as pause } from 'node:timers/promises';
import type { AgentErrorCategory } from '../../shared/contracts/agent-execution.js';
import { classifyAgentError } from '../../shared/failures/classify-agent-error.js';

export type GatewayFailureCategory = Extract<
  AgentErrorCategory,
  | 'auth_required'
  | 'quota_exhausted'
  | 'rate_limited'
  | 'invalid_input'
  | 'input_too_long'
  | 'network_unavailable'
  | 'timeout'
  | 'provider_unavailable'
  | 'cancelled'
  | 'unknown'
>;

export interface GatewayFailure {
  category: GatewayFailureCategory;
  message: string;
  /** How long the gateway asks to wait. */
  retryAfterMs?: number;
}

export type GatewayCallDecision =
  { action: 'stop' } | { action: 'refresh_credential' } | { action: 'retry'; attempt: number; delayMs: number };

export interface GatewayCallPolicyOptions {
  maxTransientRetries?: number;
  baseDelayMs?: number;
  maxDelayMs?: number;
  /** A random number from 0 to 1. */
  random?: () => number;
  /** Epoch milliseconds. */
  now?: () => number;
  sleep?: (delayMs: number, signal?: AbortSignal) => Promise<void>;
}

const shortestDelayMs = 25;
const passing: ReadonlySet<GatewayFailureCategory> = new Set([
  'rate_limited',
  'provider_unavailable',
  'network_unavailable',
  'timeout',
]);

/** Whether a failed call of the model gateway is made again, and when. Each call keeps its own counts. */
export class GatewayCallPolicy {
  readonly maxTransientRetries: number;
  readonly #baseDelayMs: number;
  readonly #maxDelayMs: number;
  readonly #random: () => number;
  readonly #now: () => number;
  readonly #sleep: (delayMs: number, signal?: AbortSignal) => Promise<void>;

  constructor(options: GatewayCallPolicyOptions = {}) {
    this.maxTransientRetries = clamp(Math.floor(options.maxTransientRetries ?? 2), 0, 5);
    this.#baseDelayMs = Math.max(shortestDelayMs, Math.floor(options.baseDelayMs ?? 750));
    this.#maxDelayMs = Math.max(this.#baseDelayMs, Math.floor(options.maxDelayMs ?? 15_000));
    this.#random = options.random ?? Math.random;
    this.#now = options.now ?? Date.now;
    this.#sleep = options.sleep ?? sleep;
  }

  classify(value: unknown): GatewayFailure {
    const message = failureText(value);
    const hint = readRetryHint(message, this.#now);
    return {
      category: gatewayCategory(classifyAgentError(value)),
      message,
      ...(hint === undefined ? {} : { retryAfterMs: clamp(Math.round(hint), 0, this.#maxDelayMs) }),
    };
  }

  decide(input: {
    failure: GatewayFailure;
    /** What the user has seen or a tool may have done must not happen twice. */
    streamEventExposed: boolean;
    credentialAlreadyRefreshed: boolean;
    transientRetries: number;
  }): GatewayCallDecision {
    const { category, retryAfterMs } = input.failure;
    if (input.streamEventExposed) return { action: 'stop' };
    if (category === 'auth_required')
      return { action: input.credentialAlreadyRefreshed ? 'stop' : 'refresh_credential' };
    if (!passing.has(category) || input.transientRetries >= this.maxTransientRetries) return { action: 'stop' };
    const delayMs = retryAfterMs ?? this.#backOffMs(input.transientRetries);
    return {
      action: 'retry',
      attempt: input.transientRetries + 1,
      delayMs: clamp(delayMs, shortestDelayMs, this.#maxDelayMs),
    };
  }

  /** Fails as soon as the signal fires. */
  wait(delayMs: number, signal?: AbortSignal): Promise<void> {
    return this.#sleep(delayMs, signal);
  }

  format({ category, message }: GatewayFailure): string {
    return `Ambrel Gateway [${category}]: ${message}`;
  }

  /** Scattered, so that clients that failed together do not come back together. */
  #backOffMs(retries: number): number {
    const delayMs = Math.min(this.#baseDelayMs * 2 ** retries, this.#maxDelayMs);
    return Math.round(delayMs * (0.75 + 0.5 * clamp(this.#random(), 0, 1)));
  }
}

const clamp = (value: number, least: number, most: number): number => Math.min(Math.max(value, least), most);

function gatewayCategory(category: AgentErrorCategory): GatewayFailureCategory {
  switch (category) {
    case 'permission_denied':
      return 'auth_required'; // a new credential may have the permission
    case 'prerequisite_missing':
    case 'not_found':
    case 'target_not_found':
    case 'result_unavailable':
    case 'runtime_conflict':
    case 'output_limit':
    case 'submission_unknown':
      return 'unknown'; // said of other services; of the gateway these mean nothing
    default:
      return category;
  }
}

function failureText(value: unknown): string {
  if (value instanceof Error) return value.message;
  if (typeof value === 'string') return value;
  try {
    return JSON.stringify(value) ?? String(value);
  } catch {
    return String(value);
  }
}

async function sleep(delayMs: number, signal?: AbortSignal): Promise<void> {
  try {
    await pause(delayMs, undefined, { signal, ref: false });
  } catch {
    // The timer names the abort only as its cause.
    throw signal?.reason instanceof Error ? signal.reason : new DOMException('Aborted', 'AbortError');
  }
}

const separator = '[-_ ]?';
const assignment = `["']?\\s*[:=]\\s*`;
const key = `retry${separator}after`;
const httpDate = '[a-z]{3},\\s*\\d{1,2}\\s+[a-z]{3}\\s+\\d{4}\\s+\\d{2}:\\d{2}:\\d{2}\\s+gmt';

const milliseconds = new RegExp(`${key}${separator}ms${assignment}["']?(\\d+)`, 'i');
const seconds = new RegExp(`${key}${assignment}["']?(\\d+(?:\\.\\d+)?)`, 'i');
const date = new RegExp(`${key}${assignment}(?:"([^"]*)"|'([^']*)'|(${httpDate}))`, 'i');

/** How many milliseconds a failure's text asks to wait: services say it in headers and in bodies of many forms. */
function readRetryHint(text: string, now: () => number): number | undefined {
  const delayMs = milliseconds.exec(text)?.[1];
  if (delayMs !== undefined) return Number(delayMs);
  const delaySeconds = seconds.exec(text)?.[1];
  if (delaySeconds !== undefined) return Number(delaySeconds) * 1_000;
  const [, ...dates] = date.exec(text) ?? [];
  const time = Date.parse(dates.find((found) => found !== undefined) ?? '');
  return Number.isNaN(time) ? undefined : Math.max(0, time - now());
}
