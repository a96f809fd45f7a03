/*
 * Plans and carries out two changes to one asset version: collecting it in the personal library
 * and projecting it onto a Vevavi. The plan turns the input into a manifest of resource keys,
 * effects and gates, and the invocation then asks for the second of those effects to be executed.
 * The handler for that effect derives the same claims again from the execution and compares them
 * before it calls the service. Both sides get their claims from claimsOf, so a change there moves
 * plan and check together.
 */
import { isDeepStrictEqual } from 'node:util';
import {
  type ConversationCopy,
  defaultPersistedConversationCopy,
} from '../../shared/copy/persisted-conversation-copy.js';
import { stableToolId } from '../kernel/tool-json.js';
import type { VersionEffectCall } from '../modules/tool-effects/apply-version-effect.js';
import type { AssetCollectEffectService } from '../modules/tool-effects/asset-collect-effect-service.js';
import type { AssetProjectionEffectService } from '../modules/tool-effects/asset-projection-effect-service.js';
import type { ToolAdapter, ToolDefinition } from '../tool-runtime/tool-adapter.js';
import type { ToolEffect, ToolEffectHandler, ToolManifest, ToolOutcome } from '../tool-runtime/tool-effects.js';
import { adapterContract, assetVersionHandle, servesExecution } from './adapter-shape.js';
import {
  ASSET_COLLECT_CAPABILITY,
  ASSET_MUTATION_SPEC_VERSION,
  ASSET_PROJECT_CAPABILITY,
  type AssetMutationCapability,
  assetCatalogCollectToolDefinition,
  assetMutationToolBindings,
  normalizeAssetMutationInput,
  vevaviAssetProjectToolDefinition,
} from './asset-mutations-contract.js';
import { durableTool, durableToolTasks } from './durable-tool.js';

export * from './asset-mutations-contract.js';

const adapterId = 'builtin.asset.mutations.sqlite';
const adapterVersion = '1';
/** The lock of the one personal library, for which collections from every conversation wait for one another. */
const personalCatalogKey = `asset-catalog:${stableToolId('ambrel.personal-catalog-lock.v1', ['ambrel.local', 'local-user'])}:mutation`;

/** Collects a version, or puts it on the canvas. */
export function createAssetMutationAdapter(copy: ConversationCopy = defaultPersistedConversationCopy): ToolAdapter {
  return {
    ...adapterContract({
      id: adapterId,
      version: adapterVersion,
      capabilities: assetMutationToolBindings.map(({ capability }) => capability),
      specVersion: ASSET_MUTATION_SPEC_VERSION,
    }),
    effectEnvelope: ['asset.read', 'asset.catalog.mutate', 'vevavi.mutate'],

    // Whatever else the call holds is passed on as place, from which claimsOf reads sessionId and,
    // if there is one, vevaviId. Malformed input throws here, before there is a manifest.
    plan({ capability, input, ...place }) {
      const { versionId } = normalizeAssetMutationInput(capability as AssetMutationCapability, input);
      // Replay rests on the effect key: a repeat under the same key must not change things twice.
      // The two attempts allowed to the durable tools below depend on this as well.
      return {
        schema: 'ambrel.tool-effects.v1',
        capability,
        specVersion: ASSET_MUTATION_SPEC_VERSION,
        ...claimsOf(capability, place, versionId),
        idempotency: 'effect_key',
        recovery: 'replay',
        cancellation: 'cooperative',
      };
    },

    async invoke({ capability, input, signal }, control) {
      // A call that was cancelled before it began stops here, before it reports progress or
      // changes anything.
      signal.throwIfAborted();
      const isCollect = capability === ASSET_COLLECT_CAPABILITY;
      const working = isCollect ? 'durable.progress.assetCollecting' : 'durable.progress.assetProjecting';
      await control.reportProgress(35, copy(working));
      // Ordinal 1 is the change that claimsOf lists after the read at ordinal 0. The input goes on
      // as it came, since the handler normalizes it again. If the effect fails, the 95 percent
      // step is not reported.
      const outcome = await control.executeEffect(1, input);
      await control.reportProgress(95, copy('durable.progress.assetMutationSaved'));
      return outcome;
    },
  };
}

/** What a call needs. Its keys are sorted, as leases are. */
function claimsOf(
  capability: string,
  { sessionId, vevaviId = sessionId }: { sessionId: string; vevaviId?: string },
  versionId: string,
): Pick<ToolManifest, 'resourceKeys' | 'effects' | 'requiredGates'> {
  // The handle is built from the session even when vevaviId names another place. Without a
  // vevaviId the session stands in for it, so a projection in session s claims vevavi:s:mutation.
  const handle = assetVersionHandle(sessionId, versionId);
  const isCollect = capability === ASSET_COLLECT_CAPABILITY;
  const change: ToolEffect = isCollect
    ? { ordinal: 1, type: 'asset.catalog.mutate', scope: 'personal', operations: ['collect'] }
    : { ordinal: 1, type: 'vevavi.mutate', sessionIds: [vevaviId] };
  // The change has to stay second in effects, because invoke asks for ordinal 1 and
  // mutationHandler compares with effects[1].
  return {
    resourceKeys: [`${handle}:read`, isCollect ? personalCatalogKey : `vevavi:${vevaviId}:mutation`].sort(),
    effects: [{ ordinal: 0, type: 'asset.read', handles: [handle], dataClass: 'internal' }, change],
    requiredGates: [isCollect ? 'user.approval' : 'artifact.integrity'],
  };
}

export function createAssetCatalogCollectEffectHandler(
  mutations: Pick<AssetCollectEffectService, 'collect'>,
  adapter: Pick<ToolAdapter, 'digest' | 'offers'>,
): ToolEffectHandler {
  // The arrow function calls collect on the service object itself, so the method keeps its this.
  return mutationHandler('asset.catalog.mutate', ASSET_COLLECT_CAPABILITY, adapter, (call) => mutations.collect(call));
}

export function createVevaviAssetProjectEffectHandler(
  mutations: Pick<AssetProjectionEffectService, 'projectToVevavi'>,
  adapter: Pick<ToolAdapter, 'digest' | 'offers'>,
): ToolEffectHandler {
  return mutationHandler('vevavi.mutate', ASSET_PROJECT_CAPABILITY, adapter, (call) => mutations.projectToVevavi(call));
}

function mutationHandler(
  type: ToolEffectHandler['type'],
  capability: AssetMutationCapability,
  adapter: Pick<ToolAdapter, 'digest' | 'offers'>,
  mutate: (call: VersionEffectCall) => Promise<ToolOutcome>,
): ToolEffectHandler {
  return {
    type,
    // The effect type alone is not enough: the execution must also name this capability and be one
    // that the given adapter serves.
    supports: (execution) => execution.capability === capability && servesExecution(adapter, execution),
    execute(execution) {
      const request = normalizeAssetMutationInput(capability, execution.request);
      const { resourceKeys, effects } = claimsOf(capability, execution, request.versionId);
      // The effect must equal the derived one in every member. If it lists session a while the
      // execution works out to b, this throws before the service is called. The resource keys
      // handed on are the derived ones too.
      if (!isDeepStrictEqual(execution.effect, effects[1])) throw new Error(`${capability} effect grant is invalid`);
      return mutate({ execution, request, resourceKeys });
    },
  };
}

/**
 * The Record type demands a definition for each capability, so a new binding does not compile
 * until it has one here.
 */
const definitions: Readonly<Record<AssetMutationCapability, ToolDefinition>> = {
  [ASSET_COLLECT_CAPABILITY]: assetCatalogCollectToolDefinition,
  [ASSET_PROJECT_CAPABILITY]: vevaviAssetProjectToolDefinition,
};

export const assetMutationTools = assetMutationToolBindings.map((binding) =>
  durableTool({
    ...binding,
    definition: definitions[binding.capability],
    family: 'asset-mutation',
    retry: { maxAttempts: 2, backoffMs: 100 },
    isFamilyShared: true,
    recoveryDetailKey: 'durable.recovery.assetMutation',
    isOnCanvas: binding.stepKind === 'vevavi_mutation',
  }),
);
/**
 * Both tools go in as one list, so these functions serve the two capabilities alike.
 */
export const {
  createSpec: createAssetMutationDurableTaskSpec,
  decodeInput: decodeAssetMutationDurableTaskInput,
  taskId: assetMutationDurableTaskId,
} = durableToolTasks<AssetMutationCapability>(assetMutationTools);
