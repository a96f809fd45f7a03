import {
  type ConversationCopy,
  defaultPersistedConversationCopy,
} from '../../shared/copy/persisted-conversation-copy.js';
import type { DurableTaskSpec } from '../modules/durable-task/durable-task-spec.js';
import type { ToolAdapter } from '../tool-runtime/tool-adapter.js';
import {
  adapterContractDigest,
  assetVersionHandle,
  decodeSingleItemInput,
  offersContext,
  singleItemDurableTaskSpec,
  toolCallDurableTaskId,
} from './adapter-shape.js';
import {
  IMAGE_TRANSFORM_ADAPTER_ID,
  IMAGE_TRANSFORM_ADAPTER_VERSION,
  IMAGE_TRANSFORM_CAPABILITY,
  IMAGE_TRANSFORM_ITEM_ID,
  IMAGE_TRANSFORM_SPEC_VERSION,
  normalizeImageTransformInput,
} from './image-transform-contract.js';

export * from './image-transform-contract.js';

/** Writing the new image is the one effect that is carried out. It reads the source itself. */
const publicationOrdinal = 1;
const label = IMAGE_TRANSFORM_CAPABILITY;

export function createImageTransformAdapter(copy: ConversationCopy = defaultPersistedConversationCopy): ToolAdapter {
  const offers = [{ capability: IMAGE_TRANSFORM_CAPABILITY, specVersions: [IMAGE_TRANSFORM_SPEC_VERSION] }];
  return {
    id: IMAGE_TRANSFORM_ADAPTER_ID,
    version: IMAGE_TRANSFORM_ADAPTER_VERSION,
    digest: adapterContractDigest({
      id: IMAGE_TRANSFORM_ADAPTER_ID,
      version: IMAGE_TRANSFORM_ADAPTER_VERSION,
      capabilities: [IMAGE_TRANSFORM_CAPABILITY],
      specVersion: IMAGE_TRANSFORM_SPEC_VERSION,
      tags: ['single-file-sharp-publish-v1'],
    }),
    offers,
    effectEnvelope: ['asset.read', 'artifact.write'],
    availability: (context) => ({ available: offersContext(offers, context) }),
    plan({ sessionId, input }) {
      const handle = assetVersionHandle(sessionId, normalizeImageTransformInput(input).versionId);
      return {
        schema: 'ambrel.tool-effects.v1',
        capability: IMAGE_TRANSFORM_CAPABILITY,
        specVersion: IMAGE_TRANSFORM_SPEC_VERSION,
        // One image at a time in the whole runtime: each may need hundreds of megabytes.
        resourceKeys: [
          'artifact-publish:local:mutation',
          `${handle}:read`,
          'process:image-transform:sharp:mutation',
        ].sort(),
        effects: [
          { ordinal: 0, type: 'asset.read', handles: [handle], dataClass: 'confidential' },
          { ordinal: publicationOrdinal, type: 'artifact.write', kinds: ['image'], count: 1 },
        ],
        idempotency: 'effect_key',
        recovery: 'replay',
        cancellation: 'cooperative',
        requiredGates: ['artifact.integrity'],
      };
    },
    async invoke({ input, signal }, control) {
      signal.throwIfAborted();
      await control.reportProgress(35, copy('durable.progress.imageTransforming'));
      return control.executeEffect(publicationOrdinal, input);
    },
  };
}

export function createImageTransformDurableTaskSpec(
  sessionId: string,
  input: unknown,
  copy: ConversationCopy = defaultPersistedConversationCopy,
): DurableTaskSpec {
  return singleItemDurableTaskSpec({
    label,
    sessionId,
    capability: IMAGE_TRANSFORM_CAPABILITY,
    itemId: IMAGE_TRANSFORM_ITEM_ID,
    title: copy('durable.task.imageTransform'),
    options: normalizeImageTransformInput(input),
    retry: { maxAttempts: 2, backoffMs: 100 },
  });
}

export function decodeImageTransformDurableTaskInput(persisted: unknown) {
  return decodeSingleItemInput(persisted, label, normalizeImageTransformInput);
}

export function imageTransformDurableTaskId(agentRunId: string, toolCallId: string): string {
  return toolCallDurableTaskId('image-transform', label, { agentRunId, toolCallId });
}
