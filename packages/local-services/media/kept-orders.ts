import { mkdirSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { GenerationOrder } from './generate-media.js';
import type { MediaStore } from './media-store.js';

/** What must outlive the services, so that what was paid for can be made again. */
export interface KeptOrder {
  executionId: string;
  accountId: string;
  /** The one with which it was ordered. */
  key?: string;
  order: GenerationOrder;
  /** What was charged when it was ordered. */
  charged: number;
}

/** Nobody asks for an order that is older. */
const longestKeptMs = 7 * 24 * 60 * 60 * 1_000;
const orderFile = 'order.json';

/**
 * Keeps orders in a folder: services that `npm start` runs end with the window, perhaps in the middle of a film. Each order
 * has a folder of its own, with the files that it works on. Without a folder nothing is kept.
 */
export class KeptOrders {
  readonly #folder: string | undefined;
  readonly #store: MediaStore;

  constructor(folder: string | undefined, store: MediaStore) {
    this.#folder = folder;
    this.#store = store;
    for (const executionId of this.#list()) this.#removeIfOld(executionId);
  }

  keep(kept: KeptOrder): void {
    if (!this.#folder) return;
    const place = join(this.#folder, kept.executionId);
    mkdirSync(place, { mode: 0o700 });
    for (const url of kept.order.sources) {
      const bytes = this.#store.find(url);
      if (bytes) writeFileSync(join(place, nameOf(url)), bytes);
    }
    // Last, as the order counts from here on.
    writeFileSync(join(place, orderFile), JSON.stringify(kept));
  }

  /** The orders that are not known yet: earlier services had them, or others that run beside these. */
  readOthers(isKnown: (executionId: string) => boolean): KeptOrder[] {
    return this.#list().flatMap((executionId) => (isKnown(executionId) ? [] : this.#read(executionId)));
  }

  /** Gives the store the files that the order works on. */
  restoreSources({ executionId, order }: Pick<KeptOrder, 'executionId' | 'order'>): void {
    if (!this.#folder) return;
    for (const url of order.sources) {
      if (this.#store.find(url)) continue;
      const bytes = readIfThere(join(this.#folder, executionId, nameOf(url)));
      if (bytes) this.#store.restore(url, bytes);
    }
  }

  #list(): string[] {
    if (!this.#folder) return [];
    mkdirSync(this.#folder, { recursive: true, mode: 0o700 });
    return readdirSync(this.#folder);
  }

  #read(executionId: string): KeptOrder[] {
    const text = readIfThere(join(this.#folder!, executionId, orderFile));
    try {
      return text ? [JSON.parse(text.toString())] : [];
    } catch {
      return []; // a crash has cut it off, before anybody heard that it was taken
    }
  }

  #removeIfOld(executionId: string): void {
    const place = join(this.#folder!, executionId);
    if (Date.now() - statSync(place).mtimeMs > longestKeptMs) rmSync(place, { recursive: true, force: true });
  }
}

const nameOf = (url: string): string => url.slice(url.lastIndexOf('/') + 1);

function readIfThere(path: string): Buffer | undefined {
  try {
    return readFileSync(path);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return undefined;
    throw error;
  }
}
