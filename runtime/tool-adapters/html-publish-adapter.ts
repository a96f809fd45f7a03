import {
  type ConversationCopy,
  defaultPersistedConversationCopy,
} from '../../shared/copy/persisted-conversation-copy.js';
import { extractHtmlAssetIds } from '../../shared/files/html-asset-placeholders.js';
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
  HTML_PUBLISH_ADAPTER_ID,
  HTML_PUBLISH_ADAPTER_VERSION,
  HTML_PUBLISH_CAPABILITY,
  HTML_PUBLISH_ITEM_ID,
  HTML_PUBLISH_SPEC_VERSION,
  normalizeHtmlPublishInput,
} from './html-publish-contract.js';

export * from './html-publish-contract.js';

/** Writing the page is the one effect that is carried out. It reads the pictures itself. */
const publicationOrdinal = 1;
const label = HTML_PUBLISH_CAPABILITY;

export function createHtmlPublishAdapter(copy: ConversationCopy = defaultPersistedConversationCopy): ToolAdapter {
  const offers = [{ capability: HTML_PUBLISH_CAPABILITY, specVersions: [HTML_PUBLISH_SPEC_VERSION] }];
  return {
    id: HTML_PUBLISH_ADAPTER_ID,
    version: HTML_PUBLISH_ADAPTER_VERSION,
    digest: adapterContractDigest({
      id: HTML_PUBLISH_ADAPTER_ID,
      version: HTML_PUBLISH_ADAPTER_VERSION,
      capabilities: [HTML_PUBLISH_CAPABILITY],
      specVersion: HTML_PUBLISH_SPEC_VERSION,
      tags: ['self-contained-html-v1'],
    }),
    offers,
    effectEnvelope: ['asset.read', 'artifact.write'],
    availability: (context) => ({ available: offersContext(offers, context) }),
    plan({ sessionId, input }) {
      const { html } = normalizeHtmlPublishInput(input);
      const handles = extractHtmlAssetIds(html)
        .map((versionId) => assetVersionHandle(sessionId, versionId))
        .sort();
      return {
        schema: 'ambrel.tool-effects.v1',
        capability: HTML_PUBLISH_CAPABILITY,
        specVersion: HTML_PUBLISH_SPEC_VERSION,
        resourceKeys: ['artifact-publish:local:mutation', ...handles.map((handle) => `${handle}:read`)].sort(),
        effects: [
          { ordinal: 0, type: 'asset.read', handles, dataClass: 'confidential' },
          { ordinal: publicationOrdinal, type: 'artifact.write', kinds: ['html'], count: 1 },
        ],
        idempotency: 'effect_key',
        recovery: 'replay',
        cancellation: 'cooperative',
        requiredGates: ['artifact.verification'],
      };
    },
    async invoke({ input, signal }, control) {
      signal.throwIfAborted();
      await control.reportProgress(35, copy('durable.progress.htmlBuilding'));
      const outcome = await control.executeEffect(publicationOrdinal, input);
      await control.reportProgress(95, copy('durable.progress.htmlPublished'));
      return outcome;
    },
  };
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
