/*
 * Compares two JSON values for deep equality, except that a legacy asset version id may stand for
 * a current one. A single pair of maps goes through the whole comparison, so a pairing found in
 * one place binds all later ones. Stored tool results are compared by their details alone.
 */
import { isRecord } from '../../../shared/values/is-record.js';

const currentId = /^version\.[0-9a-f]{32}$/;
const legacyId = /^legacy\.version\.[0-9a-f]{32}$/;

/** Which legacy id stands for which current one, in both directions. One id never stands for two. */
interface Aliases {
  currentByLegacy: Map<string, string>;
  legacyByCurrent: Map<string, string>;
}

/** Versions of assets once had other ids. Results that were stored then count as the same with the new ids in them. */
export function equivalentJsonWithLegacyAssetVersionAliases(left: unknown, right: unknown): boolean {
  return isEquivalent(left, right, { currentByLegacy: new Map(), legacyByCurrent: new Map() });
}

export function equivalentLegacyNormalizedPiToolResult(stored: unknown, recovered: unknown): boolean {
  if (!isRecord(stored) || !isRecord(recovered)) return false;
  const [left, right] = [stored.details, recovered.details];
  return isObject(left) && isObject(right) && equivalentJsonWithLegacyAssetVersionAliases(left, right);
}

function isEquivalent(left: unknown, right: unknown, aliases: Aliases): boolean {
  if (left === right) return true;
  if (typeof left === 'string' && typeof right === 'string') return isAlias(left, right, aliases);
  // Order and length count for arrays, and an array never equals a plain object.
  if (Array.isArray(left) || Array.isArray(right)) {
    if (!Array.isArray(left) || !Array.isArray(right) || left.length !== right.length) return false;
    return left.every((item, at) => isEquivalent(item, right[at], aliases));
  }
  if (!isRecord(left) || !isRecord(right)) return false;
  // The order of names does not matter: equal counts, with each left name present on the right,
  // mean the same set.
  const names = Object.keys(left);
  return (
    names.length === Object.keys(right).length &&
    names.every((name) => Object.hasOwn(right, name) && isEquivalent(left[name], right[name], aliases))
  );
}

function isAlias(left: string, right: string, { currentByLegacy, legacyByCurrent }: Aliases): boolean {
  // The legacy id may be on either side.
  const [legacy, current] = legacyId.test(left) ? [left, right] : [right, left];
  if (!legacyId.test(legacy) || !currentId.test(current)) return false;
  // Looked up before the maps are written. With L1 paired to C1, a later L1 against C2 finds C1
  // and fails, as does L2 against C1.
  const isFree =
    (currentByLegacy.get(legacy) ?? current) === current && (legacyByCurrent.get(current) ?? legacy) === legacy;
  currentByLegacy.set(legacy, current);
  legacyByCurrent.set(current, legacy);
  return isFree;
}

function isObject(value: unknown): value is object {
  return typeof value === 'object' && value !== null;
}
