/*
 * Assembles the capability package for collecting assets from the host's services. One adapter
 * plans the calls, and an effect service, wrapped in a handler, carries out what was planned. The
 * caller supplies the bindings, which pass through unchanged.
 */
import { AssetCollectEffectService } from '../modules/tool-effects/asset-collect-effect-service.js';
import type { Services } from '../store/store-services.js';
import {
  assetCollectToolDefinition,
  createAssetCollectAdapter,
  createAssetCollectEffectHandler,
} from '../tool-adapters/asset-collect-adapter.js';
import type { HostCapabilityPackage } from '../tool-runtime/capability-package.js';
import { LocalToolPolicy } from '../tool-runtime/local-tool-policy.js';

export type AssetCollectServices = Services<
  | 'agentApprovalGates'
  | 'agentToolCallWrites'
  | 'assetFabric'
  | 'assetToolEffects'
  | 'conversationCopy'
  | 'durableTaskAtomicEffects'
  | 'durableTaskFences'
  | 'materialLibrary'
  | 'toolEffectGuards'
  | 'toolEffectLedger'
  | 'unitOfWork'
>;

export function createAssetCollectPackage(
  services: AssetCollectServices,
  bindings: HostCapabilityPackage['bindings'],
): HostCapabilityPackage {
  // The effect handler, the policy and the package all get this one instance, so planning, judging
  // and carrying out refer to the same adapter.
  const adapter = createAssetCollectAdapter(services.conversationCopy);
  const collections = new AssetCollectEffectService({
    effects: services.assetToolEffects,
    effectGuards: services.toolEffectGuards,
    ledger: services.toolEffectLedger,
    fences: services.durableTaskFences,
    toolCallWrites: services.agentToolCallWrites,
    atomicEffects: services.durableTaskAtomicEffects,
    approvals: services.agentApprovalGates,
    materialLibrary: services.materialLibrary,
    assetFabric: services.assetFabric,
    unitOfWork: services.unitOfWork,
    copy: services.conversationCopy,
  });
  // Definition, adapter and effect handler belong together: the runtime looks up the definition
  // and the adapter by capability, and asks the policy about the adapter's id, version and digest.
  return {
    id: 'asset.mutations',
    version: '1',
    definitions: [assetCollectToolDefinition],
    adapters: [adapter],
    effectHandlers: [createAssetCollectEffectHandler(collections, adapter)],
    policy: new LocalToolPolicy({ policyVersion: 'ambrel.local-tool-policy.v2', adapters: [adapter] }),
    bindings,
  };
}
