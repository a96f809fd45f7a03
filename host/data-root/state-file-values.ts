/** State files are JSON that a crash, an older build or a person may have changed, so nothing in them is taken on trust. */

export type JsonRecord = Record<string, unknown>;

export const isCount = (value: unknown): value is number => Number.isSafeInteger(value) && (value as number) >= 0;
