/*
 * Carries out an HTML publication. The shared artifact handler calls the functions given here:
 * `make` resolves the pictures that the page names, reads their bytes and builds the file,
 * `requirementOf` states what the result is held to, and `publish` hands the page to the services.
 * The sizes are checked before the first read, so that a hopeless order costs no file access.
 */
import { readVerifiedAssetBytes } from '../../platform/asset-file-broker.js';
import type { AssetAccessDescriptor } from '../../shared/contracts/assets.js';
import { extractHtmlAssetIds } from '../../shared/files/html-asset-placeholders.js';
import { createLocalHtmlArtifact, htmlEmbeddingLimits } from '../providers/create-local-html-artifact.js';
import type { LocalSourceImage } from '../providers/transform-local-images.js';
import type { Services } from '../store/store-services.js';
import type { ToolAdapter } from '../tool-runtime/tool-adapter.js';
import type { ToolEffectHandler } from '../tool-runtime/tool-effects.js';
import { applyHtmlEffect, type HtmlPublicationServices, htmlPublishTool } from './apply-html-effect.js';
import { type ArtifactEffectParts, createArtifactEffectHandler } from './artifact-tool.js';
import { HTML_PUBLISH_CAPABILITY, normalizeHtmlPublishInput } from './html-publish-contract.js';

export interface HtmlPublishEffectParts extends ArtifactEffectParts {
  services: ArtifactEffectParts['services'] & HtmlPublicationServices & Services<'runtimeAssetAccess'>;
}

/** Makes one file of a page and the pictures that it names, and publishes it once a browser has shown it. */
export function createHtmlPublishEffectHandler(parts: HtmlPublishEffectParts, adapter: ToolAdapter): ToolEffectHandler {
  const { services } = parts;
  return createArtifactEffectHandler(parts, {
    tool: htmlPublishTool,
    adapter,
    capability: HTML_PUBLISH_CAPABILITY,
    normalizeInput: normalizeHtmlPublishInput,
    // The session id goes into the resolving of each source, so that access is decided for the
    // session that asked. The ids are all resolved before a byte is read; one that throws ends the
    // work there.
    async make(input, { sessionId, ...place }) {
      const descriptors = extractHtmlAssetIds(input.html).map((versionId) =>
        services.runtimeAssetAccess.resolveHtmlEmbedSource(sessionId, versionId),
      );
      return createLocalHtmlArtifact({ ...input, ...place, sources: await readSources(descriptors, place.signal) });
    },
    // The count comes from the file that was made, the ids from the page that was ordered.
    requirementOf: ({ title, html }, { embeddedAssetCount }) => ({
      goal: title,
      criteria: [
        'HTML must be self-contained and must not include scripts, event handlers, or external network resources.',
        `It should correctly embed ${embeddedAssetCount} exact Asset Versions.`,
      ],
      sourceItemIds: extractHtmlAssetIds(html),
    }),
    publish: (page) => applyHtmlEffect(services, page),
  });
}

/**
 * Reads one picture after the other and keeps the order of the descriptors. No descriptors give an
 * empty list.
 */
async function readSources(
  descriptors: readonly AssetAccessDescriptor[],
  signal: AbortSignal,
): Promise<LocalSourceImage[]> {
  assertSizes(descriptors);
  const sources: LocalSourceImage[] = [];
  for (const descriptor of descriptors) {
    // The read itself does not get the signal, so a cancelled task stops between two pictures and
    // not within one.
    signal.throwIfAborted();
    // The limit is given again for the read, as the earlier check only saw the size that the
    // descriptor states.
    const bytes = await readVerifiedAssetBytes(descriptor, htmlEmbeddingLimits.imageBytes);
    sources.push({ id: descriptor.assetRef.versionId, name: descriptor.name, bytes });
  }
  return sources;
}

/** Refuses too large pictures before any of them is read. */
function assertSizes(descriptors: readonly AssetAccessDescriptor[]): void {
  // Two limits, because each picture may fit while their sum does not: four of 7 MB pass the 8 MB
  // for one, but their 28 MB exceed the 24 MB for all.
  const { imageBytes, totalImageBytes } = htmlEmbeddingLimits;
  if (descriptors.some(({ totalBytes }) => totalBytes > imageBytes)) {
    throw new Error('An embedded HTML Asset Version exceeds 8 MB');
  }
  if (descriptors.reduce((total, { totalBytes }) => total + totalBytes, 0) > totalImageBytes) {
    throw new Error('Total embedded HTML Asset Versions exceed 24 MB');
  }
}
