import { isRecord } from '../values/is-record.js';
/** Small tests from which the rules for commands are put together. They look at what pages send, so nothing is sure. */
export type ValueTest = (value: unknown) => boolean;
export type FieldTests = Readonly<Record<string, ValueTest>>;

export type Fields = Record<string, unknown>;

export const absent: ValueTest = (value) => value === undefined;
/** Null is a value and has to pass the test. */
export const optional =
  (test: ValueTest): ValueTest =>
  (value) =>
    value === undefined || test(value);
export const oneOf =
  (...values: readonly unknown[]): ValueTest =>
  (value) =>
    values.includes(value);
export const flag: ValueTest = (value) => typeof value === 'boolean';

export const text =
  (most: number): ValueTest =>
  (value) =>
    typeof value === 'string' && value.length <= most;
/** A text that says something. */
export const words =
  (most: number): ValueTest =>
  (value) =>
    typeof value === 'string' && value.length <= most && /\S/.test(value);
/** White space counts, and is never removed: the runtime compares ids as they are. */
export const id =
  (most = 200): ValueTest =>
  (value) =>
    typeof value === 'string' && value.length > 0 && value.length <= most;
export const matching =
  (pattern: RegExp): ValueTest =>
  (value) =>
    typeof value === 'string' && pattern.test(value);

export const number =
  (least = -Number.MAX_VALUE, most = Number.MAX_VALUE): ValueTest =>
  (value) =>
    typeof value === 'number' && value >= least && value <= most;
export const wholeNumber =
  (least: number, most = Number.MAX_SAFE_INTEGER): ValueTest =>
  (value) =>
    Number.isSafeInteger(value) && number(least, most)(value);

export const list =
  (entry: ValueTest, least: number, most: number): ValueTest =>
  (value) =>
    Array.isArray(value) && value.length >= least && value.length <= most && value.every(entry);
export const ids = (least: number, most: number): ValueTest => list(id(), least, most);
export const distinctIds = (most: number): ValueTest => {
  const between = list(id(240), 1, most);
  return (value) => between(value) && new Set(value as string[]).size === (value as string[]).length;
};

/** A record whose named fields pass their tests. It may have further ones. */
export const record =
  (fields: FieldTests): ValueTest =>
  (value) =>
    isRecord(value) && Object.entries(fields).every(([name, test]) => test(value[name]));
export const exactRecord = (fields: FieldTests): ValueTest => {
  const named = record(fields);
  return (value) => named(value) && Object.keys(value as Fields).every((name) => Object.hasOwn(fields, name));
};
export const anyOf =
  (...tests: readonly ValueTest[]): ValueTest =>
  (value) =>
    tests.some((test) => test(value));
