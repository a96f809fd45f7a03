export const MODEL_CATALOG_REFRESH_INTERVAL_MS = 300_000;
/** The waits after each failure in a row; the last one repeats. */
export const MODEL_CATALOG_RETRY_DELAYS_MS: readonly number[] = [1_000, 2_000, 5_000, 10_000, 30_000];

export interface ModelCatalogRefreshOptions {
  refresh(): Promise<unknown>;
  /** What it throws counts as a failed refresh. */
  onSuccess?: () => void;
  onFailure?: (error: unknown, retryDelayMs: number) => void;
  refreshIntervalMs?: number;
  retryDelaysMs?: readonly number[];
}

/** Keeps the model catalog fresh, with one refresh at a time. */
export class ModelCatalogRefreshScheduler {
  readonly #options: ModelCatalogRefreshOptions;
  #started = false;
  #underWay: Promise<boolean> | undefined;
  #timer: NodeJS.Timeout | undefined;
  #failures = 0;

  constructor(options: ModelCatalogRefreshOptions) {
    this.#options = options;
  }

  async start(): Promise<boolean> {
    if (this.#started) return this.#underWay ?? false;
    this.#started = true;
    return this.trigger();
  }

  /** Refreshes now, or joins the refresh under way. True after a successful one. */
  async trigger(): Promise<boolean> {
    if (!this.#started) return false;
    clearTimeout(this.#timer);
    this.#underWay ??= this.#refresh().finally(() => {
      this.#underWay = undefined;
    });
    return this.#underWay;
  }

  /** A refresh under way still ends, but no other follows. */
  stop(): void {
    this.#started = false;
    clearTimeout(this.#timer);
  }

  async #refresh(): Promise<boolean> {
    const { refresh, onSuccess, onFailure, refreshIntervalMs = MODEL_CATALOG_REFRESH_INTERVAL_MS } = this.#options;
    try {
      await refresh();
      this.#failures = 0;
      onSuccess?.();
      this.#schedule(refreshIntervalMs);
      return true;
    } catch (error) {
      const delayMs = this.#nextRetryDelayMs();
      this.#schedule(delayMs);
      onFailure?.(error, delayMs);
      return false;
    }
  }

  #nextRetryDelayMs(): number {
    const { retryDelaysMs } = this.#options;
    const delays = retryDelaysMs?.length ? retryDelaysMs : MODEL_CATALOG_RETRY_DELAYS_MS;
    const delayMs = delays[Math.min(this.#failures, delays.length - 1)] ?? MODEL_CATALOG_REFRESH_INTERVAL_MS;
    this.#failures += 1;
    return delayMs;
  }

  #schedule(delayMs: number): void {
    if (!this.#started) return;
    this.#timer = setTimeout(() => this.trigger(), delayMs).unref();
  }
}
