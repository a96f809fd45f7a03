/** Cuts the values into lists of at most that many, in order and without repeated ones. */
export function inChunks<Value>(values: readonly Value[], size: number): Value[][] {
  const distinct = [...new Set(values)];
  return Array.from({ length: Math.ceil(distinct.length / size) }, (_, index) =>
    distinct.slice(index * size, (index + 1) * size),
  );
}
