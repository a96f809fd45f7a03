import { cutText, foldWhiteSpace } from '../../../platform/file-names.js';
import { isImageGenerationBrief } from '../../../shared/contracts/image-generation-brief.js';
import { vevaviRequestedKinds } from '../../../shared/contracts/requested-kinds.js';
import {
  type Fields,
  id,
  list,
  number,
  oneOf,
  record,
  text,
  type ValueTest,
  wholeNumber,
  words,
} from '../../../shared/contracts/value-tests.js';
import type { VevaviNodeData } from '../../../shared/contracts/vevavi.js';
import { vevaviTransferLimits } from '../../../shared/contracts/vevavi-transfer-limits.js';
import { isRecord } from '../../../shared/values/is-record.js';
import { isShallow } from '../../../shared/values/is-shallow.js';
import { chosenLength } from '../vevavi/layout/vevavi-node-size.js';
import { validVevaviNodeGenerationSpec } from '../vevavi-agent/vevavi-generation-spec.js';

/** What means something only on the machine and canvas where a card was, or would change how objects behave. */
const vevaviTransferOmittedKeys = new Set([
  ...['__proto__', 'constructor', 'prototype'],
  ...['localPath', 'previewUrl', 'previewText', 'projectFile', 'exportToken'],
  ...['assetRef', 'contentHash', 'version', 'versionFamilyId', 'versionHistory', 'parentItemIds', 'parentItemCount'],
  ...['agentRunId', 'agentToolCallId', 'referenceArtifactItemId', 'imageTransform', 'apiTool'],
  ...['verificationStatus', 'downloadable'],
]);

interface FieldRule {
  test: ValueTest;
  refusal: string;
  /** Brings what a canvas holds into the form that the test accepts. Without it, or when it fails, the field is left out. */
  adapt?: (value: unknown) => unknown;
}

const vevaviContentKinds = [...vevaviRequestedKinds, 'file'];
const vevaviTransferItemKinds = ['image', 'video', 'audio', 'html', 'file'];
const titleLength = 300;
const promptLength = 12_000;
const itemNameLength = 500;
const lengths = { least: 24, most: 10_000 };

const length: FieldRule = {
  test: number(lengths.least, lengths.most),
  refusal: 'Vevavi JSON Node dimensions are invalid',
  adapt: (value) => {
    const chosen = chosenLength(value);
    return chosen && Math.min(lengths.most, Math.max(lengths.least, chosen));
  },
};

const itemSide: ValueTest = wholeNumber(1, 65_536);
const item: ValueTest = record({
  id: id(240),
  name: words(itemNameLength),
  kind: oneOf(...vevaviTransferItemKinds),
});
const hasSides: ValueTest = (value) =>
  isRecord(value) && [value.width, value.height].every((side) => side === undefined || itemSide(side));

const draftFields: Record<string, ValueTest> = {
  requestedKind: oneOf(...vevaviRequestedKinds),
  prompt: text(promptLength),
  generation: validVevaviNodeGenerationSpec,
};

const anyText = text(Number.MAX_SAFE_INTEGER);
const invalidData = 'Vevavi JSON Node data is invalid';

const fieldRules: Readonly<Record<string, FieldRule>> = {
  description: { test: anyText, refusal: 'Vevavi JSON Node description is invalid' },
  eyebrow: { test: anyText, refusal: invalidData },
  badge: { test: anyText, refusal: invalidData },
  prompt: { test: anyText, refusal: invalidData },
  collapsed: { test: oneOf(true, false), refusal: invalidData },
  groupMemberCount: { test: wholeNumber(0, Number.MAX_SAFE_INTEGER), refusal: invalidData },
  width: length,
  height: length,
  resizeMode: { test: oneOf('preserve', 'free'), refusal: 'Vevavi JSON Node resize mode is invalid' },
  generation: {
    test: isImageGenerationBrief,
    refusal: 'Vevavi JSON generation configuration is invalid',
  },
  contentKind: { test: oneOf(...vevaviContentKinds), refusal: 'Vevavi JSON content kind is invalid' },
  draft: {
    test: (value) =>
      isRecord(value) && Object.entries(draftFields).every(([name, test]) => !(name in value) || test(value[name])),
    refusal: 'Vevavi JSON Draft configuration is invalid',
    adapt: (value) =>
      Object.fromEntries(
        Object.entries(isRecord(value) ? value : {})
          .map(([name, part]) => [name, name === 'prompt' ? String(part).slice(0, promptLength) : part] as const)
          .filter(([name, part]) => draftFields[name]?.(part) ?? true),
      ),
  },
  items: {
    test: list((value) => item(value) && hasSides(value), 0, Number.MAX_SAFE_INTEGER),
    refusal: 'Vevavi JSON Node asset is invalid',
    adapt: (value) => (Array.isArray(value) ? value.filter(isRecord).map(fitItem).filter(item) : undefined),
  },
};

/**
 * Prepares data for a file that may be read anywhere. Whatever a canvas holds, `sanitizedVevaviTransferData` takes the
 * result.
 */
export function writeTransferData(data: VevaviNodeData): VevaviNodeData {
  const written = inCurrentForm(withoutLocal(data));
  for (const [name, { test, adapt }] of Object.entries(fieldRules)) {
    if (!(name in written) || test(written[name])) continue;
    const adapted = adapt?.(written[name]);
    if (adapted !== undefined && test(adapted)) written[name] = adapted;
    else delete written[name];
  }
  return { ...written, title: cutText(foldWhiteSpace(String(written.title ?? '')), titleLength) };
}

/** Refuses what no canvas would have written. */
export function sanitizedVevaviTransferData(value: unknown): VevaviNodeData {
  if (!isRecord(value) || !isShallow(value, vevaviTransferLimits.levels)) throw new Error(invalidData);
  const read = inCurrentForm(withoutLocal(value));
  const { title } = read;
  if (typeof title !== 'string' || title.length > titleLength) throw new Error('Vevavi JSON Node title is invalid');
  for (const [name, { test, refusal }] of Object.entries(fieldRules)) {
    if (name in read && !test(read[name])) throw new Error(refusal);
  }
  return { ...read, title: foldWhiteSpace(title) };
}

function withoutLocal(data: object): Fields {
  return JSON.parse(
    JSON.stringify(data, (key, value) => (vevaviTransferOmittedKeys.has(key) ? undefined : value)),
  ) as Fields;
}

/** Early releases had a place for a result where cards have a draft or a kind now. */
function inCurrentForm({ outputSlot: slot, ...data }: Fields): Fields {
  if (!isRecord(slot)) return data;
  const { state, targetKind, filledKind = targetKind } = slot;
  if (state === 'empty') return { ...data, draft: targetKind === undefined ? {} : { requestedKind: targetKind } };
  return { ...data, ...(filledKind !== undefined && { contentKind: filledKind }) };
}

function fitItem({ width, height, ...kept }: Fields): Fields {
  const name = cutText(String(kept.name ?? ''), itemNameLength);
  const sides = itemSide(width) && itemSide(height) && { width, height };
  return { ...kept, name: /\S/.test(name) ? name : String(kept.kind), ...sides };
}
