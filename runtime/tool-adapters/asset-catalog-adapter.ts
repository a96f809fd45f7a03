/*
 * Answers read-only questions about the asset library: a search, a look at one version, and a page
 * of a version's members. A call is first planned, which turns the input into a single read
 * handle, and then invoked, which normalizes the same input again and sends it to the asset
 * gateway. Answers are rebuilt field by field before they go through the bounded output check. No
 * state is held between calls, so paging rests on the cursor that the caller hands back. The same
 * tools are also wrapped as durable tasks at the end.
 */
import {
  type ConversationCopy,
  defaultPersistedConversationCopy,
} from '../../shared/copy/persisted-conversation-copy.js';
import { stableToolId, type ToolJson } from '../kernel/tool-json.js';
import type { ProjectArtifactDeliveryService } from '../modules/artifact-delivery/project-artifact-delivery-service.js';
import type { AssetFabricGateway, AssetSummary, AssetVersionDetail } from '../modules/asset-fabric/asset-fabric.js';
import type { ToolAdapter } from '../tool-runtime/tool-adapter.js';
import { adapterContract } from './adapter-shape.js';
import {
  ASSET_CATALOG_SPEC_VERSION,
  type AssetCatalogCapability,
  type AssetCatalogInputs,
  assetCatalogToolBindings,
  assetCatalogToolDefinitions,
  normalizeAssetCatalogInput,
} from './asset-catalog-contract.js';
import { durableTool, durableToolTasks } from './durable-tool.js';
import { boundedSafeOutput, safeAssetId, safeAssetText, safeProjectFile } from './safe-asset-output.js';

export * from './asset-catalog-contract.js';

const adapterId = 'builtin.asset.catalog.sqlite';
const adapterVersion = '1';

export interface AssetCatalogReads {
  assetFabric: Pick<AssetFabricGateway, 'searchAssets' | 'getVersion'>;
  projectFiles: Pick<ProjectArtifactDeliveryService, 'projectFileForVersion'>;
}

/** Reads the library by itself, so there is no effect for anybody else to carry out. */
export function createAssetCatalogAdapter(
  reads: AssetCatalogReads,
  copy: ConversationCopy = defaultPersistedConversationCopy,
): ToolAdapter {
  return {
    ...adapterContract({
      id: adapterId,
      version: adapterVersion,
      capabilities: assetCatalogToolBindings.map(({ capability }) => capability),
      specVersion: ASSET_CATALOG_SPEC_VERSION,
    }),
    effectEnvelope: ['asset.read'],

    // Input is normalized here too, so a malformed call throws before it has a plan.
    plan({ capability, sessionId, input }) {
      const what = normalizeAssetCatalogInput(capability as AssetCatalogCapability, input);
      // Inspect and members are known by their version, a search by its scope, or by 'all' without
      // one. Query, cursor and limit are left out: a search for 'cat' at cursor 0 and at cursor 20
      // both give 'all', and so share one handle.
      const identity = 'versionId' in what ? what.versionId : (what.scopeId ?? 'all');
      const handle = `asset-catalog:${stableToolId('ambrel.asset-catalog-read-handle.v1', [sessionId, capability, identity])}`;
      return {
        schema: 'ambrel.tool-effects.v1',
        capability,
        specVersion: ASSET_CATALOG_SPEC_VERSION,
        resourceKeys: [`${handle}:read`],
        effects: [{ ordinal: 0, type: 'asset.read', handles: [handle], dataClass: 'internal' }],
        idempotency: 'read_only',
        recovery: 'replay',
        cancellation: 'cooperative',
        requiredGates: [],
      };
    },

    async invoke({ capability, sessionId, input, signal }, { reportProgress }) {
      signal.throwIfAborted();
      await reportProgress(30, copy('durable.progress.assetCatalogReading'));
      const output = read(reads, capability as AssetCatalogCapability, { sessionId, input, signal });
      const value = boundedSafeOutput(capability, { schema: `ambrel.${capability}.v1`, ...output });
      // Catches an abort that arrived while the first progress report was awaited; the answer is
      // then dropped and 90 is not reported.
      signal.throwIfAborted();
      await reportProgress(90, copy('durable.progress.assetCatalogRead'));
      return { value };
    },
  };
}

/**
 * The input is still as the caller gave it; each case of read normalizes it for its own
 * capability.
 */
interface CatalogQuestion {
  sessionId: string;
  input: ToolJson;
  signal: AbortSignal;
}

function read(reads: AssetCatalogReads, capability: AssetCatalogCapability, question: CatalogQuestion) {
  const { sessionId, input } = question;
  switch (capability) {
    case 'asset.catalog.search': {
      const page = reads.assetFabric.searchAssets(sessionId, normalizeAssetCatalogInput(capability, input));
      // What else the page carries is passed on unchanged; only the items are rebuilt.
      return { ...page, items: page.items.map(safeSummary) };
    }
    case 'asset.version.inspect':
      return { asset: safeVersion(reads, sessionId, normalizeAssetCatalogInput(capability, input).versionId) };
    case 'asset.members.list':
      return listMembers(reads, question, normalizeAssetCatalogInput(capability, input));
  }
}

function safeSummary(asset: AssetSummary) {
  return { ...safeFields(asset), scopeId: safeAssetId(asset.scopeId, 'scopeId') };
}

/**
 * The project file is looked up by the id that the gateway returned. Without such a file the field
 * is left out, not set to undefined or null.
 */
function safeVersion({ assetFabric, projectFiles }: AssetCatalogReads, sessionId: string, versionId: string) {
  const version = assetFabric.getVersion(sessionId, versionId);
  const file = projectFiles.projectFileForVersion(sessionId, version.versionId);
  const projectFile = file && safeProjectFile(file);
  return {
    ...safeFields(version),
    versionNumber: version.versionNumber,
    ...(projectFile && { projectFile }),
  };
}

/**
 * Fields are picked by name, so one that is added to the gateway's types stays out of the answer
 * until it is listed here.
 */
function safeFields(asset: AssetSummary | AssetVersionDetail) {
  const { assetId, versionId, shape, name, mediaKind, totalBytes, itemCount, integrityStatus } = asset;
  return {
    assetId: safeAssetId(assetId, 'assetId'),
    versionId: safeAssetId(versionId, 'versionId'),
    shape,
    name: safeAssetText(name),
    mediaKind,
    totalBytes,
    itemCount,
    integrityStatus,
  };
}

/** Each member is read for itself, because the session may be allowed the whole and not a part. */
function listMembers(
  { assetFabric }: AssetCatalogReads,
  { sessionId, signal }: CatalogQuestion,
  { versionId, cursor, limit }: AssetCatalogInputs['asset.members.list'],
) {
  const { shape, members } = assetFabric.getVersion(sessionId, versionId);
  // With 120 members, cursor 50 and limit 50 give members 50 to 99 and nextCursor 100. Cursor 100
  // then gives the last 20 and no nextCursor, which ends the paging. A cursor past the end gives
  // an empty list with the true total.
  const end = cursor + limit;
  return {
    versionId,
    shape,
    total: members.length,
    members: members.slice(cursor, end).map(({ ordinal, versionId: memberId, role }) => {
      signal.throwIfAborted();
      // If this read throws for one member, the whole page fails; no member is skipped silently.
      const { name, mediaKind, totalBytes } = assetFabric.getVersion(sessionId, memberId);
      return {
        ordinal,
        versionId: safeAssetId(memberId, 'member.versionId'),
        name: safeAssetText(name),
        mediaKind,
        totalBytes,
        ...(role && { role: safeAssetText(role) }),
      };
    }),
    ...(end < members.length && { nextCursor: end }),
  };
}

/**
 * Definitions are mapped from the same bindings in the same order, so each index finds its
 * partner. Sorting or filtering one list alone would join a tool to another's definition.
 */
export const assetCatalogTools = assetCatalogToolBindings.map((binding, index) =>
  durableTool({
    ...binding,
    definition: assetCatalogToolDefinitions[index]!,
    family: 'asset-catalog',
    retry: { maxAttempts: 2, backoffMs: 100 },
    isFamilyShared: true,
    stepKind: 'read',
    recoveryDetailKey: 'durable.recovery.assetCatalog',
    isOnCanvas: false,
  }),
);
export const {
  createSpec: createAssetCatalogDurableTaskSpec,
  decodeInput: decodeAssetCatalogDurableTaskInput,
  taskId: assetCatalogDurableTaskId,
} = durableToolTasks<AssetCatalogCapability>(assetCatalogTools);
