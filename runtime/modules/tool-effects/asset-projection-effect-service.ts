/*
 * Places one asset version on the canvas as a new card for a tool call and describes that card in
 * the result. applyVersionEffect drives the order: the version must be projectable, its files are
 * brought to hand, and then the card is added within the unit of work. The ids of the card come
 * from the effect id, and the ids of the node and of the undo entry are handed back for the
 * record.
 */
import type { AssetRef } from '../../../shared/contracts/assets.js';
import { transformedFormats } from '../../../shared/contracts/image-transform.js';
import type { ConversationCopy } from '../../../shared/copy/persisted-conversation-copy.js';
import { type JsonRecord, stableToolId } from '../../kernel/tool-json.js';
import type { ToolOutcome } from '../../tool-runtime/tool-effects.js';
import type { MaterialProjectionService } from '../artifact-delivery/material-projection-service.js';
import type { AssetFabricGateway, ProjectableAssetCheck } from '../asset-fabric/asset-fabric.js';
import type { VevaviDocumentIdentityService } from '../vevavi/application/vevavi-document-identity-service.js';
import type { VevaviDocumentRepository } from '../vevavi/ports/vevavi-document-repository.js';
import { applyVersionEffect, type VersionEffectCall, type VersionEffectParts } from './apply-version-effect.js';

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

export const pictureFormats = transformedFormats;

export interface AssetProjectionEffectDependencies extends VersionEffectParts {
  materialProjections: Pick<MaterialProjectionService, 'withFilesAtHand' | 'addCards'>;
  assetFabric: VersionEffectParts['assetFabric'] & Pick<AssetFabricGateway, 'requireProjectableVersionForUse'>;
  identity: Pick<VevaviDocumentIdentityService, 'resolveVevaviId'>;
  documents: Pick<VevaviDocumentRepository, 'readHistory'>;
  copy: ConversationCopy;
}

/** Puts a version on the canvas, on a card of its own for each call. */
export class AssetProjectionEffectService {
  readonly #deps: AssetProjectionEffectDependencies;

  constructor(deps: AssetProjectionEffectDependencies) {
    this.#deps = deps;
  }

  projectToVevavi(call: VersionEffectCall): Promise<ToolOutcome> {
    const { assetFabric, materialProjections, copy } = this.#deps;
    const { sessionId } = call.execution;
    const { versionId } = call.request;
    return applyVersionEffect(this.#deps, call, {
      operation: 'project',
      binding: { modelToolName: assetProjectToolName, stepKind: 'vevavi_mutation' },
      itemDetail: copy('durable.effect.assetProjectedAtomic'),
      toolCallDetail: copy('durable.effect.assetProjected'),
      // The check matters here for its throw. An empty object says that no approval belongs to
      // this effect, so the settlement requires that there is none.
      requireRight() {
        assetFabric.requireProjectableVersionForUse(sessionId, versionId);
        return {};
      },
      // The change is passed on as the callback, so it runs while withFilesAtHand has the files of
      // this version in its care.
      withFile: (change) => materialProjections.withFilesAtHand(sessionId, [versionId], change),
      change: () => this.#project(call),
    });
  }

  #project({ execution: { sessionId, effectId }, request: { versionId } }: VersionEffectCall) {
    const { assetFabric, materialProjections, documents, identity } = this.#deps;
    // Asked again because requireRight can hand on nothing but an approval, while the details and
    // the gate id are needed here.
    const projectable = assetFabric.requireProjectableVersionForUse(sessionId, versionId);
    // Both ids derive from the effect id under different domain strings. The same effect therefore
    // gets the same ids, while two calls for one version get separate cards.
    const card = {
      versionId,
      nodeId: stableToolId('ambrel.vevavi-asset-projection-node.v1', [effectId]),
      itemId: stableToolId('ambrel.vevavi-asset-projection-item.v1', [effectId]),
    };
    materialProjections.addCards(sessionId, [card]);
    // Must follow addCards: the first history entry is taken as the one that undoes this card.
    // With an empty history the id is undefined and is stored as null.
    const [undoEntry] = documents.readHistory(identity.resolveVevaviId(sessionId)).entries;
    return {
      result: projectionOf(projectable, card),
      verificationGateId: projectable.gateId,
      vevaviRevisionId: undoEntry?.id,
      vevaviNodeId: card.nodeId,
    };
  }
}

function projectionOf(
  { detail, verificationStatus }: ProjectableAssetCheck,
  { nodeId, itemId }: { nodeId: string; itemId: string },
): AssetProjection {
  const { assetId, versionId, shape, metadata = {} } = detail;
  // Metadata may be absent or odd, so a dimension is kept just when it is a safe integer. A width
  // of 1024 with a height of 768.5 gives a result with the width alone; a width of 0 would be
  // kept, because the spread object is what counts as true.
  const { width, height } = metadata;
  // A format outside the known list becomes undefined and is left out of the result.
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
