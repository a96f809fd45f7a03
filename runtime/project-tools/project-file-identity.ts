import type { BigIntStats } from 'node:fs';

export const projectFileIdentityFields = ['dev', 'ino', 'size', 'mode', 'mtimeNs', 'ctimeNs'] as const;

/**
 * What tells a file from another one, and from itself after a change. In decimal digits, because the numbers are longer
 * than JSON can hold and tasks keep them.
 */
export type PersistedProjectFileIdentity = Record<(typeof projectFileIdentityFields)[number], string>;

export function projectFileIdentity(status: BigIntStats): PersistedProjectFileIdentity {
  return Object.fromEntries(
    projectFileIdentityFields.map((field) => [field, String(status[field])]),
  ) as PersistedProjectFileIdentity;
}

/** Two missing files are the same. */
export function isSameProjectFile(left?: PersistedProjectFileIdentity, right?: PersistedProjectFileIdentity): boolean {
  if (!left || !right) return left === right;
  return projectFileIdentityFields.every((field) => left[field] === right[field]);
}
