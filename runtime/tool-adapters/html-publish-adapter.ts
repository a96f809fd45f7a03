/*
 * Binds the publishing of HTML pages to the shared artifact adapter and to the shared form of
 * durable tasks. Both rest on the same contract, which is exported again from here, so that
 * callers find limits, normalizers and task functions in one place.
 */
import {
  type ConversationCopy,
  defaultPersistedConversationCopy,
} from '../../shared/copy/persisted-conversation-copy.js';
import { extractHtmlAssetIds } from '../../shared/files/html-asset-placeholders.js';
import type { ToolAdapter } from '../tool-runtime/tool-adapter.js';
import { createArtifactAdapter } from './artifact-tool.js';
import { durableTool } from './durable-tool.js';
import {
  HTML_PUBLISH_ADAPTER_ID,
  HTML_PUBLISH_ADAPTER_VERSION,
  HTML_PUBLISH_CAPABILITY,
  HTML_PUBLISH_ITEM_ID,
  HTML_PUBLISH_SPEC_VERSION,
  htmlPublishToolDefinition,
  normalizeHtmlPublishInput,
} from './html-publish-contract.js';

export * from './html-publish-contract.js';

export function createHtmlPublishAdapter(copy: ConversationCopy = defaultPersistedConversationCopy): ToolAdapter {
  return createArtifactAdapter(
    {
      id: HTML_PUBLISH_ADAPTER_ID,
      version: HTML_PUBLISH_ADAPTER_VERSION,
      capability: HTML_PUBLISH_CAPABILITY,
      specVersion: HTML_PUBLISH_SPEC_VERSION,
      kind: 'html',
      method: 'self-contained-html-v1',
      // Normalizes first, so that ids are read from the trimmed and checked page. A page without
      // placeholders has no sources.
      sourceVersionIds: (input) => extractHtmlAssetIds(normalizeHtmlPublishInput(input).html),
      requiredGate: 'artifact.verification',
      progress: { making: 'durable.progress.htmlBuilding', published: 'durable.progress.htmlPublished' },
    },
    copy,
  );
}

/**
 * The specs allow two attempts with a backoff of 100 ms. No `label` is given, so messages begin
 * with the capability.
 */
export const htmlPublishTool = durableTool({
  definition: htmlPublishToolDefinition,
  family: 'html-publish',
  itemId: HTML_PUBLISH_ITEM_ID,
  titleKey: 'durable.task.htmlPublish',
  retry: { maxAttempts: 2, backoffMs: 100 },
  stepKind: 'creative',
  recoveryDetailKey: 'durable.recovery.htmlPublish',
  isOnCanvas: false,
});
export const {
  createSpec: createHtmlPublishDurableTaskSpec,
  decodeInput: decodeHtmlPublishDurableTaskInput,
  taskId: htmlPublishDurableTaskId,
} = htmlPublishTool;
