/** Whether a value that came from outside is what its field promises. Limits are left to the services. */
export type FieldTest = (value: unknown) => boolean;
type FieldTests = Readonly<Record<string, FieldTest>>;

/** One for each field, so that none is forgotten. */
export type TestsOf<Fields> = { readonly [Name in keyof Fields]-?: FieldTest };

export const anything: FieldTest = () => true;
export const text: FieldTest = (value) => typeof value === 'string';
export const number: FieldTest = (value) => typeof value === 'number';
export const flag: FieldTest = (value) => typeof value === 'boolean';

export const oneOf =
  (...values: readonly unknown[]): FieldTest =>
  (value) =>
    values.includes(value);

export const optional =
  (test: FieldTest): FieldTest =>
  (value) =>
    value === undefined || test(value);

export const listOf =
  (test: FieldTest): FieldTest =>
  (value) =>
    Array.isArray(value) && value.every(test);

/** May have further members. */
export const record =
  (tests: FieldTests): FieldTest =>
  (value) =>
    typeof value === 'object' && value !== null && !Array.isArray(value) && failingField(value, tests) === undefined;

/** The name of the first field that is not as it should be. */
function failingField(fields: object, tests: FieldTests): string | undefined {
  const values = fields as Record<string, unknown>;
  return Object.keys(tests).find((name) => !tests[name]!(values[name]));
}

/** Gives a check that refuses a request for its first bad field. What has no tests passes. */
export function createFieldCheck(
  kind: 'command' | 'query',
  tests: Readonly<Record<string, FieldTests>>,
): (request: { type: string }) => void {
  const testsOf = new Map(Object.entries(tests));
  return (request) => {
    const field = failingField(request, testsOf.get(request.type) ?? {});
    if (field) throw new Error(`The ${kind} ${request.type} has no valid "${field}"`);
  };
}
