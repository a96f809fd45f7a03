export interface Lease {
  leaseToken: string | null;
  leaseOwner: string | null;
  leaseExpiresAtMs: number | null;
}

/** An item of a task as the scheduler of schema 4 left it. */
export interface LegacyTaskItem extends Lease {
  status: string;
  attempt: number;
  resourceKeysJson: string | null;
}

export interface LegacyToolReceipt extends Lease {
  attempt: number;
  phase: string;
  fenceGeneration: number;
}

export type UnprovenReason =
  | 'receipt_attempt_mismatch'
  | 'receipt_requires_attention'
  | 'orphan_resource_lease'
  | 'running_lease_identity_mismatch';

/**
 * Why it cannot be told who worked on the item, or `undefined` when it is certain. Whoever went on with an uncertain one
 * might do its work, and pay for it, a second time.
 */
export function unprovenReason(
  item: LegacyTaskItem,
  resourceLeases: readonly (Lease & { resourceKey: string })[],
  receipt: LegacyToolReceipt | undefined,
): UnprovenReason | undefined {
  if (receipt && receipt.attempt !== item.attempt) return 'receipt_attempt_mismatch';
  if (receipt?.phase === 'needs_attention') return 'receipt_requires_attention';
  if (item.status !== 'running') return resourceLeases.length ? 'orphan_resource_lease' : undefined;
  const isProven =
    item.attempt >= 1 &&
    holdsExactly(
      item.resourceKeysJson,
      resourceLeases.map(({ resourceKey }) => resourceKey),
    ) &&
    resourceLeases.every((lease) => isSameLease(lease, item)) &&
    (!receipt || (isSameLease(receipt, item) && receipt.fenceGeneration >= 1));
  return isProven ? undefined : 'running_lease_identity_mismatch';
}

const isSameLease = (left: Lease, right: Lease) =>
  left.leaseToken === right.leaseToken &&
  left.leaseOwner === right.leaseOwner &&
  left.leaseExpiresAtMs === right.leaseExpiresAtMs;

function holdsExactly(keysJson: string | null, leasedKeys: readonly string[]): boolean {
  let keys: unknown;
  try {
    keys = JSON.parse(keysJson ?? 'null');
  } catch {
    return false;
  }
  return (
    Array.isArray(keys) &&
    keys.every((key) => typeof key === 'string' && key !== '') &&
    new Set(keys).size === keys.length &&
    JSON.stringify(keys.toSorted()) === JSON.stringify(leasedKeys.toSorted())
  );
}
