/** The values that share a key, in the order of the first of each. */
export const groupsBy = <Value>(values: readonly Value[], keyOf: (value: Value) => unknown): Value[][] =>
  [...new Set(values.map(keyOf))].map((key) => values.filter((value) => keyOf(value) === key));
