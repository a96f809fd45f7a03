import { vevaviGenerationAspectRatios } from '../../../shared/contracts/image-generation-brief.js';
import type { VevaviNodeGenerationSpec } from '../../../shared/contracts/vevavi.js';
import { isRecord } from '../../../shared/values/is-record.js';

const generatedKinds: ReadonlySet<unknown> = new Set<VevaviNodeGenerationSpec['kind']>(['text', 'image', 'video']);
const aspectRatios: ReadonlySet<unknown> = new Set(vevaviGenerationAspectRatios);
const resolutions: ReadonlySet<unknown> = new Set(['1K', '2K', '4K', '720p', '1080p']);

/** Settings of a draft, which also come from agents and from files that were made elsewhere. */
export function validVevaviNodeGenerationSpec(value: unknown): value is VevaviNodeGenerationSpec {
  if (!isRecord(value)) return false;
  const { kind, model, aspectRatio, resolution, durationSeconds, parameters } = value;
  return (
    generatedKinds.has(kind) &&
    (model === undefined || (isText(model, 200) && model.trim() !== '')) &&
    (aspectRatio === undefined || aspectRatios.has(aspectRatio)) &&
    (resolution === undefined || resolutions.has(resolution)) &&
    (durationSeconds === undefined || isDuration(durationSeconds)) &&
    (parameters === undefined || isParameters(parameters))
  );
}

function isDuration(value: unknown): boolean {
  return Number.isInteger(value) && Number(value) >= 1 && Number(value) <= 120;
}

function isParameters(value: unknown): boolean {
  return (
    isRecord(value) &&
    Object.entries(value).every(([name, text]) => name.length >= 1 && name.length <= 80 && isText(text, 240))
  );
}

function isText(value: unknown, length: number): value is string {
  return typeof value === 'string' && value.length <= length;
}
