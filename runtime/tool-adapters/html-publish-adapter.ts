import {
  type ConversationCopy,
  defaultPersistedConversationCopy,
} from '../../shared/copy/persisted-conversation-copy.js';
import { extractHtmlAssetIds } from '../../shared/files/html-asset-placeholders.js';
import type { DurableTaskSpec } from '../modules/durable-task/durable-task-spec.js';
import type { ToolAdapter } from '../tool-runtime/tool-adapter.js';
import { decodeSingleItemInput, singleItemDurableTaskSpec, toolCallDurableTaskId } from './adapter-shape.js';
import { createArtifactAdapter } from './artifact-tool.js';
import {
  HTML_PUBLISH_ADAPTER_ID,
  HTML_PUBLISH_ADAPTER_VERSION,
  HTML_PUBLISH_CAPABILITY,
  HTML_PUBLISH_ITEM_ID,
  HTML_PUBLISH_SPEC_VERSION,
  normalizeHtmlPublishInput,
} from './html-publish-contract.js';

export * from './html-publish-contract.js';

const label = HTML_PUBLISH_CAPABILITY;

export function createHtmlPublishAdapter(copy: ConversationCopy = defaultPersistedConversationCopy): ToolAdapter {
  return createArtifactAdapter(
    {
      id: HTML_PUBLISH_ADAPTER_ID,
      version: HTML_PUBLISH_ADAPTER_VERSION,
      capability: HTML_PUBLISH_CAPABILITY,
      specVersion: HTML_PUBLISH_SPEC_VERSION,
      kind: 'html',
      method: 'self-contained-html-v1',
      sourceVersionIds: (input) => extractHtmlAssetIds(normalizeHtmlPublishInput(input).html),
      requiredGate: 'artifact.verification',
      progress: 'durable.progress.htmlBuilding',
    },
    copy,
  );
}

export function createHtmlPublishDurableTaskSpec(
  sessionId: string,
  input: unknown,
  copy: ConversationCopy = defaultPersistedConversationCopy,
): DurableTaskSpec {
  return singleItemDurableTaskSpec({
    label,
    sessionId,
    capability: HTML_PUBLISH_CAPABILITY,
    itemId: HTML_PUBLISH_ITEM_ID,
    title: copy('durable.task.htmlPublish'),
    options: normalizeHtmlPublishInput(input),
    retry: { maxAttempts: 2, backoffMs: 100 },
  });
}

export function decodeHtmlPublishDurableTaskInput(persisted: unknown) {
  return decodeSingleItemInput(persisted, label, normalizeHtmlPublishInput);
}

export function htmlPublishDurableTaskId(agentRunId: string, toolCallId: string): string {
  return toolCallDurableTaskId('html-publish', label, { agentRunId, toolCallId });
}
