import { ambrelDesktop } from './ambrel-desktop.js';
import { resourceAddress } from './resource-address.js';

/** What the host serves at once without refusing. */
const parallelLoads = 6;
/** A picture that never answers must not keep its place in the queue. */
const slotMs = 30_000;
const retryDelaysMs = [400, 1_200, 4_000, 12_000];

const waiting = new Set<() => void>();
let loading = 0;

function startNext(): void {
  for (const start of waiting) {
    if (loading >= parallelLoads) return;
    waiting.delete(start);
    start();
  }
}

/** Runs `start` as soon as fewer than six previews load. Answers how to give the place back, taken or not. */
function takeSlot(start: () => void): () => void {
  let giveBack: (() => void) | undefined;
  const begin = () => {
    loading += 1;
    const timer = setTimeout(() => giveBack?.(), slotMs);
    giveBack = () => {
      giveBack = undefined;
      clearTimeout(timer);
      loading -= 1;
      startNext();
    };
    start();
  };
  waiting.add(begin);
  startNext();
  return () => {
    waiting.delete(begin);
    giveBack?.();
  };
}

export interface PreviewState {
  src?: string;
  failed: boolean;
  /** Between two tries, which may be seconds apart: small pictures show the icon of their kind meanwhile. */
  triesAgain?: boolean;
}

/** Loads one item's preview: waits for a slot, retries with growing pauses, and keeps an address as long as it works. */
export class PreviewLoader {
  #state: PreviewState = { failed: false };
  #listener?: () => void;
  #newestAddress?: string;
  #wanted = false;
  #failures = 0;
  #leaveSlot?: () => void;
  #retry?: ReturnType<typeof setTimeout>;

  readonly getState = (): PreviewState => this.#state;

  readonly subscribe = (listener: () => void): (() => void) => {
    this.#listener = listener;
    this.#begin();
    return () => {
      this.#listener = undefined;
      this.#pause();
    };
  };

  update(address: string | undefined, wanted: boolean): void {
    const renewed = address !== this.#newestAddress;
    this.#newestAddress = address;
    this.#wanted = wanted;
    if (renewed && this.#failures > 0 && !this.#state.src) {
      // Every snapshot renews the addresses: what the old one refused, the new one may give.
      clearTimeout(this.#retry);
      this.#retry = undefined;
      this.#failures = 0;
      this.#show({ failed: false });
    }
    if (wanted && address) this.#begin();
    else if (!this.#state.src) this.#pause();
  }

  readonly onLoad = (): void => {
    this.#failures = 0;
    this.#freeSlot();
  };

  readonly onError = (): void => {
    if (!this.#state.src) return;
    this.#freeSlot();
    const delay = retryDelaysMs[this.#failures];
    this.#failures += 1;
    if (delay === undefined) {
      this.#show({ failed: true });
      const details = { tries: this.#failures };
      ambrelDesktop()?.reportClientLog({ level: 'error', event: 'renderer.preview-unavailable', details });
      return;
    }
    this.#show({ failed: false, triesAgain: true });
    this.#retry = setTimeout(() => {
      this.#retry = undefined;
      this.#begin();
    }, delay);
  };

  #begin(): void {
    const idle = !this.#state.src && !this.#state.failed && !this.#leaveSlot && !this.#retry;
    if (!idle || !this.#wanted || !this.#listener || !this.#newestAddress) return;
    this.#leaveSlot = takeSlot(() => this.#show({ src: resourceAddress(this.#newestAddress ?? ''), failed: false }));
  }

  #pause(): void {
    clearTimeout(this.#retry);
    this.#retry = undefined;
    this.#freeSlot();
  }

  #freeSlot(): void {
    const leaveSlot = this.#leaveSlot;
    this.#leaveSlot = undefined;
    leaveSlot?.();
  }

  #show(state: PreviewState): void {
    this.#state = state;
    this.#listener?.();
  }
}
