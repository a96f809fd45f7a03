/*
 * Sets what an image transform may be asked and what it may answer. `normalizeImageTransformInput`
 * drops undefined members, refuses unknown ones, fills in the defaults and then tests the fields
 * by one table of rules, so that a stored order says in full what will be done. The answer has to
 * match an exact record. The tool definition joins both with a schema for the model, which repeats
 * the simpler limits; the normalizer has the last word.
 */
import { randomUUID } from 'node:crypto';
import {
  imageTransformLimits,
  isImageTransformCrop,
  transformedFormats,
} from '../../shared/contracts/image-transform.js';
import { exactRecord, flag, oneOf, optional, type ValueTest, wholeNumber } from '../../shared/contracts/value-tests.js';
import { MAX_GENERATED_IMAGE_BYTES } from '../../shared/files/asset-size-policy.js';
import type { JsonRecord, ToolJson } from '../kernel/tool-json.js';
import type { ImageTransform } from '../providers/transform-image.js';
import type { ObjectSchema, ToolDefinition } from '../tool-runtime/tool-adapter.js';
import { isFileAssetRef, isOpaqueId, objectInput } from './adapter-shape.js';

export const IMAGE_TRANSFORM_CAPABILITY = 'image.transform';
export const IMAGE_TRANSFORM_AGENT_TOOL_NAME = 'image_transform';
export const IMAGE_TRANSFORM_ITEM_ID = 'transform';
export const IMAGE_TRANSFORM_SPEC_VERSION = 1;
export const IMAGE_TRANSFORM_ADAPTER_ID = 'builtin.image.transform.sharp';
export const IMAGE_TRANSFORM_ADAPTER_VERSION = '1';

export type ImageTransformInput = JsonRecord<Omit<ImageTransform, 'crop'>> & {
  /** The version of the source. */
  versionId: string;
  /**
   * Has no default: when it is absent, it stays absent in the normalized order too.
   */
  crop?: JsonRecord<NonNullable<ImageTransform['crop']>>;
};

/**
 * The makers and the test of these ids share this prefix; ids made with another one would no
 * longer be recognized.
 */
const pieceCall = 'picture-piece-';

/** An id for one of the calls by which a run splits a picture: their results belong together. */
export const newPieceCallId = (): string => pieceCall + randomUUID();

/**
 * Looks at the prefix alone; what follows it is not checked.
 */
export const isPieceCall = (toolCallId: string): boolean => toolCallId.startsWith(pieceCall);

/** Where the new version is. */
export type ImageTransformPublication = {
  schema: 'ambrel.image.transform.publish.v1';
  assetRef: { assetId: string; versionId: string; shape: 'file' };
  name: string;
  kind: 'image';
  size: number;
  width: number;
  height: number;
  format: ImageTransformInput['format'];
  status: 'published';
  /**
   * Both values are valid: a publication may go out unverified, but it has to say so.
   */
  verificationStatus: 'verified' | 'unverified';
  /** The card that holds it. */
  collectionNodeId: string;
};

const { maxEdge } = imageTransformLimits;
/**
 * Holds for the sides that are ordered and for those of the result.
 */
const edge = wholeNumber(1, maxEdge);

/** The rules in the order in which they are looked at. */
const inputRules: readonly (readonly [field: string, test: ValueTest, problem: string])[] = [
  ['versionId', isOpaqueId, 'must be an opaque ID'],
  ['width', optional(edge), `must be an integer between 1 and ${maxEdge}`],
  ['height', optional(edge), `must be an integer between 1 and ${maxEdge}`],
  ['crop', optional(isImageTransformCrop), 'is invalid'],
  ['fit', oneOf('cover', 'contain', 'inside'), 'is invalid'],
  ['format', oneOf(...transformedFormats), 'is invalid'],
  ['quality', wholeNumber(1, 100), 'must be an integer between 1 and 100'],
  ['withoutEnlargement', flag, 'must be boolean'],
  ['rotate', oneOf(0, 90, 180, 270), 'only allows 0, 90, 180, or 270'],
  ['flipHorizontal', flag, 'must be boolean'],
  ['flipVertical', flag, 'must be boolean'],
  ['kernel', oneOf('nearest', 'cubic', 'lanczos3'), 'is invalid'],
];

/**
 * Gives an order in which each choice is written down. With a width of 800 alone `fit` becomes
 * "inside", with 800 by 600 "contain", and a `fit` that was given stays. A normalized order passes
 * again unchanged. The first rule that fails names its field in the message.
 */
export function normalizeImageTransformInput(value: unknown): ImageTransformInput {
  // Undefined members have to go before the spread below, where they would overwrite the defaults:
  // `quality: undefined` would replace 90 and then fail its test. `null` is not removed and has to
  // face the test of its field.
  const input = definedMembers(objectInput(value, `${IMAGE_TRANSFORM_CAPABILITY} input`));
  // The table of rules is also the list of known names, so a new field needs a rule there before
  // it is accepted.
  if (!Object.keys(input).every((name) => inputRules.some(([field]) => field === name))) {
    throw new Error(`${IMAGE_TRANSFORM_CAPABILITY} input only allows versionId, dimensions, and format parameters`);
  }
  // One side leaves the other to the proportions of the picture; only two sides make a box to
  // fill.
  const hasBothSides = input.width !== undefined && input.height !== undefined;
  const normalized: Record<string, unknown> = {
    fit: hasBothSides ? 'contain' : 'inside',
    quality: 90,
    withoutEnlargement: true,
    rotate: 0,
    flipHorizontal: false,
    flipVertical: false,
    kernel: 'lanczos3',
    ...input,
  };
  // Runs after the defaults are in, so they are tested as well. `versionId` and `format` have none
  // and fail here when they are missing.
  for (const [field, test, problem] of inputRules) {
    if (!test(normalized[field])) throw new Error(`${IMAGE_TRANSFORM_CAPABILITY} ${field} ${problem}`);
  }
  return normalized as ImageTransformInput;
}

function definedMembers(record: Record<string, unknown>): Record<string, unknown> {
  return Object.fromEntries(Object.entries(record).filter(([, value]) => value !== undefined));
}

/**
 * `satisfies` makes the compiler ask for a test for each member of the publication, so a new
 * member cannot go untested.
 */
const isOutput = exactRecord({
  schema: oneOf('ambrel.image.transform.publish.v1'),
  assetRef: isFileAssetRef,
  // Checks the length only, from 1 to 160 code units.
  name: (value) => typeof value === 'string' && value.length >= 1 && value.length <= 160,
  kind: oneOf('image'),
  size: wholeNumber(1, MAX_GENERATED_IMAGE_BYTES),
  width: edge,
  height: edge,
  format: oneOf(...transformedFormats),
  status: oneOf('published'),
  verificationStatus: oneOf('verified', 'unverified'),
  collectionNodeId: isOpaqueId,
} satisfies Record<keyof ImageTransformPublication, ValueTest>);

/** Normalizes a publication: with these members and no others, there is no place in it for a path or a secret. */
export function normalizeImageTransformPublication(value: unknown): ImageTransformPublication {
  // The object itself is returned, neither copied nor changed.
  if (!isOutput(value)) throw new Error(`${IMAGE_TRANSFORM_CAPABILITY} output is invalid`);
  return value as ImageTransformPublication;
}

const side = { type: 'integer', minimum: 1, maximum: maxEdge };
/**
 * The schema limits each number by itself. That start and length together stay within the picture
 * space is left to `isImageTransformCrop`: 65,535 and 2 both fit here, yet are refused there.
 */
const cropStart = { type: 'integer', minimum: 0, maximum: 65_535 };
const cropLength = { type: 'integer', minimum: 1, maximum: 65_536 };
/**
 * `fit` states no default, because it depends on whether both sides are given. The other defaults
 * repeat those of the normalizer and have to change with them.
 */
const inputProperties: Record<string, ToolJson> = {
  versionId: { type: 'string', minLength: 1, maxLength: 240 },
  width: side,
  height: side,
  fit: { type: 'string', enum: ['cover', 'contain', 'inside'] },
  format: { type: 'string', enum: [...transformedFormats] },
  quality: { type: 'integer', minimum: 1, maximum: 100, default: 90 },
  withoutEnlargement: { type: 'boolean', default: true },
  crop: {
    type: 'object',
    additionalProperties: false,
    required: ['left', 'top', 'width', 'height'],
    properties: { left: cropStart, top: cropStart, width: cropLength, height: cropLength },
  },
  rotate: { type: 'integer', enum: [0, 90, 180, 270], default: 0 },
  flipHorizontal: { type: 'boolean', default: false },
  flipVertical: { type: 'boolean', default: false },
  kernel: { type: 'string', enum: ['nearest', 'cubic', 'lanczos3'], default: 'lanczos3' },
};
/**
 * Only the fields without a default are required, apart from sides and crop, which may stay
 * absent.
 */
const inputSchema: ObjectSchema = {
  type: 'object',
  additionalProperties: false,
  required: ['versionId', 'format'],
  properties: inputProperties,
};

export const imageTransformToolDefinition: ToolDefinition = {
  spec: {
    capability: IMAGE_TRANSFORM_CAPABILITY,
    specVersion: IMAGE_TRANSFORM_SPEC_VERSION,
    category: 'image',
    model: {
      name: IMAGE_TRANSFORM_AGENT_TOOL_NAME,
      description:
        'Transform one immutable image asset version that the current session may use into a new asset version. Accepts only an exact versionId with size and format parameters, never a canvas node, path, or URL. The result must be a sound image; whether somebody has looked at it is told, but does not hold it back. It appears on the canvas beside its source.',
      inputSchema,
    },
    outputSchema: { type: 'object' },
  },
  normalizeInput: normalizeImageTransformInput,
  normalizeOutput: normalizeImageTransformPublication,
};
