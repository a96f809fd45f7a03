import { readVerifiedAssetBytes } from '../../platform/asset-file-broker.js';
import { MAX_GENERATED_IMAGE_BYTES } from '../../shared/files/asset-size-policy.js';
import { transformLocalImages } from '../providers/transform-local-images.js';
import type { Services } from '../store/store-services.js';
import type { ToolAdapter } from '../tool-runtime/tool-adapter.js';
import type { ToolEffectExecution, ToolEffectHandler, ToolOutcome } from '../tool-runtime/tool-effects.js';
import { grantsOneArtifact, servesExecution } from './adapter-shape.js';
import {
  IMAGE_TRANSFORM_ADAPTER_ID,
  IMAGE_TRANSFORM_AGENT_TOOL_NAME,
  IMAGE_TRANSFORM_CAPABILITY,
  type ImageTransformInput,
  normalizeImageTransformInput,
} from './image-transform-contract.js';
import {
  type ImagePublicationServices,
  imageTransformTool,
  publishTransformedImage,
} from './publish-transformed-image.js';

export interface ImageTransformEffectParts {
  services: ImagePublicationServices &
    Services<'runtimeAssetAccess' | 'artifactObjectManifests' | 'artifactVerification' | 'durableTaskAtomicEffects'>;
  artifactRoot: string;
}

/** Makes a new picture out of a stored one, which stays as it is. */
export function createImageTransformEffectHandler(
  parts: ImageTransformEffectParts,
  adapter: Pick<ToolAdapter, 'digest' | 'offers'>,
): ToolEffectHandler {
  return {
    type: 'artifact.write',
    supports: (execution) => servesExecution(adapter, execution),
    execute: (execution) => transform(parts, execution),
  };
}

async function transform(
  { services, artifactRoot }: ImageTransformEffectParts,
  execution: ToolEffectExecution,
): Promise<ToolOutcome> {
  const { effect, sessionId, durableTaskId, itemId, receiptId, signal } = execution;
  if (!grantsOneArtifact(effect, 'image')) throw new Error('image.transform effect grant is invalid');
  const input = normalizeImageTransformInput(execution.request);
  const published = services.artifactEffects.find(imageTransformTool, execution, input);
  if (published) return published;

  const owner = services.durableTaskAtomicEffects.getToolEffectIdentity(durableTaskId, itemId, {
    sessionId,
    capability: IMAGE_TRANSFORM_CAPABILITY,
    modelToolName: IMAGE_TRANSFORM_AGENT_TOOL_NAME,
  });
  const { agentToolCallId } = owner;
  const bytes = await readSource(services, execution, input);
  // The same for every attempt, so that each one finds what those before it have written.
  const executionId = `local.image.publish:${receiptId}`;
  const [image] = await transformLocalImages({
    ...input,
    sources: [{ id: input.versionId, ...bytes }],
    artifactRoot,
    executionId,
    manifestLifecycle: services.artifactObjectManifests.lifecycle({
      sessionId,
      agentToolCallId,
      ownerKind: 'tool_receipt',
      ownerId: receiptId,
    }),
    signal,
  });
  if (!image) throw new Error('image.transform produced no Artifact');
  const verification = await services.artifactVerification.verifyArtifacts({
    ...owner,
    sessionId,
    items: [image],
    requirement: {
      capability: IMAGE_TRANSFORM_CAPABILITY,
      provider: IMAGE_TRANSFORM_ADAPTER_ID,
      goal: 'Transform the image using the frozen parameters; the result should be clear, complete, and free of unintended cropping or corruption.',
      criteria: criteriaOf(input),
      sourceItemIds: [input.versionId],
    },
    signal,
  });
  return publishTransformedImage(services, {
    ...owner,
    execution,
    input,
    artifact: image,
    artifactExecutionId: executionId,
    verification,
  });
}

async function readSource(
  { runtimeAssetAccess }: Services<'runtimeAssetAccess'>,
  { sessionId, signal }: ToolEffectExecution,
  { versionId }: ImageTransformInput,
): Promise<{ name: string; bytes: Uint8Array }> {
  const source = runtimeAssetAccess.resolveImageTransformSource(sessionId, versionId);
  if (source.kind !== 'image' || source.totalBytes > MAX_GENERATED_IMAGE_BYTES) {
    throw new Error('image.transform only accepts a single content-hash-bound image up to 50 MB');
  }
  signal.throwIfAborted();
  return { name: source.name, bytes: await readVerifiedAssetBytes(source, MAX_GENERATED_IMAGE_BYTES) };
}

/** For whoever looks at the result. */
function criteriaOf(input: ImageTransformInput): string[] {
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
