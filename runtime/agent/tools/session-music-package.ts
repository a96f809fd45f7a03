/** The music on this machine, and a conversation that may put it on its canvas. */
export interface SessionMusicPackage {
  /** What the model reads: the tracks, or that there is no music yet. */
  list(query: { query?: string; category?: string; limit?: number }): unknown;
  use(input: MusicTrackUse): { nodeIds: string[] };
}

export interface MusicTrackUse {
  trackId: string;
  /** Without it, the track gets a card of its own. */
  targetNodeId?: string;
  sourceNodeIds?: string[];
}
