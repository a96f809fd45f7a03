/*
 * Serves the image transform effect: it reads one stored picture, hands its bytes to the local
 * transformer and passes the outcome to publishing through the shared artifact handler. Within
 * make the source is read first, because its stored name is the fallback when the canvas offers
 * none. The requirement is worded from the input too, so the criteria name the same format, size,
 * crop and turns that the transformer was given.
 */
import { readVerifiedAssetBytes } from '../../platform/asset-file-broker.js';
import { imageTransformLimits } from '../../shared/contracts/image-transform.js';
import type { RuntimeAssetAccessService } from '../modules/assets/runtime-asset-access-service.js';
import { type LocalSourceImage, transformLocalImages } from '../providers/transform-local-images.js';
import type { Services } from '../store/store-services.js';
import type { ToolAdapter } from '../tool-runtime/tool-adapter.js';
import type { ToolEffectHandler } from '../tool-runtime/tool-effects.js';
import {
  applyImageTransformEffect,
  findNameEnd,
  findNameOnCanvas,
  type ImagePublicationServices,
  imageTransformTool,
} from './apply-image-transform-effect.js';
import { type ArtifactEffectParts, createArtifactEffectHandler } from './artifact-tool.js';
import {
  IMAGE_TRANSFORM_CAPABILITY,
  type ImageTransformInput,
  normalizeImageTransformInput,
} from './image-transform-contract.js';

const { maxSourceBytes } = imageTransformLimits;

export interface ImageTransformEffectParts extends ArtifactEffectParts {
  services: ArtifactEffectParts['services'] & ImagePublicationServices & Services<'runtimeAssetAccess'>;
}

/** Makes a new picture out of a stored one, which stays as it is. */
export function createImageTransformEffectHandler(
  parts: ImageTransformEffectParts,
  adapter: ToolAdapter,
): ToolEffectHandler {
  const { services } = parts;
  return createArtifactEffectHandler(parts, {
    tool: imageTransformTool,
    adapter,
    capability: IMAGE_TRANSFORM_CAPABILITY,
    normalizeInput: normalizeImageTransformInput,
    // Whatever the context holds beyond the three ids lands in place. It is spread after input in
    // the transform call, so it wins where both carry the same key.
    async make(input, { sessionId, agentRunId, agentToolCallId, ...place }) {
      const { versionId } = input;
      const source = await readSource(services.runtimeAssetAccess, sessionId, versionId);
      // A name from the canvas goes before the stored one; just null or undefined falls back to
      // source.name.
      const name = findNameOnCanvas(services, { sessionId, agentRunId, versionId }) ?? source.name;
      const nameEnd = findNameEnd(services, { agentRunId, agentToolCallId, input });
      // One source goes in, so the first result is the one wanted. The chosen name replaces the
      // stored name, while id and bytes stay.
      const [image] = await transformLocalImages({ ...input, ...place, nameEnd, sources: [{ ...source, name }] });
      return image!;
    },
    requirementOf: (input) => ({
      goal: 'Transform the image using the frozen parameters; the result should be clear, complete, and free of unintended cropping or corruption.',
      criteria: criteriaOf(input),
      sourceItemIds: [input.versionId],
    }),
    publish: (image) => applyImageTransformEffect(services, image),
  });
}

async function readSource(
  access: Pick<RuntimeAssetAccessService, 'resolveImageTransformSource'>,
  sessionId: string,
  versionId: string,
): Promise<LocalSourceImage> {
  const source = access.resolveImageTransformSource(sessionId, versionId);
  // The recorded size is compared before the bytes are read, so an oversized picture fails early.
  // A size equal to the limit still passes.
  if (source.totalBytes > maxSourceBytes) {
    throw new Error('image.transform only accepts a single content-hash-bound image up to 256 MB');
  }
  return { id: versionId, name: source.name, bytes: await readVerifiedAssetBytes(source, maxSourceBytes) };
}

/** What whoever looks at the result goes by. */
function criteriaOf(input: ImageTransformInput): string[] {
  // A missing side reads as auto: width 800 without a height gives 800×auto.
  const { format, width = 'auto', height = 'auto', fit, crop, rotate, flipHorizontal, flipVertical } = input;
  const yesOrNo = (value: boolean) => (value ? 'yes' : 'no');
  return [
    `Output format: ${format}`,
    `Target dimensions: ${width}×${height}`,
    `Fit mode: ${fit}`,
    crop ? `Crop region: ${crop.left},${crop.top} ${crop.width}×${crop.height}` : 'No crop',
    `Rotation: ${rotate}°; horizontal flip: ${yesOrNo(flipHorizontal)}; vertical flip: ${yesOrNo(flipVertical)}`,
  ];
}
