/** State files are JSON that a crash, an older build or a person may have changed, so nothing in them is taken on trust. */

export type JsonRecord = Record<string, unknown>;

export const isCount = (value: unknown): value is number => Number.isSafeInteger(value) && (value as number) >= 0;

export const isSha256 = (value: unknown): value is string => typeof value === 'string' && /^[a-f0-9]{64}$/.test(value);
