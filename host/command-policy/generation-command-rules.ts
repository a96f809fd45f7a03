/*
 * Checks commands that transform an image, call a generation model or use a music track. Tests in
 * `fields` look at one value each, and `whole` then compares values that depend on one another, so
 * it can rely on their types. The direct generation command also has its model, prompt and
 * parameters compared with the lists of known models.
 */
import { imageTransformLimits, isImageTransformCrop } from '../../shared/contracts/image-transform.js';
import {
  absent,
  anyOf,
  exactRecord,
  type Fields,
  flag,
  id,
  ids,
  list,
  matching,
  oneOf,
  optional,
  text,
  wholeNumber,
  words,
} from '../../shared/contracts/value-tests.js';
import { directImageModels } from '../../shared/generation/direct-image-models.js';
import { directVideoModels } from '../../shared/generation/direct-video-models.js';
import { isRecord } from '../../shared/values/is-record.js';
import type { CommandRules } from './command-rule.js';

/**
 * The target card and the exact version of the source, shared by background removal and expansion.
 */
const source = { targetNodeId: id(), sourceNodeId: id(), sourceVersionId: id() };
/**
 * A whole number from 1 to 16; 17 is refused.
 */
const batch = wholeNumber(1, 16);

/** Makes a media file out of others: by a model, or by changing an image. */
export const generationCommandRules: CommandRules = {
  'image.transform.run': [
    {
      message: 'Invalid image transformation parameters',
      fields: {
        sourceNodeId: id(),
        versionId: id(240),
        width: optional(wholeNumber(1, 16_384)),
        height: optional(wholeNumber(1, 16_384)),
        fit: oneOf('cover', 'contain', 'inside'),
        format: oneOf('png', 'jpeg', 'webp'),
        quality: wholeNumber(1, 100),
        withoutEnlargement: flag,
        rotate: optional(oneOf(0, 90, 180, 270)),
        flipHorizontal: optional(flag),
        flipVertical: optional(flag),
        kernel: optional(oneOf('nearest', 'cubic', 'lanczos3')),
        crop: optional(isImageTransformCrop),
        pieces: optional(list(isImageTransformCrop, 1, imageTransformLimits.maxPieces)),
      },
      // At least one real change is needed, and `crop` and `pieces` exclude each other. `Boolean`
      // makes a rotation of 0 or a flip of false count as no change, so those two alone are
      // refused while `rotate: 90` alone passes. A new format, quality or kernel does not count
      // either.
      whole: ({ width, height, crop, pieces, rotate, flipHorizontal, flipVertical }) =>
        [width, height, crop, pieces, rotate, flipHorizontal, flipVertical].some(Boolean) && !(crop && pieces),
    },
  ],
  'vevavi.directGenerateImage': [
    {
      message: 'Invalid direct image generation parameters',
      fields: {
        sourceNodeIds: ids(1, 5),
        referenceNodeIds: optional(ids(0, 5)),
        prompt: text(7_500),
        parameters: isRecord,
      },
      whole: fitsDirectModel,
    },
  ],
  'vevavi.directRemoveBackground': [
    {
      message: 'Invalid background removal parameters',
      fields: {
        ...source,
        maskType: oneOf('autoSubjectSegment', 'custom'),
        background: anyOf(
          exactRecord({ type: oneOf('hex'), value: matching(/^#[\da-f]{6}$/i) }),
          exactRecord({ type: oneOf('preset'), id: wholeNumber(1) }),
        ),
        batch,
      },
      // A custom mask needs both ids, and the automatic one must have neither. The ids are tested
      // here because their test depends on `maskType`; one id alone is refused both ways.
      whole: ({ maskType, customMaskNodeId, customMaskVersionId }) =>
        [customMaskNodeId, customMaskVersionId].every(maskType === 'custom' ? id() : absent),
    },
  ],
  'vevavi.directExpandImage': [
    {
      message: 'Invalid image expansion parameters',
      fields: {
        ...source,
        width: wholeNumber(1, 4_096),
        height: wholeNumber(1, 4_096),
        fillLeft: optional(wholeNumber(0, 4_095)),
        fillTop: optional(wholeNumber(0, 4_095)),
        batch,
      },
      // Both offsets or neither. Comparing with undefined lets 0 count as given, so 0 with 4,095
      // passes and 0 alone fails.
      whole: ({ fillLeft, fillTop }) => (fillLeft === undefined) === (fillTop === undefined),
    },
  ],
  'music.track.use': [
    {
      message: 'Invalid music asset parameters',
      activeSession: true,
      fields: { trackId: id(240), targetNodeId: id(), sourceNodeIds: optional(ids(0, 40)) },
    },
  ],
};

/** Names and values of the parameters become arguments of a command line, so only known ones pass. */
function fitsDirectModel({ modelId, prompt, parameters }: Fields): boolean {
  // Looks through image and video models alike; an unknown id finds nothing and is refused below.
  const model = [...directImageModels, ...directVideoModels].find((known) => known.id === modelId);
  // The field test lets a blank prompt through, since some models need none. A model that does not
  // say `promptRequired: false` refuses it here.
  if (!model || (model.promptRequired !== false && !words(7_500)(prompt))) return false;
  // Values are compared strictly: where "2" is allowed, the number 2 is refused. No parameters at
  // all pass, because `every` holds for an empty list. The cast relies on `isRecord` having run
  // before.
  return Object.entries(parameters as Fields).every(([name, value]) =>
    model.options.some((option) => option.name === name && option.values.some((allowed) => allowed === value)),
  );
}
