import { characterStart, standardOutputBytes } from './truncate-head.js';

/** Keeps the end of a command's output, which tells how it went, however much the command writes. */
export class OutputTail {
  #chunks: Uint8Array[] = [];
  #keptBytes = 0;
  #droppedBytes = 0;

  push(data: Uint8Array): void {
    this.#chunks.push(data.slice());
    this.#keptBytes += data.length;
    // Joined only now and then, so that many small pieces cost no more than a few large ones.
    if (this.#keptBytes > 4 * standardOutputBytes) this.#shorten();
  }

  text(): string {
    this.#shorten();
    const text = Buffer.concat(this.#chunks).toString().trimEnd();
    return this.#droppedBytes > 0 ? `[${this.#droppedBytes} bytes before this are left out]\n${text}` : text;
  }

  #shorten(): void {
    const all = Buffer.concat(this.#chunks);
    const start = all.length > standardOutputBytes ? characterStart(all, all.length - standardOutputBytes) : 0;
    this.#chunks = [all.subarray(start)];
    this.#keptBytes = all.length - start;
    this.#droppedBytes += start;
  }
}
