/** Keeps what was used last, as long as all of it fits. */
export class ByteBoundedCache<Value> {
  readonly #maxBytes: number;
  /** The one that was used last stands last. */
  readonly #entries = new Map<string, { value: Value; bytes: number }>();
  #byteLength = 0;

  constructor(maxBytes: number) {
    this.#maxBytes = maxBytes;
  }

  get size(): number {
    return this.#entries.size;
  }

  get byteLength(): number {
    return this.#byteLength;
  }

  get(key: string): Value | undefined {
    const entry = this.#entries.get(key);
    if (!entry) return undefined;
    this.#entries.delete(key);
    this.#entries.set(key, entry);
    return entry.value;
  }

  /** False when it alone would be too much. What stood under the key is gone either way. */
  set(key: string, value: Value, bytes: number): boolean {
    this.delete(key);
    if (bytes > this.#maxBytes) return false;
    for (const oldest of this.#entries.keys()) {
      if (this.#byteLength + bytes <= this.#maxBytes) break;
      this.delete(oldest);
    }
    this.#entries.set(key, { value, bytes });
    this.#byteLength += bytes;
    return true;
  }

  delete(key: string): boolean {
    this.#byteLength -= this.#entries.get(key)?.bytes ?? 0;
    return this.#entries.delete(key);
  }

  clear(): void {
    this.#entries.clear();
    this.#byteLength = 0;
  }
}
