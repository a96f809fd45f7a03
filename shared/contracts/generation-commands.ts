/*
 * Describes the fields of commands that produce media and the rules between those fields. Each
 * field is tested by itself first, and then the function given to `refuse` compares them. An image
 * transformation must change something: `rotate: 0` or `flipVertical: false` alone counts as
 * nothing and is refused, as is `crop` together with `pieces`. A custom mask needs both its ids,
 * and the automatic one allows neither. `fillLeft` and `fillTop` come together or not at all; they
 * are compared with undefined, so 0 counts as given.
 */
import { fromHost, fromPage, pass, refuse, shownSession } from './describe-command.js';
import { imageTransformLimits, isImageTransformCrop, transformedFormats } from './image-transform.js';
import {
  absent,
  anyOf,
  exactRecord,
  flag,
  id,
  ids,
  list,
  matching,
  oneOf,
  optional,
  record,
  shaped,
  text,
  wholeNumber,
} from './value-tests.js';

/**
 * Stands only in `pass` parts and in the host's own command, where no words of refusal are given.
 */
const anyText = text();
/**
 * Spread into both background removal and image expansion, so a field added here is asked of both.
 * None is optional: the card to fill, the card it is made from and that card's version must all be
 * named.
 */
const source = { sessionId: shownSession, targetNodeId: id(), sourceNodeId: id(), sourceVersionId: id() };
/**
 * Required wherever it stands, with no default for a command that leaves it out. 1 and 16 pass; 0,
 * 17 and 1.5 are refused in the words of the command concerned.
 */
const batch = wholeNumber(1, 16);

/** Makes a media file out of others: by a model, or by changing an image. */
export const generationCommands = {
  'image.transform.run': fromPage(
    refuse(
      'Invalid image transformation parameters',
      {
        sessionId: shownSession,
        sourceNodeId: id(),
        versionId: id(240),
        width: optional(wholeNumber(1, 16_384)),
        height: optional(wholeNumber(1, 16_384)),
        fit: oneOf('cover', 'contain', 'inside'),
        format: oneOf(...transformedFormats),
        quality: wholeNumber(1, 100),
        withoutEnlargement: flag,
        rotate: optional(oneOf(0, 90, 180, 270)),
        flipHorizontal: optional(flag),
        flipVertical: optional(flag),
        kernel: optional(oneOf('nearest', 'cubic', 'lanczos3')),
        crop: optional(isImageTransformCrop),
        // Stands instead of `crop`: each piece becomes a picture of its own, in this order.
        pieces: optional(list(isImageTransformCrop, 1, imageTransformLimits.maxPieces)),
      },
      ({ width, height, crop, pieces, rotate, flipHorizontal, flipVertical }) =>
        [width, height, crop, pieces, rotate, flipHorizontal, flipVertical].some(Boolean) && !(crop && pieces),
    ),
    pass({ targetNodeId: optional(anyText) }),
  ),
  // Which parameters a model has, its catalog says to the host.
  'vevavi.directGenerateImage': fromPage(
    refuse('Invalid direct image generation parameters', {
      sessionId: shownSession,
      sourceNodeIds: ids(1, 5),
      referenceNodeIds: optional(ids(0, 5)),
      prompt: text(7_500),
      parameters: shaped<Record<string, string>>(record({})),
    }),
    pass({ modelId: anyText }),
  ),
  // What was paid for and did not arrive. It costs nothing, so nobody is asked again.
  'vevavi.fetchPaidResult': fromPage(
    refuse('Invalid request for a paid result', { sessionId: shownSession, orderId: id() }),
  ),
  'vevavi.giveUpPaidResult': fromPage(
    refuse('Invalid request for a paid result', { sessionId: shownSession, orderId: id() }),
  ),
  'vevavi.recoverPaidResults': fromHost({ damagedDatabase: anyText }),
  'vevavi.directRemoveBackground': fromPage(
    refuse(
      'Invalid background removal parameters',
      {
        ...source,
        maskType: oneOf('autoSubjectSegment', 'custom'),
        customMaskNodeId: optional(id()),
        customMaskVersionId: optional(id()),
        background: anyOf(
          exactRecord({ type: oneOf('hex'), value: matching(/^#[\da-f]{6}$/i) }),
          exactRecord({ type: oneOf('preset'), id: wholeNumber(1) }),
        ),
        batch,
      },
      ({ maskType, customMaskNodeId, customMaskVersionId }) =>
        [customMaskNodeId, customMaskVersionId].every(maskType === 'custom' ? id() : absent),
    ),
  ),
  'vevavi.directExpandImage': fromPage(
    refuse(
      'Invalid image expansion parameters',
      {
        ...source,
        width: wholeNumber(1, 4_096),
        height: wholeNumber(1, 4_096),
        fillLeft: optional(wholeNumber(0, 4_095)),
        fillTop: optional(wholeNumber(0, 4_095)),
        batch,
      },
      ({ fillLeft, fillTop }) => (fillLeft === undefined) === (fillTop === undefined),
    ),
  ),
  'music.track.use': fromPage(
    refuse('Invalid music asset parameters', {
      sessionId: shownSession,
      trackId: id(240),
      targetNodeId: id(),
      sourceNodeIds: optional(ids(0, 40)),
    }),
  ),
} as const;
