/** Above these the host refuses a command as a whole, so larger ones are sent in pieces or not at all. */
export const hostLimits = {
  /** Cards to delete, move or copy. */
  nodes: 100,
  relations: 200,
  measurements: 500,
  measuredSize: 8_192,
  libraryVersions: 40,
  libraryMembers: 1_000,
  /** Letters that the user may send to the agent at once. */
  messageLength: 12_000,
  /** Cards that a prompt may refer to. */
  selectedNodes: 40,
  directReferences: 5,
  transformSize: 8_192,
  /** Positions lie between minus and plus this. */
  coordinate: 100_000,
} as const;

/** In order and without repeated values. */
export function inChunks<Value>(values: readonly Value[], size: number): Value[][] {
  const distinct = [...new Set(values)];
  return Array.from({ length: Math.ceil(distinct.length / size) }, (_, index) =>
    distinct.slice(index * size, (index + 1) * size),
  );
}
