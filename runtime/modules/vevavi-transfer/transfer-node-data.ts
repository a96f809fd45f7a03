/*
 * Brings the data of a card into the form that files carry, and takes it back from there. Both
 * directions begin alike: members that stay local are dropped, and the older `outputSlot` is
 * turned into a draft or a content kind. After that, each member is held against the same table of
 * tests. Writing is lenient, since it adapts a value that fails or leaves it out, while reading
 * throws at the first one that fails. The title is handled apart from the table in both.
 */
import { cutText, foldWhiteSpace } from '../../../platform/file-names.js';
import {
  cardItem,
  cardLengths,
  cardMembers,
  cardTitleLength,
  draftMembers,
  draftPromptLength,
  isItemSide,
  itemNameLength,
  membersLeftOut,
} from '../../../shared/contracts/card-data.js';
import type { Fields, ValueTest } from '../../../shared/contracts/value-tests.js';
import type { VevaviNodeData } from '../../../shared/contracts/vevavi.js';
import { vevaviTransferLimits } from '../../../shared/contracts/vevavi-transfer-limits.js';
import { isRecord } from '../../../shared/values/is-record.js';
import { isShallow } from '../../../shared/values/is-shallow.js';
import { chosenLength } from '../vevavi/layout/vevavi-node-size.js';

/** Members that stay here, and those that would change how objects behave. */
const leftOut = new Set([...membersLeftOut('for any machine'), '__proto__', 'constructor', 'prototype']);

const invalidData = 'Vevavi JSON Node data is invalid';
const invalidSize = 'Vevavi JSON Node dimensions are invalid';
/**
 * A member without an entry here is refused with `invalidData`.
 */
const refusals: { readonly [Member in keyof VevaviNodeData]?: string } = {
  description: 'Vevavi JSON Node description is invalid',
  width: invalidSize,
  height: invalidSize,
  resizeMode: 'Vevavi JSON Node resize mode is invalid',
  generation: 'Vevavi JSON generation configuration is invalid',
  contentKind: 'Vevavi JSON content kind is invalid',
  draft: 'Vevavi JSON Draft configuration is invalid',
  items: 'Vevavi JSON Node asset is invalid',
};

/** The title has rules of its own. */
const members = Object.entries(cardMembers).flatMap(([name, { test, reach }]) =>
  reach === 'anywhere' && name !== 'title' ? [{ name: name as keyof VevaviNodeData, test }] : [],
);

/**
 * A falsy result is handed back unclamped, so that a missing length is not raised to the least
 * one.
 */
const fitLength = (value: unknown) => {
  const chosen = chosenLength(value);
  return chosen && Math.min(cardLengths.most, Math.max(cardLengths.least, chosen));
};
/** Bring what a canvas holds into the form that files have. What has none, or fails all the same, is left out. */
const adapters: { readonly [Member in keyof VevaviNodeData]?: (value: unknown) => unknown } = {
  width: fitLength,
  height: fitLength,
  draft: fitDraft,
  // Items are judged one by one: one that still fails after fitting is dropped, and the others
  // stay.
  items: (value) => (Array.isArray(value) ? value.filter(isRecord).map(fitItem).filter(cardItem) : undefined),
};

/**
 * Prepares data for a file that may be read anywhere. Whatever a canvas holds, `sanitizedVevaviTransferData` takes the
 * result.
 */
export function writeTransferData(data: VevaviNodeData): VevaviNodeData {
  // The trip through JSON yields a deep copy, so the assignments and deletions below do not touch
  // what the canvas holds.
  const written = inCurrentForm(withoutLocal(data));
  for (const { name, test } of members) {
    if (!(name in written) || test(written[name])) continue;
    // Adapters run just on values that failed as they are. A member without an adapter gives
    // undefined here and is deleted.
    const adapted = adapters[name]?.(written[name]);
    if (adapted !== undefined && test(adapted)) written[name] = adapted;
    else delete written[name];
  }
  return { ...written, title: cutText(foldWhiteSpace(String(written.title ?? '')), cardTitleLength) };
}

/** Refuses what no canvas would have written. */
export function sanitizedVevaviTransferData(value: unknown): VevaviNodeData {
  // The depth is checked before `withoutLocal` walks the whole value recursively.
  if (!isRecord(value) || !isShallow(value, vevaviTransferLimits.levels)) throw new Error(invalidData);
  // The older form is converted before the tests, so a draft or kind that comes out of it is
  // tested like one that was written directly.
  const read = inCurrentForm(withoutLocal(value));
  const { title } = read;
  if (!cardMembers.title.test(title)) throw new Error('Vevavi JSON Node title is invalid');
  for (const { name, test } of members) {
    if (name in read && !test(read[name])) throw new Error(refusals[name] ?? invalidData);
  }
  return { ...read, title: foldWhiteSpace(title) };
}

/**
 * The replacer is called for members at every depth, so these names vanish from nested objects
 * too. JSON itself also drops members that are undefined.
 */
function withoutLocal(data: object): Fields {
  return JSON.parse(JSON.stringify(data, (key, value) => (leftOut.has(key) ? undefined : value))) as Fields;
}

/** Early releases had a place for a result where cards have a draft or a kind now. */
function inCurrentForm({ outputSlot: slot, ...data }: Fields): Fields {
  if (!isRecord(slot)) return data;
  // With `targetKind` 'image', the state 'empty' gives `draft: { requestedKind: 'image' }`.
  // Another state gives `contentKind: 'image'`, unless `filledKind` names a different kind.
  const { state, targetKind, filledKind = targetKind } = slot;
  if (state === 'empty') return { ...data, draft: targetKind === undefined ? {} : { requestedKind: targetKind } };
  return { ...data, ...(filledKind !== undefined && { contentKind: filledKind }) };
}

/**
 * Anything but a record becomes an empty draft. An overlong prompt is cut, and a part that fails
 * its own test is dropped; parts without a test stay, and the caller then tests the draft as a
 * whole.
 */
function fitDraft(draft: unknown): Fields {
  // In a Map, a part called `toString` finds no test, whereas a plain object would hand out an
  // inherited function.
  const tests = new Map<string, ValueTest>(Object.entries(draftMembers).map(([name, { test }]) => [name, test]));
  return Object.fromEntries(
    Object.entries(isRecord(draft) ? draft : {})
      .map(([name, part]) => [name, name === 'prompt' ? String(part).slice(0, draftPromptLength) : part] as const)
      .filter(([name, part]) => tests.get(name)?.(part) ?? true),
  );
}

function fitItem({ width, height, ...kept }: Fields): Fields {
  const name = cutText(String(kept.name ?? ''), itemNameLength);
  // Width and height stay together or go together: if one is unfit, `sides` is false, and
  // spreading that adds nothing.
  const sides = isItemSide(width) && isItemSide(height) && { width, height };
  return { ...kept, name: /\S/.test(name) ? name : String(kept.kind), ...sides };
}
