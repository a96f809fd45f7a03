/** A command with more of something is refused as a whole, so pages send it in pieces or not at all. */
export const commandLimits = {
  /** Cards to delete, move or copy. More than a canvas has: whatever one does at once is one step of undo. */
  nodes: 10_000,
  relations: 200,
  /** Cards that a group can be made of. */
  groupMembers: 50,
  measurements: 500,
  measuredSize: 8_192,
  libraryVersions: 40,
  libraryMembers: 1_000,
  /** Letters that the user may send to the agent at once. */
  messageLength: 12_000,
  /** Letters of a text card. */
  cardText: 40_000,
  /** Cards that a prompt may refer to. */
  selectedNodes: 40,
  directReferences: 5,
  /** Positions lie between minus and plus this. */
  coordinate: 100_000,
  /** Points that only say where somebody looks or drops something, or where cards of a file lie, may be as far out as this. */
  farthestPoint: 10_000_000,
} as const;
