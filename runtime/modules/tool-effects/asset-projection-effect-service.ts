import type { AssetRef } from '../../../shared/contracts/assets.js';
import type { ConversationCopy } from '../../../shared/copy/persisted-conversation-copy.js';
import { canonicalToolJson, type JsonRecord, stableToolId } from '../../kernel/tool-json.js';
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
import type { MaterialProjectionService } from '../artifact-delivery/material-projection-service.js';
import type { AssetFabricGateway, ProjectableAssetCheck } from '../asset-fabric/asset-fabric.js';
import type { VevaviDocumentIdentityService } from '../vevavi/application/vevavi-document-identity-service.js';
import type { VevaviDocumentRepository } from '../vevavi/ports/vevavi-document-repository.js';
import {
  type AssetEffectMoment,
  assertFrozenAssetRequest,
  fenceAssetEffect,
  requireSoundReplica,
  assetEffectSubject as subject,
} from './asset-effect-checks.js';
import type { SQLiteAssetToolEffectRepository } from './sqlite-asset-tool-effect-repository.js';

export const assetProjectToolName = 'vevavi_asset_project';

export type AssetProjection = {
  schema: 'ambrel.vevavi.asset.project.v1';
  nodeId: string;
  itemId: string;
  assetRef: JsonRecord<AssetRef>;
  created: boolean;
  verificationStatus: 'verified' | 'unverified';
  width?: number;
  height?: number;
  format?: (typeof pictureFormats)[number];
};

export const pictureFormats = ['png', 'jpeg', 'webp'] as const;

export interface AssetProjectionEffectDependencies extends AtomicEffectParts {
  effects: Pick<SQLiteAssetToolEffectRepository, 'find' | 'insert'>;
  atomicEffects: Pick<DurableTaskAtomicEffectService, 'assertTaskTopology' | 'updateRunAfterStep'>;
  materialProjections: Pick<MaterialProjectionService, 'withFilesAtHand' | 'addCards'>;
  assetFabric: Pick<
    AssetFabricGateway,
    'requireProjectableVersionForUse' | 'getVersion' | 'listAvailableReplicas' | 'markReplicaOffline'
  >;
  identity: Pick<VevaviDocumentIdentityService, 'resolveVevaviId'>;
  documents: Pick<VevaviDocumentRepository, 'readHistory'>;
  unitOfWork: UnitOfWork;
  copy: ConversationCopy;
}

/** Puts a version on the canvas, on a card of its own for each call. */
export class AssetProjectionEffectService {
  readonly #deps: AssetProjectionEffectDependencies;

  constructor(deps: AssetProjectionEffectDependencies) {
    this.#deps = deps;
  }

  async project(
    execution: ToolEffectExecution,
    request: { versionId: string },
    resourceKeys: readonly string[],
  ): Promise<ToolOutcome> {
    const { effects, unitOfWork, assetFabric, materialProjections } = this.#deps;
    const { sessionId, effectId } = execution;
    const { versionId } = request;
    assertFrozenAssetRequest(request, execution);
    const work = () => unitOfWork.run(() => this.#project(execution, request, resourceKeys));
    if (effects.find(effectId)) return work();
    unitOfWork.run(() => {
      this.#requireRight(execution, resourceKeys, 'before reading');
      assetFabric.requireProjectableVersionForUse(sessionId, versionId);
    });
    await requireSoundReplica(assetFabric, sessionId, versionId);
    // Before anything gets into the project folder.
    unitOfWork.run(() => this.#requireRight(execution, resourceKeys, 'after reading'));
    return materialProjections.withFilesAtHand(sessionId, [versionId], work);
  }

  #project(
    execution: ToolEffectExecution,
    request: { versionId: string },
    resourceKeys: readonly string[],
  ): ToolOutcome {
    const { effects, ledger, atomicEffects, assetFabric, materialProjections, documents, identity, copy } = this.#deps;
    const { sessionId, effectId } = execution;
    const requestJson = canonicalToolJson(request);
    const stored = effects.find(effectId);
    if (stored) {
      assertStoredToolEffect(stored, execution, { subject, requestJson });
      return storedToolEffectOutcome(ledger, stored, { subject, approvalId: null });
    }
    const { timestamp, binding } = this.#requireRight(execution, resourceKeys, 'after reading');
    const projectable = assetFabric.requireProjectableVersionForUse(sessionId, request.versionId);
    const card = {
      versionId: request.versionId,
      nodeId: stableToolId('ambrel.vevavi-asset-projection-node.v1', [effectId]),
      itemId: stableToolId('ambrel.vevavi-asset-projection-item.v1', [effectId]),
    };
    materialProjections.addCards(sessionId, [card]);

    const result = projectionOf(projectable, card);
    const [undoEntry] = documents.readHistory(identity.resolveVevaviId(sessionId)).entries;
    effects.insert({
      ...createToolEffectRecord(execution, { requestJson, result, timestamp }),
      verificationGateId: projectable.gateId,
      vevaviRevisionId: undoEntry?.id,
      vevaviNodeId: card.nodeId,
    });
    return settleToolEffect(this.#deps, {
      subject,
      execution,
      binding,
      agentToolCallId: binding.projectedAgentToolCallId,
      resourceKeys,
      result,
      timestamp,
      itemDetail: copy('durable.effect.assetProjectedAtomic'),
      toolCallDetail: copy('durable.effect.assetProjected'),
      eventPayload: { source: 'asset_effect_broker', operation: 'project' },
      approval: { approvalIdMustBeNull: true },
      finishTask: (durableTaskId, time) => atomicEffects.updateRunAfterStep(durableTaskId, time),
    });
  }

  #requireRight(execution: ToolEffectExecution, resourceKeys: readonly string[], moment: AssetEffectMoment) {
    const binding = { modelToolName: assetProjectToolName, stepKind: 'vevavi_mutation' } as const;
    return fenceAssetEffect(this.#deps, execution, { moment, resourceKeys, binding });
  }
}

function projectionOf(
  { detail, verificationStatus }: ProjectableAssetCheck,
  { nodeId, itemId }: { nodeId: string; itemId: string },
): AssetProjection {
  const { assetId, versionId, shape, metadata = {} } = detail;
  const { width, height } = metadata;
  const format = pictureFormats.find((known) => known === metadata.format);
  return {
    schema: 'ambrel.vevavi.asset.project.v1',
    nodeId,
    itemId,
    assetRef: { assetId, versionId, shape },
    created: true,
    verificationStatus,
    ...(Number.isSafeInteger(width) && { width: width as number }),
    ...(Number.isSafeInteger(height) && { height: height as number }),
    ...(format && { format }),
  };
}
