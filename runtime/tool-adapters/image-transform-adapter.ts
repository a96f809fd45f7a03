/*
 * Binds image transforms to the shared artifact adapter and to the shared form of durable tasks.
 * The adapter names the one source version and a resource key that is the same for all transforms;
 * the tool adds ids, title and retries. The contract that both rest on is exported again from
 * here.
 */
import {
  type ConversationCopy,
  defaultPersistedConversationCopy,
} from '../../shared/copy/persisted-conversation-copy.js';
import type { ToolAdapter } from '../tool-runtime/tool-adapter.js';
import { createArtifactAdapter } from './artifact-tool.js';
import { durableTool } from './durable-tool.js';
import {
  IMAGE_TRANSFORM_ADAPTER_ID,
  IMAGE_TRANSFORM_ADAPTER_VERSION,
  IMAGE_TRANSFORM_CAPABILITY,
  IMAGE_TRANSFORM_ITEM_ID,
  IMAGE_TRANSFORM_SPEC_VERSION,
  imageTransformToolDefinition,
  normalizeImageTransformInput,
} from './image-transform-contract.js';

export * from './image-transform-contract.js';

export function createImageTransformAdapter(copy: ConversationCopy = defaultPersistedConversationCopy): ToolAdapter {
  return createArtifactAdapter(
    {
      id: IMAGE_TRANSFORM_ADAPTER_ID,
      version: IMAGE_TRANSFORM_ADAPTER_VERSION,
      capability: IMAGE_TRANSFORM_CAPABILITY,
      specVersion: IMAGE_TRANSFORM_SPEC_VERSION,
      kind: 'image',
      method: 'single-file-sharp-publish-v1',
      // One source for each order. The input is normalized first, so a malformed one throws here
      // instead of yielding an `undefined` id.
      sourceVersionIds: (input) => [normalizeImageTransformInput(input).versionId],
      // One image at a time in the whole runtime: each may need hundreds of megabytes.
      resourceKeys: ['process:image-transform:sharp:mutation'],
      requiredGate: 'artifact.integrity',
      progress: { making: 'durable.progress.imageTransforming', published: 'durable.progress.imagePublished' },
    },
    copy,
  );
}

/**
 * The specs allow two attempts with a backoff of 100 ms. Without `isFamilyShared`, the capability
 * is not passed separately for the task id; it still goes in as the label.
 */
export const imageTransformTool = durableTool({
  definition: imageTransformToolDefinition,
  family: 'image-transform',
  itemId: IMAGE_TRANSFORM_ITEM_ID,
  titleKey: 'durable.task.imageTransform',
  retry: { maxAttempts: 2, backoffMs: 100 },
  stepKind: 'creative',
  recoveryDetailKey: 'durable.recovery.imageTransform',
  isOnCanvas: false,
});
export const {
  createSpec: createImageTransformDurableTaskSpec,
  decodeInput: decodeImageTransformDurableTaskInput,
  taskId: imageTransformDurableTaskId,
} = imageTransformTool;
