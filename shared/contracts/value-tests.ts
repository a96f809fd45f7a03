import { isRecord } from '../values/is-record.js';

export type ValueTest = (value: unknown) => boolean;
export type FieldTests = Readonly<Record<string, ValueTest>>;
export type Fields = Record<string, unknown>;

/** Small tests from which commands are described. They look at what pages send, so nothing is sure. */
export interface Test<T> {
  (value: unknown): value is T;
  /** Whether the value is of the right kind, whatever its limits. */
  readonly kind: ValueTest;
}

/** What passes the test. */
export type ValueOf<T extends ValueTest> = T extends (value: unknown) => value is infer Value ? Value : unknown;
type OptionalName<Fields extends FieldTests> = {
  [Name in keyof Fields]: unknown extends ValueOf<Fields[Name]>
    ? never
    : undefined extends ValueOf<Fields[Name]>
      ? Name
      : never;
}[keyof Fields];

/** The record whose fields pass these tests. */
export type ValuesOf<Fields extends FieldTests> = Flat<
  { -readonly [Name in Exclude<keyof Fields, OptionalName<Fields>>]: ValueOf<Fields[Name]> } & {
    -readonly [Name in OptionalName<Fields>]?: Exclude<ValueOf<Fields[Name]>, undefined>;
  }
>;
type Flat<T> = { [Name in keyof T]: T[Name] };

export const kindOf = (test: ValueTest): ValueTest => (test as Partial<Test<unknown>>).kind ?? test;

const test = <T>(isWithinLimits: ValueTest, kind: ValueTest = isWithinLimits): Test<T> =>
  Object.assign((value: unknown): value is T => isWithinLimits(value), { kind });

const isString = (value: unknown) => typeof value === 'string';
const isNumber = (value: unknown) => typeof value === 'number';

export const anything = test<unknown>(() => true);
export const absent = test<undefined>((value) => value === undefined);
/** Null is a value and has to pass the test. */
export const optional = <T extends ValueTest>(present: T) => {
  const unless = (inner: ValueTest) => (value: unknown) => value === undefined || inner(value);
  return test<ValueOf<T> | undefined>(unless(present), unless(kindOf(present)));
};
export const oneOf = <const Values extends readonly unknown[]>(...values: Values) =>
  test<Values[number]>((value) => values.includes(value));
export const flag = test<boolean>((value) => typeof value === 'boolean');

export const text = (most = Number.POSITIVE_INFINITY) =>
  test<string>((value) => typeof value === 'string' && value.length <= most, isString);
/** A text that says something. */
export const words = (most: number) =>
  test<string>((value) => typeof value === 'string' && value.length <= most && /\S/.test(value), isString);
/** White space counts, and is never removed: the runtime compares ids as they are. */
export const id = (most = 200) =>
  test<string>((value) => typeof value === 'string' && value.length > 0 && value.length <= most, isString);
export const matching = (pattern: RegExp) =>
  test<string>((value) => typeof value === 'string' && pattern.test(value), isString);

export const number = (least = -Number.MAX_VALUE, most = Number.MAX_VALUE) =>
  test<number>((value) => typeof value === 'number' && value >= least && value <= most, isNumber);
export const wholeNumber = (least: number, most = Number.MAX_SAFE_INTEGER) =>
  test<number>((value) => Number.isSafeInteger(value) && number(least, most)(value), isNumber);

export const list = <T extends ValueTest>(entry: T, least = 0, most = Number.POSITIVE_INFINITY) => {
  const entryKind = kindOf(entry);
  return test<ValueOf<T>[]>(
    (value) =>
      Array.isArray(value) && value.length >= least && value.length <= most && value.every((each) => entry(each)),
    (value) => Array.isArray(value) && value.every((each) => entryKind(each)),
  );
};
export const ids = (least: number, most: number) => list(id(), least, most);
export const distinctIds = (most: number) => {
  const between = list(id(240), 1, most);
  return within(between, (value) => new Set(value).size === value.length);
};

/** A record whose named fields pass their tests. It may have further ones. */
export const record = <Fields extends FieldTests>(fields: Fields) => {
  const passes = (tests: readonly [string, ValueTest][]) => (value: unknown) =>
    isRecord(value) && tests.every(([name, field]) => field(value[name]));
  const limits = Object.entries(fields);
  return test<ValuesOf<Fields>>(passes(limits), passes(limits.map(([name, field]) => [name, kindOf(field)])));
};
export const exactRecord = <Fields extends FieldTests>(fields: Fields) => {
  const named = record(fields);
  return test<ValuesOf<Fields>>(
    (value) => named(value) && Object.keys(value).every((name) => Object.hasOwn(fields, name)),
    named.kind,
  );
};
export const anyOf = <Tests extends readonly ValueTest[]>(...tests: Tests) =>
  test<ValueOf<Tests[number]>>(
    (value) => tests.some((each) => each(value)),
    (value) => tests.some((each) => kindOf(each)(value)),
  );

/** Adds a test of what the parts of a value say about one another. */
export const within = <T>(whole: Test<T>, fits: (value: T) => boolean): Test<T> =>
  test<T>((value) => whole(value) && fits(value), whole.kind);

/** Makes a test that names only what matters stand for the whole type: all of the value is a T. */
export const shaped = <T>(partial: ValueTest): Test<T> => test<T>(partial, kindOf(partial));

/** Tests a record that the type describes: each of its members is named, so that a new one is thought of here. */
export const membersOf = <T>(members: { readonly [Name in keyof Required<T>]: ValueTest }): Test<T> =>
  shaped<T>(record(members));

/** A service has words of its own for such a value, so that in the runtime only `kind` is asked before. */
export const leftToService = <T>(limits: Test<T>, kind: ValueTest = anything): Test<T> => test<T>(limits, kind);
