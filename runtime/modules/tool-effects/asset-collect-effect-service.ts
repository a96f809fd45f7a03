import type { AssetRef } from '../../../shared/contracts/assets.js';
import type { ConversationCopy } from '../../../shared/copy/persisted-conversation-copy.js';
import { canonicalToolJson, hashToolJson, type JsonRecord } from '../../kernel/tool-json.js';
import type { UnitOfWork } from '../../kernel/unit-of-work.js';
import {
  type AtomicEffectParts,
  assertStoredToolEffect,
  createToolEffectRecord,
  fenceToolEffect,
  settleToolEffect,
  storedToolEffectOutcome,
} from '../../tool-runtime/atomic-tool-effect.js';
import type { DurableTaskAtomicEffectService } from '../../tool-runtime/durable-task-atomic-effect-service.js';
import type { ToolEffectExecution, ToolOutcome } from '../../tool-runtime/tool-effects.js';
import type { AgentApprovalGates } from '../agent-execution/application/agent-approval-gates.js';
import type { MaterialLibraryService } from '../artifact-delivery/material-library-service.js';
import { assetCollectInputHash } from '../asset-fabric/artifact-identities.js';
import type { AssetFabricGateway } from '../asset-fabric/asset-fabric.js';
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
  assetFabric: Pick<AssetFabricGateway, 'requireMaterialLibraryVersionForProjection' | 'collectToPersonalCatalog'>;
  unitOfWork: UnitOfWork;
  copy: ConversationCopy;
}

const subject = 'Asset effect';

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
    const { effects, unitOfWork, materialLibrary } = this.#deps;
    if (hashToolJson('ambrel.tool-input.v1', request) !== execution.inputHash) {
      throw new Error('Asset mutation request does not match the frozen Tool inputHash');
    }
    if (!effects.find(execution.effectId)) {
      unitOfWork.run(() => this.#requireRight(execution, resourceKeys));
      // Reads and copies the whole file, so it comes before the transaction. The copy proves what the file holds.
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
    const { timestamp, binding, approvalId } = this.#requireRight(execution, resourceKeys);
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

  /** Asked for before the file is copied, and again in the transaction: meanwhile the run may have been stopped. */
  #requireRight(execution: ToolEffectExecution, resourceKeys: readonly string[]) {
    const { effectGuards, fences, atomicEffects, approvals } = this.#deps;
    effectGuards.requireRunningReceipt(execution, 'Asset effect Receipt identity, manifest, or fence is invalid');
    const timestamp = Date.now();
    const binding = fenceToolEffect(this.#deps, {
      execution,
      resourceKeys,
      timestamp,
      binding: { modelToolName: assetCollectToolName, stepKind: 'creative' },
      messages: {
        itemLease: 'Durable Task Scheduler lease expired during Asset effect execution',
        activeTask: 'Asset effect Durable Task was cancelled or became invalid',
        resourceLeases: 'Asset effect is missing a valid global resource lease',
        binding: 'Asset effect parent Agent Run, binding, or projection is invalid',
      },
    });
    atomicEffects.assertTaskTopology(fences.countItems(execution.durableTaskId));
    const { approvalId } = approvals.requireDurableToolApproval(execution);
    return { timestamp, binding, approvalId };
  }
}
