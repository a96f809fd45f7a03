/*
 * Publishes a verified HTML page as an asset of its session and settles the tool effect that
 * ordered it. One synchronous unit of work checks the file and its verification, ingests the
 * asset, records its gate, prepares the delivery and settles the effect, in that order, since
 * later steps use the ids from earlier ones. The item built there goes on to the project folder
 * sync once the unit of work has ended.
 */
import { extractHtmlAssetIds } from '../../shared/files/html-asset-placeholders.js';
import { stableToolId } from '../kernel/tool-json.js';
import type { ArtifactTool, MadeArtifact } from '../modules/tool-effects/artifact-effect-service.js';
import { assertArtifactFileMatches } from '../project-folder/asset-file-guards.js';
import type { LocalHtmlArtifact } from '../providers/create-local-html-artifact.js';
import type { Services } from '../store/store-services.js';
import type { ToolOutcome } from '../tool-runtime/tool-effects.js';
import {
  HTML_PUBLISH_ADAPTER_ID,
  HTML_PUBLISH_AGENT_TOOL_NAME,
  type HtmlPublishInput,
  normalizeHtmlPublication,
} from './html-publish-contract.js';

export type HtmlPublicationServices = Services<
  | 'artifactEffects'
  | 'artifactVerifications'
  | 'assetFabric'
  | 'safeAssetLabel'
  | 'conversationCopy'
  | 'projectArtifactDeliveryService'
  | 'unitOfWork'
>;

export type HtmlPage = MadeArtifact<HtmlPublishInput, LocalHtmlArtifact>;

export const htmlPublishTool: ArtifactTool = {
  subject: 'HTML publish',
  modelToolName: HTML_PUBLISH_AGENT_TOOL_NAME,
  kind: 'html',
};

/**
 * Lists the page in the library of the project, and copies it into the project folder afterwards. The copy is noted in the
 * same change: when it fails, the next start makes up for it.
 */
export async function applyHtmlEffect(services: HtmlPublicationServices, page: HtmlPage): Promise<ToolOutcome> {
  const { projectArtifactDeliveryService: projectFiles, unitOfWork } = services;
  const { sessionId } = page.execution;
  // Whatever throws in here also skips the sync below, so a page that could not be ingested is not
  // copied. The item comes out beside the outcome because the sync needs its asset reference.
  const { outcome, item } = unitOfWork.run(() => ingestPage(services, page));
  await projectFiles.syncGeneratedArtifactsToProject(sessionId, [item], { strict: false });
  return outcome;
}

function ingestPage(services: HtmlPublicationServices, page: HtmlPage) {
  const { artifactVerifications, assetFabric, safeAssetLabel, conversationCopy } = services;
  const { execution, input, artifact, agentToolCallId, verification } = page;
  const { sessionId, effectId } = execution;
  // Others may have changed the file since the browser has shown it.
  assertArtifactFileMatches(artifact);
  // The answer is looked up by artifact id. The verification id found for this page goes into the
  // metadata of the asset and is the source of the gate below.
  const verificationId = artifactVerifications
    .assertDeliveryPassed({ sessionId, agentToolCallId, items: [artifact], gate: verification })
    .get(artifact.id)!;

  const name = safeAssetLabel(artifact.name);
  const { size, contentHash, localPath, embeddedAssetCount } = artifact;
  // The key and both ids are built from the effect id, not from name or content: effect e1 has the
  // key tool-publish:e1 each time it is applied. Changing one of these strings would give an
  // effect other ids than it had before.
  const { assetId, versionId } = assetFabric.ingestAsset(sessionId, {
    ingestKey: `tool-publish:${effectId}`,
    assetId: stableToolId('ambrel.artifact-publish.asset.v1', [effectId]),
    versionId: stableToolId('ambrel.artifact-publish.version.v1', [effectId]),
    name,
    kind: 'html',
    shape: 'file',
    contentDigest: contentHash,
    totalBytes: size,
    integrityStatus: 'verified',
    replica: { runtimeLocator: localPath },
    metadata: {
      sourceItemId: artifact.id,
      verificationId,
      provider: HTML_PUBLISH_ADAPTER_ID,
      sourceVersionIds: extractHtmlAssetIds(input.html),
    },
  });
  // The gate is recorded for a version, so the version has to be ingested first.
  const verificationGateId = assetFabric.recordArtifactVerificationGate(sessionId, versionId, {
    sourceVerificationId: verificationId,
  });
  // Name and reference come after the spread, so that the safe label replaces the artifact's own
  // name.
  const item = { ...artifact, name, assetRef: { assetId, versionId, shape: 'file' as const } };
  services.projectArtifactDeliveryService.prepareProjectArtifactDeliveries(sessionId, [item]);
  // Comes last, because the result names the asset and the settlement names the gate, and both
  // must exist by then.
  const outcome = services.artifactEffects.settle(htmlPublishTool, page, {
    result: normalizeHtmlPublication({
      schema: 'ambrel.document.html.publish.v1',
      assetRef: item.assetRef,
      name,
      kind: 'html',
      size,
      embeddedAssetCount,
      status: 'published',
    }),
    verificationGateId,
    itemDetail: conversationCopy('durable.effect.htmlPublishedAtomic'),
    toolCallDetail: conversationCopy('durable.effect.htmlPublished'),
  });
  return { outcome, item };
}
