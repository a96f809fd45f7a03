/*
 * Adds one asset version to the personal library once the user has approved it. The plan declares
 * a read of the version and a change to the catalog; invoking the adapter asks the runtime to
 * carry out only the change. The effect handler then checks the grant, normalizes the request anew
 * and leaves the writing to the collect service. Plan and handler derive their resource keys from
 * the same function, so the service is given the keys that were planned. The last functions
 * describe the same call as a durable task.
 */
import {
  type ConversationCopy,
  defaultPersistedConversationCopy,
} from '../../shared/copy/persisted-conversation-copy.js';
import { stableToolId } from '../kernel/tool-json.js';
import type { DurableTaskSpec } from '../modules/durable-task/durable-task-spec.js';
import {
  type AssetCollectEffectService,
  type AssetCollection,
  assetCollectToolName,
} from '../modules/tool-effects/asset-collect-effect-service.js';
import { persistableToolJson } from '../tool-runtime/persistable-tool-json.js';
import type { ToolAdapter, ToolDefinition } from '../tool-runtime/tool-adapter.js';
import type { ToolEffect, ToolEffectHandler } from '../tool-runtime/tool-effects.js';
import {
  adapterContractDigest,
  assetVersionHandle,
  decodeSingleItemInput,
  OPAQUE_ID_PATTERN,
  objectInput,
  offersContext,
  servesExecution,
  singleItemDurableTaskSpec,
  toolCallDurableTaskId,
} from './adapter-shape.js';

/**
 * Goes into the adapter digest, the plan, the durable task and its id, so a change of this text
 * changes all of them.
 */
export const ASSET_COLLECT_CAPABILITY = 'asset.catalog.collect';
export const ASSET_COLLECT_ITEM_ID = 'collect';
export const ASSET_COLLECT_SPEC_VERSION = 1;

const adapterId = 'builtin.asset.mutations.sqlite';
const adapterVersion = '1';
/**
 * The tag that an output has to carry in its schema field, not a JSON schema.
 */
const outputSchema = 'ambrel.asset.catalog.collect.v1';
const longestOutput = 32 * 1024;
/** There is one personal library, so collections from every conversation wait for one another. */
const personalCatalogKey = `asset-catalog:${stableToolId('ambrel.personal-catalog-lock.v1', ['ambrel.local', 'local-user'])}:mutation`;

export function normalizeAssetCollectInput(value: unknown): { versionId: string } {
  const input = objectInput(value, `${ASSET_COLLECT_CAPABILITY} input`);
  if (Object.keys(input).some((name) => name !== 'versionId')) {
    throw new Error(`${ASSET_COLLECT_CAPABILITY} input only allows versionId`);
  }
  // A missing versionId passes the test of the names above and is refused here.
  if (!isOpaqueId(input.versionId)) throw new Error(`${ASSET_COLLECT_CAPABILITY} versionId is invalid`);
  return { versionId: input.versionId };
}

/**
 * Builds the output anew from the known fields. Unlike the input, where a further field is an
 * error, further fields of the output or its assetRef are dropped.
 */
function normalizeAssetCollectOutput(value: unknown): AssetCollection {
  const { schema, scopeId, assetRef } = objectInput(value, `${ASSET_COLLECT_CAPABILITY} output`);
  if (schema !== outputSchema) throw new Error(`${ASSET_COLLECT_CAPABILITY} output schema is invalid`);
  const { assetId, versionId, shape } = objectInput(assetRef, 'AssetRef');
  const isShape = shape === 'file' || shape === 'files' || shape === 'folder';
  if (!isOpaqueId(assetId) || !isOpaqueId(versionId) || !isShape) throw new Error('AssetRef is invalid');
  if (!isOpaqueId(scopeId)) throw new Error(`${ASSET_COLLECT_CAPABILITY} scopeId is invalid`);
  const output: AssetCollection = { schema, scopeId, assetRef: { assetId, versionId, shape } };
  // Called for its check against the limit of 32768; what it returns is not used.
  persistableToolJson(`${ASSET_COLLECT_CAPABILITY} output`, output, longestOutput);
  return output;
}

/**
 * The functions above reach this constant only when they are called. A call made while the module
 * is still loading would fail.
 */
const isOpaqueId = (value: unknown): value is string => typeof value === 'string' && OPAQUE_ID_PATTERN.test(value);

export const assetCollectToolDefinition: ToolDefinition = {
  spec: {
    capability: ASSET_COLLECT_CAPABILITY,
    specVersion: ASSET_COLLECT_SPEC_VERSION,
    category: 'asset',
    model: {
      name: assetCollectToolName,
      description:
        'Only when the user explicitly asks to collect or save an asset, add one authorized and verified immutable file Asset Version from the current Session to the local personal asset library. Pass only a versionId returned by asset.version.inspect or a catalog query; paths, URLs, scope, hashes, and approvalId are not accepted. User confirmation is required, and this action does not create a Vevavi node.',
      inputSchema: {
        type: 'object',
        additionalProperties: false,
        required: ['versionId'],
        properties: { versionId: { type: 'string', minLength: 1, maxLength: 240 } },
      },
    },
    outputSchema: { type: 'object', additionalProperties: false },
  },
  normalizeInput: normalizeAssetCollectInput,
  normalizeOutput: normalizeAssetCollectOutput,
};

export function createAssetCollectAdapter(copy: ConversationCopy = defaultPersistedConversationCopy): ToolAdapter {
  // The same list is published as the offers and asked for availability, so the two cannot drift
  // apart.
  const offers = [{ capability: ASSET_COLLECT_CAPABILITY, specVersions: [ASSET_COLLECT_SPEC_VERSION] }];
  return {
    id: adapterId,
    version: adapterVersion,
    digest: adapterContractDigest({
      id: adapterId,
      version: adapterVersion,
      capabilities: [ASSET_COLLECT_CAPABILITY],
      specVersion: ASSET_COLLECT_SPEC_VERSION,
    }),
    effectEnvelope: ['asset.read', 'asset.catalog.mutate'],
    offers,
    availability: (context) => ({ available: offersContext(offers, context) }),

    // The position of the catalog change matters: ordinal 1 is also written into invoke and into
    // isGranted, and the three have to be changed together.
    plan({ sessionId, input }) {
      const { versionId } = normalizeAssetCollectInput(input);
      return {
        schema: 'ambrel.tool-effects.v1',
        capability: ASSET_COLLECT_CAPABILITY,
        specVersion: ASSET_COLLECT_SPEC_VERSION,
        resourceKeys: resourceKeysOf(sessionId, versionId),
        effects: [
          {
            ordinal: 0,
            type: 'asset.read',
            handles: [assetVersionHandle(sessionId, versionId)],
            dataClass: 'internal',
          },
          { ordinal: 1, type: 'asset.catalog.mutate', scope: 'personal', operations: ['collect'] },
        ],
        idempotency: 'effect_key',
        recovery: 'replay',
        cancellation: 'cooperative',
        requiredGates: ['user.approval'],
      };
    },

    // The signal is tested here only before the work starts. Once the effect has returned, its
    // outcome is passed on even if an abort came meanwhile, because the collection is then already
    // made.
    async invoke({ input, signal }, control) {
      signal.throwIfAborted();
      await control.reportProgress(35, copy('durable.progress.assetCollecting'));
      const outcome = await control.executeEffect(1, input);
      await control.reportProgress(95, copy('durable.progress.assetMutationSaved'));
      return outcome;
    },

    // Looks at the message alone, in any letter case. 'SQLITE_BUSY: database is locked' may be
    // tried again, 'AssetRef is invalid' may not. An error that names the condition only in its
    // code property does not match.
    isRetryable: (error) =>
      /SQLITE_BUSY|database is (?:locked|busy)/i.test(error instanceof Error ? error.message : String(error)),
  };
}

/** Sorted, as leases are. */
function resourceKeysOf(sessionId: string, versionId: string): string[] {
  // The version is held for reading and the library for change. Two collections of different
  // versions therefore still meet at the library key.
  return [`${assetVersionHandle(sessionId, versionId)}:read`, personalCatalogKey].sort();
}

export function createAssetCollectEffectHandler(
  collections: Pick<AssetCollectEffectService, 'collect'>,
  adapter: Pick<ToolAdapter, 'digest' | 'offers'>,
): ToolEffectHandler {
  return {
    type: 'asset.catalog.mutate',
    supports: (execution) => servesExecution(adapter, execution),
    // Not an async function: a wrong grant or input throws at once instead of rejecting a promise.
    execute(execution) {
      if (!isGranted(execution.effect)) throw new Error(`${ASSET_COLLECT_CAPABILITY} effect grant is invalid`);
      const input = normalizeAssetCollectInput(execution.request);
      // Keys come from the normalized id, just as in the plan.
      return collections.collect(execution, input, resourceKeysOf(execution.sessionId, input.versionId));
    },
  };
}

/**
 * Matches the whole grant and not just a part: operations of 'collect' and one more are refused.
 * The type is compared first, which lets the compiler read scope and operations after it.
 */
function isGranted(effect: ToolEffect): boolean {
  return (
    effect.type === 'asset.catalog.mutate' &&
    effect.ordinal === 1 &&
    effect.scope === 'personal' &&
    effect.operations.length === 1 &&
    effect.operations[0] === 'collect'
  );
}

export function createAssetCollectDurableTaskSpec(
  sessionId: string,
  input: unknown,
  copy: ConversationCopy = defaultPersistedConversationCopy,
): DurableTaskSpec {
  // Input is normalized before it enters the spec, so a malformed call never becomes a task. The
  // title is worded now, with the copy given here.
  return singleItemDurableTaskSpec({
    label: ASSET_COLLECT_CAPABILITY,
    sessionId,
    capability: ASSET_COLLECT_CAPABILITY,
    itemId: ASSET_COLLECT_ITEM_ID,
    title: copy('durable.task.assetCollect'),
    options: normalizeAssetCollectInput(input),
    retry: { maxAttempts: 2, backoffMs: 100 },
  });
}

/**
 * Uses the same normalizer as the way in, so persisted input is held to the current rules when it
 * is read back.
 */
export const decodeAssetCollectDurableTaskInput = (persisted: unknown) =>
  decodeSingleItemInput(persisted, ASSET_COLLECT_CAPABILITY, normalizeAssetCollectInput);

/**
 * Made from the run and the tool call. The versionId plays no part, so collecting one version in
 * two calls gives two identities.
 */
export function assetCollectDurableTaskId(agentRunId: string, toolCallId: string): string {
  const identity = { capability: ASSET_COLLECT_CAPABILITY, agentRunId, toolCallId };
  return toolCallDurableTaskId('asset-mutation', ASSET_COLLECT_CAPABILITY, identity);
}
