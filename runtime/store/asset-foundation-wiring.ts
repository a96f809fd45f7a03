/*
 * Builds the services for artifact versions, their verification, provider executions and managed
 * imports, on which later wirings stand. They all start from the context and the store foundation.
 * The manifest service also needs records whose repositories are wired later, so it gets small
 * functions that look them up when they are called.
 */
import { dirname, join } from 'node:path';
import type { SQLiteConnection } from '../infrastructure/sqlite/connection.js';
import { ArtifactObjectManifestService } from '../modules/artifact-store/artifact-object-manifest-service.js';
import { ArtifactVerificationLedger } from '../modules/artifact-verification/artifact-verification-ledger.js';
import { ArtifactVerificationService } from '../modules/artifact-verification/artifact-verification-service.js';
import { AssetFabricSQLite } from '../modules/asset-fabric/asset-fabric-sqlite.js';
import type {
  ArtifactVersionReadRepository,
  ArtifactVersionWriteRepository,
} from '../modules/assets/artifact-version-repositories.js';
import { ManagedAssetImportService } from '../modules/assets/managed-asset-import-service.js';
import { SQLiteArtifactVersionReadRepository } from '../modules/assets/sqlite-artifact-version-read-repository.js';
import { SQLiteArtifactVersionWriteRepository } from '../modules/assets/sqlite-artifact-version-write-repository.js';
import { ProviderExecutionJournal } from '../providers/provider-execution-journal.js';
import type { StoreContext } from './store-context.js';
import type { StoreFoundation } from './store-services.js';

export interface AssetFoundationServices {
  artifactVersionReads: ArtifactVersionReadRepository;
  artifactVersionWrites: ArtifactVersionWriteRepository;
  assetFabric: AssetFabricSQLite;
  providerExecutions: ProviderExecutionJournal;
  artifactObjectManifestService: ArtifactObjectManifestService;
  artifactVerifications: ArtifactVerificationLedger;
  artifactVerification: ArtifactVerificationService;
  managedAssetImports: ManagedAssetImportService;
}

/** Called after the migration, because some of these look at the schema when they are built. */
export function wireAssetFoundations(
  { database, now, options, services }: StoreContext,
  built: StoreFoundation,
): AssetFoundationServices {
  // Kept in a variable because the caller and the verification service must hold the same ledger.
  const artifactVerifications = new ArtifactVerificationLedger({ database, now });
  // The owners read services inside their functions and not here: agentToolCallReads comes from
  // wireAgentExecution, which itself needs the result of this function. Reading it now would find
  // it not yet built. The locale is likewise passed as a function. Spreading artifactReviewers
  // adds nothing when the option is absent.
  return {
    artifactVersionReads: new SQLiteArtifactVersionReadRepository(database),
    artifactVersionWrites: new SQLiteArtifactVersionWriteRepository(database),
    assetFabric: new AssetFabricSQLite({ database, copy: built.workspaceCopy, locale: built.getAppLocale, now }),
    providerExecutions: new ProviderExecutionJournal({ database, now }),
    artifactObjectManifestService: new ArtifactObjectManifestService({
      database,
      unitOfWork: built.unitOfWork,
      owners: {
        toolCalls: { get: (id) => services.agentToolCallReads.get(id) },
        receipts: { getReceipt: (id) => services.toolEffectLedger.getReceipt(id) },
        executions: { get: (id) => services.providerExecutions.get(id) },
      },
    }),
    artifactVerifications,
    artifactVerification: new ArtifactVerificationService({
      ledger: artifactVerifications,
      ...options.artifactReviewers,
    }),
    managedAssetImports: new ManagedAssetImportService(options.managedImportsRoot ?? importsBeside(database)),
  };
}

/**
 * Used when managedImportsRoot is null or undefined; an empty string would be kept as given.
 */
function importsBeside(database: SQLiteConnection): string {
  // A database in memory has no folder of its own, so the working directory takes its place. For a
  // file such as /data/work/store.db the result is /data/work/managed-imports.
  return database.memory
    ? join(process.cwd(), '.ambrel-managed-imports')
    : join(dirname(database.name), 'managed-imports');
}
