import { BrowserGoneError } from '../browser/debugging-pipe.js';

interface Load {
  address: string;
  arrived: boolean;
  resolve(): void;
  reject(error: Error): void;
}

/** Follows the one load that the application waits for, through whatever else the page reports meanwhile. */
export class PageLoad {
  #load: Load | undefined;

  expect(address: string): Promise<void> {
    this.fail(new Error(`Another page took the place of ${this.#load?.address}`));
    const loaded = new Promise<void>((resolve, reject) => {
      this.#load = { address, arrived: false, resolve, reject };
    });
    loaded.catch(() => undefined); // the window may fail to open before anyone waits for its page
    return loaded;
  }

  isExpected(address: string): boolean {
    return this.#load?.address === address;
  }

  documentArrived(): void {
    if (this.#load) this.#load.arrived = true;
  }

  documentComplete(): void {
    if (!this.#load?.arrived) return; // it was the document before
    this.#load.resolve();
    this.#load = undefined;
  }

  fail(error: Error = new BrowserGoneError()): void {
    this.#load?.reject(error);
    this.#load = undefined;
  }
}
