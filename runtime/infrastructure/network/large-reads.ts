import type { OnReadOpts, Socket } from 'node:net';
import type { Writable } from 'node:stream';

const bufferBytes = 256 * 1024;
const bufferCount = 4;

/**
 * Passes on what a connection gives. A pipe takes a new small buffer for each read; a few large ones, used again and again,
 * make long downloads several times as fast.
 */
export class LargeReads {
  /** The reader that the connection gets. */
  readonly onread: OnReadOpts;
  #source?: Socket;

  constructor(target: Writable) {
    const free = Array.from({ length: bufferCount }, (): Buffer => Buffer.allocUnsafeSlow(bufferBytes));
    this.onread = {
      // Asked for right after each call of `callback`, also when that has stopped the source. So there must always be one:
      // the next read would otherwise go into a buffer that is still being written.
      buffer: () => free.pop()!,
      callback: (length, buffer) => {
        target.write((buffer as Buffer).subarray(0, length), () => {
          free.push(buffer as Buffer);
          // The source has stopped when the last one was taken.
          if (free.length === 1) this.#source?.resume();
        });
        return free.length > 1;
      },
    };
  }

  start(source: Socket): void {
    this.#source = source;
    source.resume();
  }
}
