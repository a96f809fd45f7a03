/*
 * Queues telemetry events in memory, mirrors them to a state file and posts them to the endpoint
 * in batches. Tracking an event puts it at the end of the queue and plans a write, while flushing
 * sends from the front. An event leaves the queue when the service confirms it, when it grows too
 * old, or when newer ones push it out. Uploads never overlap, since all callers share the promise
 * of the running one. The queue is read on construction, the periodic sending begins with a
 * separate start, and disposal saves what is left.
 */
import { randomUUID } from 'node:crypto';
import { readFileSync } from 'node:fs';
import type { ShellNetwork } from '../../packages/desktop-shell/index.js';
import { writeJsonStateFile } from '../../platform/state-file.js';
import { isRecord } from '../../shared/values/is-record.js';
import { messageOf } from '../../shared/values/message-of.js';
import { type DesktopTelemetryEvent, isTelemetry, isTelemetryEvent } from './desktop-telemetry-event.js';

export interface DesktopTelemetryOptions {
  endpoint: string;
  queuePath: string;
  installationId: string;
  appVersion: string;
  /** Goes along with each event. */
  environment: {
    desktop_session_id: string;
    market: string;
    os: string;
    arch: string;
    build_number?: string;
  };
  /** Nothing while nobody is signed in. */
  getAccessToken(): Promise<string | undefined>;
  fetchImpl: ShellNetwork['fetch'];
  writeDiagnostic(event: string, details: unknown): void;
}

/** An event as the service takes it. */
interface AnalyticsEvent {
  event_type: 2;
  launch_time: number;
  time: number;
  ver: '1';
  eid: string;
  did: string;
  platform: 'Desktop';
  app_version: string;
  ext: Record<string, unknown>;
}

const schema = 'ambrel.desktop-telemetry-state.v1';
const maxQueuedEvents = 500;
const maxBatchEvents = 25;
const maxEventAgeMs = 72 * 60 * 60 * 1_000;
const flushIntervalMs = 30_000;
const firstFlushMs = 5_000;
const uploadTimeoutMs = 15_000;
/** Each command of a page is an event, and none may wait for the disk. */
const writeDelayMs = 1_000;

/** Keeps events until the service has taken them, over restarts too. Whatever goes wrong, nobody but the log hears of it. */
export class DesktopTelemetryService {
  readonly #options: DesktopTelemetryOptions;
  /**
   * Oldest first. Both the limit on the queue and the choice of a batch rely on this order.
   */
  #events: DesktopTelemetryEvent[];
  #upload: Promise<void> | undefined;
  #flushTimer: NodeJS.Timeout | undefined;
  #writeTimer: NodeJS.Timeout | undefined;
  /**
   * Set by the first failed batch and cleared by the next success, so a long outage leaves one
   * entry in the log and not one for each attempt.
   */
  #failureReported = false;

  constructor(options: DesktopTelemetryOptions) {
    this.#options = options;
    this.#events = readQueue(options.queuePath);
    this.#dropExpired();
    // Saves the queue as it was accepted, so that events refused on reading or expired leave the
    // file as well.
    this.#write();
  }

  start(): void {
    // A second call keeps the running interval. The timer is unreferenced, so it does not hold the
    // process open.
    this.#flushTimer ??= setInterval(() => void this.flush(), flushIntervalMs).unref();
    // What earlier starts have left can wait until the window has opened: whoever sends first loads a lot of code.
    if (this.#events.length > 0) setTimeout(() => void this.flush(), firstFlushMs).unref();
  }

  /** False when the catalogue does not allow it. */
  track(name: string, properties: Record<string, unknown> = {}): boolean {
    if (!isTelemetry(name, properties)) return false;
    this.#dropExpired();
    // The copy keeps later changes to the caller's object out of the queue.
    this.#events.push({ id: randomUUID(), name, occurredAt: Date.now(), properties: { ...properties } });
    // The 501st event pushes out the oldest.
    this.#events = this.#events.slice(-maxQueuedEvents);
    // Later events do not postpone a planned write: events at 0, 300 and 900 ms are saved together
    // at about 1,000 ms.
    this.#writeTimer ??= setTimeout(() => this.#write(), writeDelayMs).unref();
    if (this.#events.length >= maxBatchEvents) void this.flush();
    return true;
  }

  /** Sends the oldest events. Never rejects. */
  flush(): Promise<void> {
    // Whoever calls during an upload gets that upload's promise, and no further batch is begun for
    // them. The field is cleared after failure too, or nothing would be sent again.
    this.#upload ??= this.#send().finally(() => {
      this.#upload = undefined;
    });
    return this.#upload;
  }

  pendingCount(): number {
    return this.#events.length;
  }

  /** What was not sent is left to the next start. */
  dispose(): void {
    clearInterval(this.#flushTimer);
    // Also cancels a planned write, so events of the last second are saved now.
    this.#write();
  }

  async #send(): Promise<void> {
    this.#dropExpired();
    // The batch stays in the queue while it is under way, so a write in the meantime still
    // includes it.
    const batch = this.#events.slice(0, maxBatchEvents);
    if (batch.length === 0) return;
    try {
      await this.#post(batch);
    } catch (error) {
      if (!this.#failureReported) {
        this.#options.writeDiagnostic('telemetry.batch-deferred', { count: batch.length, error: messageOf(error) });
      }
      this.#failureReported = true;
      return;
    }
    this.#failureReported = false;
    // Compares the objects, not positions, because the queue may have changed during the upload.
    // With 30 events, 25 of them sent and 2 tracked meanwhile, 7 remain.
    this.#events = this.#events.filter((event) => !batch.includes(event));
    this.#write();
  }

  async #post(batch: readonly DesktopTelemetryEvent[]): Promise<void> {
    const { endpoint, installationId, fetchImpl, getAccessToken } = this.#options;
    const accessToken = await getAccessToken();
    const response = await fetchImpl(endpoint, {
      method: 'POST',
      headers: {
        Accept: 'application/json',
        'Content-Type': 'application/json',
        Platform: 'Desktop',
        Did: installationId,
        ...(accessToken && { Authorization: `Bearer ${accessToken}` }),
      },
      body: JSON.stringify(batch.map((event) => this.#toAnalyticsEvent(event))),
      signal: AbortSignal.timeout(uploadTimeoutMs),
    });
    const answer: unknown = await response.json().catch(() => ({}));
    const { success, code = 'invalid' } = isRecord(answer) ? answer : {};
    // Throwing keeps the batch queued, even at status 200 if the body does not report success.
    if (!response.ok || success !== true) throw new Error(`analytics response ${response.status}/${code}`);
  }

  /**
   * The id is made when the event is tracked and is saved with it, so an event sent again carries
   * the same client_event_id. The environment is spread last and wins over a property of the same
   * name.
   */
  #toAnalyticsEvent({ id, name, occurredAt, properties }: DesktopTelemetryEvent): AnalyticsEvent {
    const { installationId, appVersion, environment } = this.#options;
    return {
      event_type: 2,
      launch_time: occurredAt,
      time: occurredAt,
      ver: '1',
      eid: name,
      did: installationId,
      platform: 'Desktop',
      app_version: appVersion,
      ext: { ...properties, client_event_id: id, ...environment },
    };
  }

  #dropExpired(): void {
    // An event exactly 72 hours old still stays.
    const oldest = Date.now() - maxEventAgeMs;
    this.#events = this.#events.filter(({ occurredAt }) => occurredAt >= oldest);
  }

  #write(): void {
    // Clearing the field lets the next tracked event plan a new write.
    clearTimeout(this.#writeTimer);
    this.#writeTimer = undefined;
    try {
      writeJsonStateFile(this.#options.queuePath, { schema, events: this.#events }, { mode: 0o600, compact: true });
    } catch (error) {
      this.#options.writeDiagnostic('telemetry.state-write-failed', { error: messageOf(error) });
    }
  }
}

function readQueue(path: string): DesktopTelemetryEvent[] {
  try {
    const state: unknown = JSON.parse(readFileSync(path, 'utf8'));
    const isQueue = isRecord(state) && state.schema === schema && Array.isArray(state.events);
    // Events are tested one by one, so a damaged one does not cost the others.
    return isQueue ? (state.events as unknown[]).filter(isTelemetryEvent) : [];
  } catch {
    return []; // none yet, or damaged
  }
}
