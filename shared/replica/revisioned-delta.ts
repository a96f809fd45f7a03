/** Where the receiver stands, and what the delta continues. */
export interface StreamGap {
  expectedStreamId?: string;
  receivedStreamId: string;
  expectedRevision?: number;
  receivedRevision: number;
}

/**
 * The receiver's copy is stale and needs a fresh snapshot. An error without a class of its own, on the other hand, means
 * that the sender broke the contract.
 */
export abstract class StreamGapError extends Error implements StreamGap {
  readonly expectedStreamId?: string;
  readonly receivedStreamId: string;
  readonly expectedRevision?: number;
  readonly receivedRevision: number;

  /** `owner` names whose stream it is, where there is one for each. */
  constructor(stream: string, gap: StreamGap, owner = '') {
    const [what, expected, received] =
      gap.expectedStreamId === gap.receivedStreamId
        ? ['revision gap', gap.expectedRevision ?? 'none', gap.receivedRevision]
        : ['stream changed', gap.expectedStreamId || 'none', gap.receivedStreamId];
    super(`${stream} delta ${what}: ${owner}expected ${expected}, received ${received}`);
    this.expectedStreamId = gap.expectedStreamId;
    this.receivedStreamId = gap.receivedStreamId;
    this.expectedRevision = gap.expectedRevision;
    this.receivedRevision = gap.receivedRevision;
  }
}

/** Every stream counts from 0 and advances by exactly one. */
export function advancesByOne({ fromRevision, toRevision }: { fromRevision: number; toRevision: number }): boolean {
  return Number.isSafeInteger(fromRevision) && fromRevision >= 0 && toRevision === fromRevision + 1;
}

/** What a delta is to a receiver at the given place: applied already, the next one, or behind a gap. */
export function placeDelta(
  streamId: string | undefined,
  revision: number | undefined,
  delta: { streamId: string; fromRevision: number; toRevision: number },
): 'applied' | 'next' | StreamGap {
  if (streamId === delta.streamId && revision === delta.toRevision) return 'applied';
  if (streamId === delta.streamId && revision === delta.fromRevision) return 'next';
  return {
    expectedStreamId: streamId,
    receivedStreamId: delta.streamId,
    expectedRevision: revision,
    receivedRevision: delta.fromRevision,
  };
}

export function isId(value: string | undefined): value is string {
  return value !== undefined && value.trim() !== '';
}
