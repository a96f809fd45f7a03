/*
 * Assembles two packages of tools that only read: one for the catalog and one for the metadata of
 * a file. Each builds its adapter and hands that same instance to its policy. Only the metadata
 * package has an effect handler, since it has to open a file through the probe.
 */
import type { Services } from '../store/store-services.js';
import { assetCatalogTools, createAssetCatalogAdapter } from '../tool-adapters/asset-catalog-adapter.js';
import {
  assetMetadataTool,
  createAssetMetadataAdapter,
  createAssetMetadataProcessHandler,
} from '../tool-adapters/asset-metadata-adapter.js';
import type { FileMetadataProbe } from '../tool-adapters/system-file-metadata-probe.js';
import { LocalToolPolicy } from '../tool-runtime/local-tool-policy.js';
import type { DurableToolPackage } from './bind-tool-package.js';

export type AssetReadingServices = Services<
  'assetFabric' | 'conversationCopy' | 'projectArtifactDeliveryService' | 'runtimeAssetAccess'
>;

/** Tools that search the library and tell of its versions. */
export function createAssetCatalogPackage(services: AssetReadingServices): DurableToolPackage {
  const { assetFabric, projectArtifactDeliveryService: projectFiles, conversationCopy } = services;
  // The catalog adapter gets its sources directly, which is why the list of effect handlers below
  // is empty.
  const adapter = createAssetCatalogAdapter({ assetFabric, projectFiles }, conversationCopy);
  return {
    id: 'asset.catalog',
    tools: assetCatalogTools,
    adapters: [adapter],
    effectHandlers: [],
    policy: new LocalToolPolicy([adapter]),
  };
}

/** The tool that looks into the file of an asset. */
export function createAssetMetadataPackage(
  services: AssetReadingServices,
  probe: FileMetadataProbe,
): DurableToolPackage {
  const { runtimeAssetAccess: assetAccess, conversationCopy: copy } = services;
  const adapter = createAssetMetadataAdapter(probe, copy);
  // The metadata tool is copied with a stricter switch. If the probe is unavailable, the tool is
  // off whatever the environment says; otherwise the tool's own switch decides.
  return {
    id: 'asset.metadata',
    tools: [
      { ...assetMetadataTool, isEnabled: (switches) => probe.available && assetMetadataTool.isEnabled!(switches) },
    ],
    adapters: [adapter],
    effectHandlers: [createAssetMetadataProcessHandler({ assetAccess, probe, adapter, copy })],
    policy: new LocalToolPolicy([adapter]),
  };
}
