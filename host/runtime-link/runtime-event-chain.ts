import type { AppSnapshot, AppSnapshotDelta } from '../../shared/contracts/application.js';
import type { DesktopLogLevel } from '../../shared/contracts/desktop.js';
import type { RuntimeEvent } from '../../shared/contracts/runtime-messages.js';
import { messageOf } from '../../shared/values/message-of.js';

export interface RuntimeEventDelivery {
  eventSink(event: RuntimeEvent): void;
  prepareSnapshot(snapshot: AppSnapshot): Promise<AppSnapshot>;
  prepareSnapshotDelta(delta: AppSnapshotDelta): Promise<AppSnapshotDelta>;
  writeLog(level: DesktopLogLevel, event: string, details?: unknown): void;
}

/** Delivers events one by one: an event that needs no preparation must not overtake one that is still prepared. */
export class RuntimeEventChain {
  readonly #delivery: RuntimeEventDelivery;
  #last: Promise<void> = Promise.resolve();

  constructor(delivery: RuntimeEventDelivery) {
    this.#delivery = delivery;
  }

  append(event: RuntimeEvent): void {
    this.#last = this.#last.then(() => this.#deliver(event));
  }

  /**
   * Prepares the snapshot that one page has asked for. Later events wait until it is on its way: the page would lay it over
   * them, and it does not hold what they tell.
   */
  prepareAnswer(snapshot: AppSnapshot): Promise<AppSnapshot> {
    const prepared = this.#last.then(() => this.#delivery.prepareSnapshot(snapshot));
    this.#last = prepared.then(
      () => new Promise<void>((resolve) => setImmediate(resolve)),
      () => {}, // Whoever asked hears of it.
    );
    return prepared;
  }

  /** Settles when every event so far has reached the sink or was dropped; later ones do not count. Never rejects. */
  delivered(): Promise<void> {
    return this.#last;
  }

  async #deliver(event: RuntimeEvent): Promise<void> {
    try {
      this.#delivery.eventSink(await this.#prepare(event));
    } catch (error) {
      // Dropped: without its preparation the event could show the user's paths to a page, and the next one must go on.
      this.#report(event, messageOf(error));
    }
  }

  async #prepare(event: RuntimeEvent): Promise<RuntimeEvent> {
    switch (event.type) {
      case 'snapshot.changed':
        return { ...event, snapshot: await this.#delivery.prepareSnapshot(event.snapshot) };
      case 'snapshot.delta':
        return { ...event, delta: await this.#delivery.prepareSnapshotDelta(event.delta) };
      default:
        return event;
    }
  }

  #report(event: RuntimeEvent, message: string): void {
    const { writeLog } = this.#delivery;
    if (event.type === 'snapshot.changed') console.error(`[Asset grants] ${message}`);
    else if (event.type === 'snapshot.delta') {
      writeLog('error', 'snapshot.delta-preparation-failed', { message, domain: event.delta?.domain });
    } else {
      writeLog('error', 'runtime.event-delivery-failed', { message, type: event.type });
    }
  }
}
