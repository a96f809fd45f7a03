/** Very many nodes come in several changes, and stand as if they had come at once. */
export interface ArrivalInParts {
  /** How many come in all. */
  count?: number;
  /** The nodes of the last change: the rows go on below them. */
  earlierNodeIds?: readonly string[];
}
