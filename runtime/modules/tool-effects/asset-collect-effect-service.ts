/*
 * Collects one asset version into the personal catalog on behalf of a tool call. The service
 * supplies the collect-specific parts and leaves hashing, fencing, recording and settling to
 * applyVersionEffect. That calls back for the approval, then for the managed replica, and last for
 * the catalog entry, whose reference becomes the stored result.
 */
import type { AssetRef } from '../../../shared/contracts/assets.js';
import type { ConversationCopy } from '../../../shared/copy/persisted-conversation-copy.js';
import type { JsonRecord } from '../../kernel/tool-json.js';
import type { ToolOutcome } from '../../tool-runtime/tool-effects.js';
import type { AgentApprovalGates } from '../agent-execution/application/agent-approval-gates.js';
import type { MaterialLibraryService } from '../artifact-delivery/material-library-service.js';
import { assetCollectInputHash } from '../asset-fabric/artifact-identities.js';
import type { AssetFabricGateway } from '../asset-fabric/asset-fabric.js';
import { applyVersionEffect, type VersionEffectCall, type VersionEffectParts } from './apply-version-effect.js';

export const assetCollectToolName = 'asset_catalog_collect';

export type AssetCollection = {
  schema: 'ambrel.asset.catalog.collect.v1';
  /** The id of the personal library. */
  scopeId: string;
  assetRef: JsonRecord<AssetRef>;
};

export interface AssetCollectEffectDependencies extends VersionEffectParts {
  approvals: Pick<AgentApprovalGates, 'requireDurableToolApproval'>;
  materialLibrary: Pick<MaterialLibraryService, 'ensureManagedReplica'>;
  assetFabric: VersionEffectParts['assetFabric'] &
    Pick<AssetFabricGateway, 'requireMaterialLibraryVersionForProjection' | 'collectToPersonalCatalog'>;
  copy: ConversationCopy;
}

/** Puts a version into the user's personal library, once for each call that the user has allowed. */
export class AssetCollectEffectService {
  readonly #deps: AssetCollectEffectDependencies;

  constructor(deps: AssetCollectEffectDependencies) {
    this.#deps = deps;
  }

  collect(call: VersionEffectCall): Promise<ToolOutcome> {
    const { approvals, materialLibrary, copy } = this.#deps;
    const { execution, request } = call;
    return applyVersionEffect(this.#deps, call, {
      operation: 'collect',
      binding: { modelToolName: assetCollectToolName, stepKind: 'creative' },
      itemDetail: copy('durable.effect.assetCollectedAtomic'),
      toolCallDetail: copy('durable.effect.assetCollected'),
      // Asked up to three times in a first run: before the file is checked, after it, and within
      // the change. An approval that no longer holds by then stops the collection.
      requireRight: () =>
        approvals.requireDurableToolApproval(execution, 'Asset collect is missing matching durable user approval'),
      // The replica is awaited before change(), because the change runs in a synchronous unit of
      // work and cannot wait for a copy.
      withFile: async (change) => {
        await materialLibrary.ensureManagedReplica(execution.sessionId, request.versionId);
        return change();
      },
      change: () => this.#collect(call),
    });
  }

  #collect({ execution: { sessionId, effectId }, request: { versionId } }: VersionEffectCall) {
    // Asked within the change, so that the gate id put on record belongs to the check made at that
    // moment.
    const { assetFabric } = this.#deps;
    // Whatever the user may place by hand may be collected.
    const { gateId } = assetFabric.requireMaterialLibraryVersionForProjection(sessionId, versionId);
    // The hash is made from the effect id and the single version id, so it is tied to this effect
    // and not to the version alone.
    const collect = { effectId, sourceVersionIds: [versionId] };
    const inputHash = assetCollectInputHash(collect);
    const { scopeId, assetRef } = assetFabric.collectToPersonalCatalog(sessionId, { ...collect, inputHash });
    // The three fields of the reference are picked by hand, which keeps anything else the catalog
    // returns out of the stored result.
    const result: AssetCollection = {
      schema: 'ambrel.asset.catalog.collect.v1',
      scopeId,
      assetRef: { assetId: assetRef.assetId, versionId: assetRef.versionId, shape: assetRef.shape },
    };
    return { result, verificationGateId: gateId };
  }
}
