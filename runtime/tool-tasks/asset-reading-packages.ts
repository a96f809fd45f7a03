import type { Services } from '../store/store-services.js';
import { assetCatalogToolDefinitions, createAssetCatalogAdapter } from '../tool-adapters/asset-catalog-adapter.js';
import {
  assetMetadataToolDefinition,
  createAssetMetadataAdapter,
  createAssetMetadataProcessHandler,
} from '../tool-adapters/asset-metadata-adapter.js';
import type { FileMetadataProbe } from '../tool-adapters/system-file-metadata-probe.js';
import type { UnboundCapabilityPackage } from '../tool-runtime/capability-package.js';
import { LocalToolPolicy } from '../tool-runtime/local-tool-policy.js';

export type AssetReadingServices = Services<
  'assetFabric' | 'conversationCopy' | 'projectArtifactDeliveryService' | 'runtimeAssetAccess'
>;

/** Tools that search the library and tell of its versions. */
export function createAssetCatalogPackage(services: AssetReadingServices): UnboundCapabilityPackage {
  const { assetFabric, projectArtifactDeliveryService: projectFiles, conversationCopy } = services;
  const adapter = createAssetCatalogAdapter({ assetFabric, projectFiles }, conversationCopy);
  return {
    id: 'asset.catalog',
    version: '1',
    definitions: assetCatalogToolDefinitions,
    adapters: [adapter],
    effectHandlers: [],
    policy: new LocalToolPolicy([adapter]),
  };
}

/** The tool that looks into the file of an asset. */
export function createAssetMetadataPackage(
  services: AssetReadingServices,
  probe: FileMetadataProbe,
): UnboundCapabilityPackage {
  const { runtimeAssetAccess: assetAccess, conversationCopy: copy } = services;
  const adapter = createAssetMetadataAdapter(probe, copy);
  return {
    id: 'asset.metadata',
    version: '1',
    definitions: [assetMetadataToolDefinition],
    adapters: [adapter],
    effectHandlers: [createAssetMetadataProcessHandler({ assetAccess, probe, adapter, copy })],
    policy: new LocalToolPolicy([adapter]),
  };
}
