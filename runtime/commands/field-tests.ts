import { type FieldTests, list, type ValueTest } from '../../shared/contracts/value-tests.js';

export { flag, oneOf, optional, record } from '../../shared/contracts/value-tests.js';

/** One for each field, so that none is forgotten. */
export type TestsOf<Fields> = { readonly [Name in keyof Fields]-?: ValueTest };

// Whether a field is of the kind that was promised. Its limits are left to the services.
export const anything: ValueTest = () => true;
export const text: ValueTest = (value) => typeof value === 'string';
export const number: ValueTest = (value) => typeof value === 'number';
export const listOf = (entry: ValueTest): ValueTest => list(entry, 0, Number.POSITIVE_INFINITY);

/** Gives a check that refuses a request for its first bad field. What has no tests passes. */
export function createFieldCheck(
  kind: 'command' | 'query',
  tests: Readonly<Record<string, FieldTests>>,
): (request: { type: string }) => void {
  const testsOf = new Map(Object.entries(tests));
  return (request) => {
    const values = request as Record<string, unknown>;
    const badField = Object.entries(testsOf.get(request.type) ?? {}).find(([name, test]) => !test(values[name]));
    if (badField) throw new Error(`The ${kind} ${request.type} has no valid "${badField[0]}"`);
  };
}
