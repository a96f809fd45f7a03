/** In order and without repeated values. */
export function inChunks<Value>(values: readonly Value[], size: number): Value[][] {
  const distinct = [...new Set(values)];
  return Array.from({ length: Math.ceil(distinct.length / size) }, (_, index) =>
    distinct.slice(index * size, (index + 1) * size),
  );
}
