import {
  type ConversationCopy,
  defaultPersistedConversationCopy,
} from '../../shared/copy/persisted-conversation-copy.js';
import type { DurableTaskSpec } from '../modules/durable-task/durable-task-spec.js';
import type { ToolAdapter } from '../tool-runtime/tool-adapter.js';
import { decodeSingleItemInput, singleItemDurableTaskSpec, toolCallDurableTaskId } from './adapter-shape.js';
import { createArtifactAdapter } from './artifact-tool.js';
import {
  IMAGE_TRANSFORM_ADAPTER_ID,
  IMAGE_TRANSFORM_ADAPTER_VERSION,
  IMAGE_TRANSFORM_CAPABILITY,
  IMAGE_TRANSFORM_ITEM_ID,
  IMAGE_TRANSFORM_SPEC_VERSION,
  normalizeImageTransformInput,
} from './image-transform-contract.js';

export * from './image-transform-contract.js';

const label = IMAGE_TRANSFORM_CAPABILITY;

export function createImageTransformAdapter(copy: ConversationCopy = defaultPersistedConversationCopy): ToolAdapter {
  return createArtifactAdapter(
    {
      id: IMAGE_TRANSFORM_ADAPTER_ID,
      version: IMAGE_TRANSFORM_ADAPTER_VERSION,
      capability: IMAGE_TRANSFORM_CAPABILITY,
      specVersion: IMAGE_TRANSFORM_SPEC_VERSION,
      kind: 'image',
      method: 'single-file-sharp-publish-v1',
      sourceVersionIds: (input) => [normalizeImageTransformInput(input).versionId],
      // One image at a time in the whole runtime: each may need hundreds of megabytes.
      resourceKeys: ['process:image-transform:sharp:mutation'],
      requiredGate: 'artifact.integrity',
      progress: 'durable.progress.imageTransforming',
    },
    copy,
  );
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
