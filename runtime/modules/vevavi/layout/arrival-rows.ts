/** Very many nodes come in several changes, and stand as if they had come at once. */
export interface ArrivalInParts {
  /** How many come in all. */
  count?: number;
  /** The nodes of the last change: the rows go on below them. */
  earlierNodeIds?: readonly string[];
}

/** A few in each row, and more where there are very many: a single row would show the whole canvas too small to read. */
export function arrivalRowLength(count: number): number {
  return Math.max(4, Math.ceil(Math.sqrt(count)));
}
