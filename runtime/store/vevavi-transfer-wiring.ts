/*
 * Builds the services that carry parts of a canvas to another place: direct transfers, the
 * clipboard and the catalog of saved fragments. The importer comes first, then the fragment
 * service on top of it, and the three returned services use one or both. Changes to the target
 * canvas go through the same coordinator as other edits.
 */
import { SQLiteVevaviFragmentRepository } from '../modules/vevavi-transfer/sqlite-vevavi-fragment-repository.js';
import { VevaviClipboardService } from '../modules/vevavi-transfer/vevavi-clipboard-service.js';
import { VevaviFragmentCatalogService } from '../modules/vevavi-transfer/vevavi-fragment-catalog-service.js';
import { VevaviFragmentImportService } from '../modules/vevavi-transfer/vevavi-fragment-import-service.js';
import { VevaviFragmentService } from '../modules/vevavi-transfer/vevavi-fragment-service.js';
import { VevaviTransferService } from '../modules/vevavi-transfer/vevavi-transfer-service.js';
import type { AssetFoundationServices } from './asset-foundation-wiring.js';
import type { AssetServices } from './asset-wiring.js';
import type { ConversationServices } from './conversation-wiring.js';
import type { StoreContext } from './store-context.js';
import type { StoreFoundation } from './store-services.js';
import type { VevaviDocumentServices } from './vevavi-document-wiring.js';
import type { VevaviFileServices } from './vevavi-file-wiring.js';
import { createVevaviHost } from './vevavi-host.js';

export interface VevaviTransferServices {
  vevaviTransfers: VevaviTransferService;
  vevaviClipboard: VevaviClipboardService;
  vevaviFragmentCatalog: VevaviFragmentCatalogService;
}

/**
 * Reads its dependencies from the second argument at once instead of through functions. The
 * document, file and asset services must therefore be complete before this runs; only calls
 * through the host are looked up later.
 */
export function wireVevaviTransfers(
  context: StoreContext,
  built: StoreFoundation &
    AssetFoundationServices &
    ConversationServices &
    VevaviDocumentServices &
    VevaviFileServices &
    AssetServices,
): VevaviTransferServices {
  // One set for the services below. Those that need more add it by a spread, and this object stays
  // unchanged.
  const deps = {
    documents: built.vevaviDocuments,
    mutateVevavi: built.mutateVevavi,
    files: built.vevaviFileBindings,
    projectFiles: built.projectArtifactDeliveryService,
    versionWrites: built.artifactVersionWrites,
    assetAccess: built.runtimeAssetAccess,
    materialLibrary: built.materialLibrary,
    assetFabric: built.assetFabric,
    catalog: built.workspaceCatalog,
    sessions: built.sessions,
    clock: context.clock,
    createId: context.createId,
    host: createVevaviHost(context),
  };
  // Shared by transfers and fragments, so both ways of bringing cards in follow the same import.
  const imports = new VevaviFragmentImportService(deps);
  // Used by the clipboard and the catalog alike. A fragment that is pasted and one that was saved
  // are thus handled by the same service.
  const fragments = new VevaviFragmentService({ ...deps, imports });
  // Goes to the catalog alone, the one service here that deals with fragments kept in the
  // database. The clipboard gets no access to it.
  const savedFragments = new SQLiteVevaviFragmentRepository(context.database);
  return {
    vevaviTransfers: new VevaviTransferService({ ...deps, imports }),
    vevaviClipboard: new VevaviClipboardService({ ...deps, fragments }),
    vevaviFragmentCatalog: new VevaviFragmentCatalogService({ ...deps, fragments, savedFragments }),
  };
}
