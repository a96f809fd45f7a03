import type { AssetRef } from '../../../shared/contracts/assets.js';
import type { ConversationCopy } from '../../../shared/copy/persisted-conversation-copy.js';
import { canonicalToolJson, type JsonRecord } from '../../kernel/tool-json.js';
import type { UnitOfWork } from '../../kernel/unit-of-work.js';
import {
  type AtomicEffectParts,
  assertStoredToolEffect,
  createToolEffectRecord,
  settleToolEffect,
  storedToolEffectOutcome,
} from '../../tool-runtime/atomic-tool-effect.js';
import type { DurableTaskAtomicEffectService } from '../../tool-runtime/durable-task-atomic-effect-service.js';
import type { ToolEffectExecution, ToolOutcome } from '../../tool-runtime/tool-effects.js';
import type { AgentApprovalGates } from '../agent-execution/application/agent-approval-gates.js';
import type { MaterialLibraryService } from '../artifact-delivery/material-library-service.js';
import { assetCollectInputHash } from '../asset-fabric/artifact-identities.js';
import type { AssetFabricGateway } from '../asset-fabric/asset-fabric.js';
import {
  type AssetEffectMoment,
  assertFrozenAssetRequest,
  fenceAssetEffect,
  requireSoundReplica,
  assetEffectSubject as subject,
} from './asset-effect-checks.js';
import type { SQLiteAssetToolEffectRepository } from './sqlite-asset-tool-effect-repository.js';

export const assetCollectToolName = 'asset_catalog_collect';

export type AssetCollection = {
  schema: 'ambrel.asset.catalog.collect.v1';
  /** Of the personal library. */
  scopeId: string;
  assetRef: JsonRecord<AssetRef>;
};

export interface AssetCollectEffectDependencies extends AtomicEffectParts {
  effects: Pick<SQLiteAssetToolEffectRepository, 'find' | 'insert'>;
  atomicEffects: Pick<DurableTaskAtomicEffectService, 'assertTaskTopology' | 'updateRunAfterStep'>;
  approvals: Pick<AgentApprovalGates, 'requireDurableToolApproval'>;
  materialLibrary: Pick<MaterialLibraryService, 'ensureManagedReplica'>;
  assetFabric: Pick<
    AssetFabricGateway,
    | 'requireMaterialLibraryVersionForProjection'
    | 'collectToPersonalCatalog'
    | 'getVersion'
    | 'listAvailableReplicas'
    | 'markReplicaOffline'
  >;
  unitOfWork: UnitOfWork;
  copy: ConversationCopy;
}

/** Puts a version into the user's personal library, once for each call that the user has allowed. */
export class AssetCollectEffectService {
  readonly #deps: AssetCollectEffectDependencies;

  constructor(deps: AssetCollectEffectDependencies) {
    this.#deps = deps;
  }

  async collect(
    execution: ToolEffectExecution,
    request: { versionId: string },
    resourceKeys: readonly string[],
  ): Promise<ToolOutcome> {
    const { effects, unitOfWork, materialLibrary, assetFabric } = this.#deps;
    assertFrozenAssetRequest(request, execution);
    if (!effects.find(execution.effectId)) {
      unitOfWork.run(() => this.#requireRight(execution, resourceKeys, 'before reading'));
      // Both read the whole file, so they come before the transaction.
      await requireSoundReplica(assetFabric, execution.sessionId, request.versionId);
      await materialLibrary.ensureManagedReplica(execution.sessionId, request.versionId);
    }
    return unitOfWork.run(() => this.#collect(execution, request, resourceKeys));
  }

  #collect(
    execution: ToolEffectExecution,
    request: { versionId: string },
    resourceKeys: readonly string[],
  ): ToolOutcome {
    const { effects, ledger, atomicEffects, assetFabric, copy } = this.#deps;
    const { sessionId, effectId } = execution;
    const requestJson = canonicalToolJson(request);
    const stored = effects.find(effectId);
    if (stored) {
      assertStoredToolEffect(stored, execution, { subject, requestJson });
      return storedToolEffectOutcome(ledger, stored, { subject, approvalId: stored.approvalId });
    }
    const { timestamp, binding, approvalId } = this.#requireRight(execution, resourceKeys, 'after reading');
    // Whatever the user may place by hand may be collected.
    const { gateId } = assetFabric.requireMaterialLibraryVersionForProjection(sessionId, request.versionId);
    const collect = { effectId, sourceVersionIds: [request.versionId] };
    const { scopeId, assetRef } = assetFabric.collectToPersonalCatalog(sessionId, {
      ...collect,
      inputHash: assetCollectInputHash(collect),
    });
    const { assetId, versionId, shape } = assetRef;
    const result: AssetCollection = {
      schema: 'ambrel.asset.catalog.collect.v1',
      scopeId,
      assetRef: { assetId, versionId, shape },
    };
    const record = createToolEffectRecord(execution, { requestJson, result, timestamp });
    effects.insert({ ...record, approvalId, verificationGateId: gateId });
    return settleToolEffect(this.#deps, {
      subject,
      execution,
      binding,
      agentToolCallId: binding.projectedAgentToolCallId,
      resourceKeys,
      result,
      timestamp,
      itemDetail: copy('durable.effect.assetCollectedAtomic'),
      toolCallDetail: copy('durable.effect.assetCollected'),
      eventPayload: { source: 'asset_effect_broker', operation: 'collect' },
      approval: { approvalId },
      finishTask: (durableTaskId, time) => atomicEffects.updateRunAfterStep(durableTaskId, time),
    });
  }

  #requireRight(execution: ToolEffectExecution, resourceKeys: readonly string[], moment: AssetEffectMoment) {
    const binding = { modelToolName: assetCollectToolName, stepKind: 'creative' } as const;
    const right = fenceAssetEffect(this.#deps, execution, { moment, resourceKeys, binding });
    const missing = 'Asset collect is missing matching durable user approval';
    const { approvalId } = this.#deps.approvals.requireDurableToolApproval(execution, missing);
    return { ...right, approvalId };
  }
}
