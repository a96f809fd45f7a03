import { readVerifiedAssetBytes } from '../../platform/asset-file-broker.js';
import type { AssetAccessDescriptor } from '../../shared/contracts/assets.js';
import { extractHtmlAssetIds } from '../../shared/files/html-asset-placeholders.js';
import { createLocalHtmlArtifact, htmlEmbeddingLimits } from '../providers/create-local-html-artifact.js';
import type { LocalSourceImage } from '../providers/transform-local-images.js';
import type { Services } from '../store/store-services.js';
import type { ToolAdapter } from '../tool-runtime/tool-adapter.js';
import type { ToolEffectExecution, ToolEffectHandler, ToolOutcome } from '../tool-runtime/tool-effects.js';
import { grantsOneArtifact, servesExecution } from './adapter-shape.js';
import {
  HTML_PUBLISH_ADAPTER_ID,
  HTML_PUBLISH_AGENT_TOOL_NAME,
  HTML_PUBLISH_CAPABILITY,
  type HtmlPublishInput,
  normalizeHtmlPublishInput,
} from './html-publish-contract.js';
import { type HtmlPublicationServices, htmlPublishTool, publishHtmlPage } from './publish-html-page.js';

export interface HtmlPublishEffectParts {
  services: HtmlPublicationServices &
    Services<'runtimeAssetAccess' | 'artifactObjectManifests' | 'artifactVerification' | 'durableTaskAtomicEffects'>;
  artifactRoot: string;
}

/** Makes one file of a page and the pictures that it names, and publishes it once a browser has shown it. */
export function createHtmlPublishEffectHandler(
  parts: HtmlPublishEffectParts,
  adapter: Pick<ToolAdapter, 'digest' | 'offers'>,
): ToolEffectHandler {
  return {
    type: 'artifact.write',
    supports: (execution) => servesExecution(adapter, execution),
    execute: (execution) => publish(parts, execution),
  };
}

async function publish(
  { services, artifactRoot }: HtmlPublishEffectParts,
  execution: ToolEffectExecution,
): Promise<ToolOutcome> {
  const { effect, sessionId, durableTaskId, itemId, receiptId, signal } = execution;
  if (!grantsOneArtifact(effect, 'html')) throw new Error(`${HTML_PUBLISH_CAPABILITY} effect grant is invalid`);
  const input = normalizeHtmlPublishInput(execution.request);
  const published = services.artifactEffects.find(htmlPublishTool, execution, input);
  if (published) return published;

  const sources = await readSources(services, execution, input);
  const owner = services.durableTaskAtomicEffects.getToolEffectIdentity(durableTaskId, itemId, {
    sessionId,
    capability: HTML_PUBLISH_CAPABILITY,
    modelToolName: HTML_PUBLISH_AGENT_TOOL_NAME,
  });
  // The same for every attempt, so that each one finds what those before it have written.
  const artifactExecutionId = `local.html.publish:${receiptId}`;
  const artifact = await createLocalHtmlArtifact({
    ...input,
    sources,
    artifactRoot,
    executionId: artifactExecutionId,
    manifestLifecycle: services.artifactObjectManifests.lifecycle({
      sessionId,
      agentToolCallId: owner.agentToolCallId,
      ownerKind: 'tool_receipt',
      ownerId: receiptId,
    }),
    signal,
  });
  const verification = await services.artifactVerification.verifyArtifacts({
    ...owner,
    sessionId,
    items: [artifact],
    requirement: {
      capability: HTML_PUBLISH_CAPABILITY,
      provider: HTML_PUBLISH_ADAPTER_ID,
      goal: input.title,
      criteria: [
        'HTML must be self-contained and must not include scripts, event handlers, or external network resources.',
        `It should correctly embed ${artifact.embeddedAssetCount} exact Asset Versions.`,
      ],
      sourceItemIds: sources.map(({ id }) => id),
    },
    signal,
  });
  return publishHtmlPage(services, { ...owner, execution, input, artifact, artifactExecutionId, verification });
}

async function readSources(
  { runtimeAssetAccess }: Services<'runtimeAssetAccess'>,
  { sessionId, signal }: ToolEffectExecution,
  { html }: HtmlPublishInput,
): Promise<LocalSourceImage[]> {
  const descriptors = extractHtmlAssetIds(html).map((id) => runtimeAssetAccess.resolveHtmlEmbedSource(sessionId, id));
  assertSizes(descriptors);
  const sources: LocalSourceImage[] = [];
  for (const descriptor of descriptors) {
    signal.throwIfAborted();
    const bytes = await readVerifiedAssetBytes(descriptor, htmlEmbeddingLimits.imageBytes);
    sources.push({ id: descriptor.assetRef.versionId, name: descriptor.name, bytes });
  }
  return sources;
}

/** Before any of them is read. */
function assertSizes(descriptors: readonly AssetAccessDescriptor[]): void {
  const { imageBytes, totalImageBytes } = htmlEmbeddingLimits;
  if (descriptors.some(({ totalBytes }) => totalBytes > imageBytes)) {
    throw new Error('An embedded HTML Asset Version exceeds 8 MB');
  }
  if (descriptors.reduce((total, { totalBytes }) => total + totalBytes, 0) > totalImageBytes) {
    throw new Error('Total embedded HTML Asset Versions exceed 24 MB');
  }
}
