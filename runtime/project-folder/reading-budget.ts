/**
 * How much of a project folder is read while everybody waits. Files without content on the disk can claim any size, and a
 * folder may come from anybody.
 */
export class ReadingBudget {
  #bytesLeft = 2 * 1024 ** 3;

  /** False when that would be too much. */
  take(bytes: number): boolean {
    if (bytes > this.#bytesLeft) return false;
    this.#bytesLeft -= bytes;
    return true;
  }
}
