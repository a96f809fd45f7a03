/** Very many nodes come in several changes, and stand as if they had come at once. */
export interface ArrivalInParts {
  /** How many come in all. */
  count?: number;
  /** The nodes of the last change: the rows go on below them. */
  earlierNodeIds?: readonly string[];
}

/** What results of one work come from. */
export interface ResultOrigin {
  sourceNodeIds: readonly string[];
  /** The card that has the first result. */
  firstNodeId?: string;
  /** Set when the user has ordered them at that card. */
  isOfCard?: boolean;
}
