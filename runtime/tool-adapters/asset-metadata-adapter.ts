/*
 * Reads technical facts about one indexed asset by probing its file. The plan declares reading the
 * asset, reading the file and starting the probe, but invoking the adapter executes only the last
 * of these. The handler compares the grant and the input hash before it resolves the asset for the
 * session, then runs the probe and joins what the index knows with what the probe saw. The joined
 * record passes the output check before it is returned. Planning needs neither the file nor the
 * probe.
 */
import { isDeepStrictEqual } from 'node:util';
import { cutText, foldWhiteSpace } from '../../platform/file-names.js';
import { exactRecord, flag, matching, oneOf, text, wholeNumber } from '../../shared/contracts/value-tests.js';
import {
  type ConversationCopy,
  defaultPersistedConversationCopy,
} from '../../shared/copy/persisted-conversation-copy.js';
import { mediaKinds } from '../../shared/files/media-formats.js';
import { cloneToolJson, hashToolJson, stableToolId, type ToolJson } from '../kernel/tool-json.js';
import type { LocalAssetToolGrant, RuntimeAssetAccessService } from '../modules/assets/runtime-asset-access-service.js';
import type { ToolAdapter, ToolDefinition } from '../tool-runtime/tool-adapter.js';
import type { ToolEffect, ToolEffectHandler } from '../tool-runtime/tool-effects.js';
import { adapterContract, objectInput, servesExecution } from './adapter-shape.js';
import { durableTool } from './durable-tool.js';
import {
  type FileMetadata,
  type FileMetadataProbe,
  fileMetadataProbeVersion,
  mediaTypePattern,
} from './system-file-metadata-probe.js';

export const ASSET_METADATA_CAPABILITY = 'asset.metadata.inspect';
export const ASSET_METADATA_AGENT_TOOL_NAME = 'asset_metadata_inspect';
export const ASSET_METADATA_ITEM_ID = 'metadata';
export const ASSET_METADATA_SPEC_VERSION = 1;
const ASSET_METADATA_ADAPTER_ID = 'builtin.asset.metadata.file';
const ASSET_METADATA_ADAPTER_VERSION = '1';
const ASSET_METADATA_PROCESS_CLASS = 'builtin.asset.metadata.file-v1';

const label = ASSET_METADATA_CAPABILITY;
const longestName = 240;
const mostOutputBytes = 32 * 1024;

/**
 * Shared by the plan, by invoke through its ordinal and by the handler's comparison. A change here
 * reaches all three, but a grant planned with the earlier value is then refused.
 */
const probing: ToolEffect = {
  ordinal: 2,
  type: 'process.spawn',
  classes: [ASSET_METADATA_PROCESS_CLASS],
  access: 'read_only',
};

export function normalizeAssetMetadataInput(value: unknown): { itemId: string } {
  const { itemId, ...others } = objectInput(value, `${label} input`);
  if (Object.keys(others).length > 0) throw new Error(`${label} only accepts itemId`);
  // Length is measured before trimming: ' a1 ' becomes 'a1', but an id of 239 characters with a
  // space on both sides counts 241 and is refused.
  if (typeof itemId !== 'string' || !itemId.trim() || itemId.length > longestName) {
    throw new Error(`${label} itemId is invalid`);
  }
  return { itemId: itemId.trim() };
}

/**
 * The fields an asset has to have; dimensions are optional and checked apart. familyId gets no
 * real limit of its own, so the byte limit on the whole output is what bounds it.
 */
const isAsset = {
  itemId: text(longestName),
  familyId: text(Number.MAX_SAFE_INTEGER),
  version: wholeNumber(0),
  name: text(longestName),
  kind: oneOf(...mediaKinds),
  byteSize: wholeNumber(0),
  mediaType: matching(mediaTypePattern),
  observedContentHash: matching(/^[a-f0-9]{64}$/),
  changedSinceIndexed: flag,
};

export function normalizeMetadataOutput(value: unknown): ToolJson {
  const output = objectInput(value, `${label} output`);
  if (output.schema !== 'ambrel.asset-metadata.v1') throw new Error(`${label} output schema is invalid`);
  // Dimensions are taken off first, so that the record test sees just the fields it lists.
  const { dimensions, ...asset } = objectInput(output.asset, `${label} output.asset`);
  if (!exactRecord(isAsset)(asset)) throw new Error(`${label} output.asset is invalid`);
  // Width and height are needed together, as finite numbers: strings, NaN and a lone width are
  // refused.
  const areDimensions = exactRecord({ width: Number.isFinite, height: Number.isFinite });
  if (dimensions !== undefined && !areDimensions(dimensions)) {
    throw new Error(`${label} output.dimensions is invalid`);
  }
  // Counts UTF-8 bytes of the JSON text and not characters, so names outside ASCII weigh more.
  if (Buffer.byteLength(JSON.stringify(output)) > mostOutputBytes) {
    throw new Error(`${label} output exceeds the safe limit`);
  }
  return cloneToolJson(output as ToolJson);
}

export const assetMetadataToolDefinition: ToolDefinition = {
  spec: {
    capability: ASSET_METADATA_CAPABILITY,
    specVersion: ASSET_METADATA_SPEC_VERSION,
    category: 'asset',
    model: {
      name: ASSET_METADATA_AGENT_TOOL_NAME,
      description:
        'Read technical metadata for one indexed asset in the current Session. The input must be an itemId returned by vevavi_inspect or the asset library; do not pass a Vevavi nodeId, path, URL, command, or arguments. This is read-only and does not create or modify Vevavi nodes, Artifacts, or history.',
      inputSchema: {
        type: 'object',
        additionalProperties: false,
        required: ['itemId'],
        properties: { itemId: { type: 'string', minLength: 1, maxLength: longestName } },
      },
    },
    outputSchema: { type: 'object', additionalProperties: false, required: ['schema', 'asset'] },
  },
  normalizeInput: normalizeAssetMetadataInput,
  normalizeOutput: normalizeMetadataOutput,
};

export function createAssetMetadataAdapter(
  probe: Pick<FileMetadataProbe, 'available' | 'digest'>,
  copy: ConversationCopy = defaultPersistedConversationCopy,
): ToolAdapter {
  // The probe's version and digest are tags of the contract, which ties the adapter to the probe
  // it was created with. Both are read once, at creation.
  const contract = adapterContract({
    id: ASSET_METADATA_ADAPTER_ID,
    version: ASSET_METADATA_ADAPTER_VERSION,
    capabilities: [ASSET_METADATA_CAPABILITY],
    specVersion: ASSET_METADATA_SPEC_VERSION,
    tags: [fileMetadataProbeVersion, probe.digest],
  });
  return {
    ...contract,
    effectEnvelope: ['asset.read', 'filesystem.read', 'process.spawn'],
    // The probe is asked anew at each call. Without it the context is not considered, and the user
    // gets a reason in words.
    availability: (context) =>
      probe.available
        ? { available: contract.availability(context).available }
        : { available: false, reason: copy('durable.assetMetadataUnavailable') },

    plan({ sessionId, input }) {
      const { itemId } = normalizeAssetMetadataInput(input);
      // One handle names the asset, its read key and the scope of the file read, so the plan shows
      // no path. Session and item both go into it, so it is tied to the session that asks.
      const handle = `asset-version:${stableToolId('ambrel.asset-local-handle.v1', [sessionId, itemId])}`;
      return {
        schema: 'ambrel.tool-effects.v1',
        capability: ASSET_METADATA_CAPABILITY,
        specVersion: ASSET_METADATA_SPEC_VERSION,
        resourceKeys: [`${handle}:read`, 'process:asset-metadata:file:read'],
        effects: [
          { ordinal: 0, type: 'asset.read', handles: [handle], dataClass: 'confidential' },
          { ordinal: 1, type: 'filesystem.read', scopes: [handle], managedOnly: false },
          probing,
        ],
        idempotency: 'read_only',
        recovery: 'replay',
        cancellation: 'cooperative',
        requiredGates: [],
      };
    },

    async invoke({ input, signal }, control) {
      signal.throwIfAborted();
      await control.reportProgress(30, copy('durable.progress.assetMetadataAuthorizing'));
      // The input is passed on as it came; the handler normalizes it for itself.
      const outcome = await control.executeEffect(probing.ordinal, input);
      await control.reportProgress(90, copy('durable.progress.assetMetadataRead'));
      return outcome;
    },
  };
}

export function createAssetMetadataProcessHandler(parts: {
  assetAccess: Pick<RuntimeAssetAccessService, 'resolveLocalAssetForTool'>;
  probe: Pick<FileMetadataProbe, 'inspect'>;
  adapter: Pick<ToolAdapter, 'digest' | 'offers'>;
  copy?: ConversationCopy;
}): ToolEffectHandler {
  const { assetAccess, probe, adapter, copy = defaultPersistedConversationCopy } = parts;
  return {
    type: 'process.spawn',
    supports: (execution) => servesExecution(adapter, execution),
    async execute({ effect, request, inputHash, sessionId, signal }) {
      // The grant has to equal the planned effect in full. One more process class or another
      // access is refused before anything is looked up.
      if (!isDeepStrictEqual(effect, probing)) throw new Error('Asset metadata effect grant is invalid');
      const input = normalizeAssetMetadataInput(request);
      // Hashes the normalized input. A request of ' a1 ' therefore fits only an inputHash that was
      // made from 'a1'.
      if (hashToolJson('ambrel.tool-input.v1', input) !== inputHash) {
        throw new Error('Asset metadata effect inputHash does not match');
      }
      const grant = assetAccess.resolveLocalAssetForTool(sessionId, input.itemId);
      const metadata = await probe.inspect(grant, signal);
      // Drops the result when the abort came during the probe, even if the probe itself finished.
      signal.throwIfAborted();
      // A name of nothing but control characters and spaces comes out empty, and the wording for
      // an untitled asset takes its place.
      const name = safeName(grant.name) || copy('durable.assetUntitled');
      return { value: normalizeMetadataOutput(describe(grant, metadata, name)) };
    },
  };
}

function describe(grant: LocalAssetToolGrant, metadata: FileMetadata, name: string) {
  const { itemId, familyId, version, kind, width, height, indexedSize, indexedContentHash } = grant;
  const { byteSize, mediaType, observedContentHash } = metadata;
  // A size or hash missing from the index is replaced by the observed one and so counts as equal.
  // With an indexed size of 900, no indexed hash and 1000 bytes observed, the asset is reported as
  // changed; with neither indexed, as unchanged.
  const isSame =
    (indexedSize ?? byteSize) === byteSize && (indexedContentHash ?? observedContentHash) === observedContentHash;
  // Dimensions come from the index and not from the probe, and are left out unless both are
  // finite.
  const hasDimensions = Number.isFinite(width) && Number.isFinite(height);
  return {
    schema: 'ambrel.asset-metadata.v1',
    asset: {
      itemId,
      familyId,
      version,
      name,
      kind,
      byteSize,
      mediaType,
      observedContentHash,
      changedSinceIndexed: !isSame,
      ...(hasDimensions && { dimensions: { width, height } }),
    },
  };
}

/**
 * Control characters become spaces first, so a line break still parts two words: 'a\nb' gives 'a
 * b'. Cutting comes last and keeps the name within the limit that the output check sets.
 */
const safeName = (name: string) => cutText(foldWhiteSpace(name.replace(/\p{Cc}/gu, ' ')).trim(), longestName);

export const assetMetadataTool = durableTool({
  definition: assetMetadataToolDefinition,
  family: 'asset-metadata-inspect',
  itemId: ASSET_METADATA_ITEM_ID,
  titleKey: 'durable.task.assetMetadata',
  retry: { maxAttempts: 2, backoffMs: 100 },
  stepKind: 'read',
  recoveryDetailKey: 'durable.recovery.assetMetadata',
  isOnCanvas: false,
  // Only the exact value '1' turns the tool on; 'true' or an unset variable leaves it off.
  isEnabled: (environment) => environment.AMBREL_TOOL_RUNTIME_ASSET_METADATA === '1',
});
export const {
  createSpec: createAssetMetadataDurableTaskSpec,
  decodeInput: decodeAssetMetadataDurableTaskInput,
  taskId: assetMetadataDurableTaskId,
} = assetMetadataTool;
