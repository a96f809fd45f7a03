/*
 * Assembles the package of tools that change assets, with one adapter for all of them and two
 * effect services behind it. One service collects versions, the other projects them onto
 * documents. Version, definitions and bindings are absent here, because `bindToolPackage` adds
 * them once the workspace is known.
 */
import { AssetCollectEffectService } from '../modules/tool-effects/asset-collect-effect-service.js';
import { AssetProjectionEffectService } from '../modules/tool-effects/asset-projection-effect-service.js';
import type { Services } from '../store/store-services.js';
import {
  assetMutationTools,
  createAssetCatalogCollectEffectHandler,
  createAssetMutationAdapter,
  createVevaviAssetProjectEffectHandler,
} from '../tool-adapters/asset-mutations-adapter.js';
import { LocalToolPolicy } from '../tool-runtime/local-tool-policy.js';
import { type AtomicEffectServices, atomicEffectParts } from './atomic-effect-parts.js';
import type { DurableToolPackage } from './bind-tool-package.js';

export type AssetMutationServices = AtomicEffectServices &
  Services<
    | 'agentApprovalGates'
    | 'assetFabric'
    | 'assetToolEffects'
    | 'materialLibrary'
    | 'materialProjections'
    | 'vevaviDocumentIdentity'
    | 'vevaviDocuments'
  >;

/** Tools that collect versions and put them on the canvas. */
export function createAssetMutationsPackage(services: AssetMutationServices): DurableToolPackage {
  const adapter = createAssetMutationAdapter(services.conversationCopy);
  // Both services write through the same ledger, fences and unit of work, so they take these from
  // one object and differ only in what is added below.
  const parts = {
    ...atomicEffectParts(services),
    effects: services.assetToolEffects,
    assetFabric: services.assetFabric,
  };
  const collections = new AssetCollectEffectService({
    ...parts,
    approvals: services.agentApprovalGates,
    materialLibrary: services.materialLibrary,
  });
  const projections = new AssetProjectionEffectService({
    ...parts,
    materialProjections: services.materialProjections,
    identity: services.vevaviDocumentIdentity,
    documents: services.vevaviDocuments,
  });
  // Each effect service has its own handler, while both handlers and the policy share the one
  // adapter. A new kind of effect needs a handler in this list as well as a place in the adapter's
  // plan.
  return {
    id: 'asset.mutations',
    tools: assetMutationTools,
    adapters: [adapter],
    effectHandlers: [
      createAssetCatalogCollectEffectHandler(collections, adapter),
      createVevaviAssetProjectEffectHandler(projections, adapter),
    ],
    policy: new LocalToolPolicy([adapter]),
  };
}
