import { statSync } from 'node:fs';
import { extname } from 'node:path';
import { vevaviFileKind } from '../../../platform/vevavi-file-kind.js';
import { readWorkspaceDatabase } from '../../../platform/workspace-database.js';
import type { AssetRef } from '../../../shared/contracts/assets.js';
import type { MediaKind } from '../../../shared/contracts/foundation.js';
import { type ProjectLibrary, readPersonalLibrary } from '../../project-folder/project-library.js';
import type { AssetFabricGateway } from '../asset-fabric/asset-fabric.js';
import { arrangeLibrary, type LibraryArranging } from './arrange-library.js';
import type { ManagedAssetImportService } from './managed-asset-import-service.js';
import { regularFileSize } from './regular-file-size.js';

export interface PersonalLibraryRecoveryDependencies {
  assetFabric: LibraryArranging &
    Pick<AssetFabricGateway, 'ensurePersonalCatalog' | 'findFileVersionByDigest' | 'ingestAsset'>;
  managedAssetImports: Pick<ManagedAssetImportService, 'list'>;
}

interface KeptFile {
  /** The id in the damaged database, or else the digest. */
  versionId: string;
  name: string;
  kind: MediaKind;
  contentDigest: string;
  totalBytes: number;
  path: string;
}

/**
 * Lists the personal library again after a damaged database was set aside: as it was, if that can still be read. Otherwise
 * all kept files that no project has are listed, without their names.
 */
export function recoverPersonalLibrary(
  { assetFabric, managedAssetImports }: PersonalLibraryRecoveryDependencies,
  sessionId: string,
  damagedDatabase: string,
): void {
  const scopeId = assetFabric.ensurePersonalCatalog(sessionId);
  const former = readFormerLibrary(damagedDatabase);
  const assetRefs = new Map<unknown, AssetRef>();
  for (const { versionId, path, ...file } of former?.files ?? listKeptFiles(managedAssetImports)) {
    const present = assetFabric.findFileVersionByDigest(sessionId, file.contentDigest);
    // Without a list, what a project has is taken for its own.
    if (present && !former) continue;
    const replica = { connectorId: 'managed.library', runtimeLocator: path };
    const listed = {
      scopeId,
      ingestKey: `recovered:${versionId}`,
      shape: 'file',
      integrityStatus: 'unverified',
    } as const;
    assetRefs.set(versionId, present ?? assetFabric.ingestAsset(sessionId, { ...file, ...listed, replica }));
  }
  if (former) arrangeLibrary(assetFabric, { sessionId, scopeId }, former.library, assetRefs);
}

function readFormerLibrary(path: string): { library: ProjectLibrary; files: KeptFile[] } | undefined {
  try {
    return readWorkspaceDatabase(path, (database) => {
      const files = database
        .prepare<[], Omit<KeptFile, 'path'> & { places: string }>(
          `SELECT version.id AS versionId, version.name, media_kind AS kind, content_digest AS contentDigest,
                  total_bytes AS totalBytes, (SELECT json_group_array(runtime_locator) FROM asset_fabric_replicas
                                              WHERE version_id = version.id) AS places
           FROM asset_fabric_catalog_entries AS entry
           JOIN asset_fabric_scopes AS scope ON scope.id = scope_id AND scope.kind = 'personal'
           JOIN asset_fabric_versions AS version ON version.id = pinned_version_id
           WHERE content_digest IS NOT NULL`,
        )
        .all()
        .flatMap(({ places, ...file }) => {
          const path = (JSON.parse(places) as string[]).find((place) => sizeOf(place) === file.totalBytes);
          return path === undefined ? [] : [{ ...file, path }];
        });
      return { library: readPersonalLibrary(database), files };
    });
  } catch (error) {
    console.warn('The damaged database does not tell any more what was in the personal library', error);
    return undefined;
  }
}

function sizeOf(path: string): number | undefined {
  try {
    return regularFileSize(path);
  } catch {
    // It lay in a project, or on a drive that is away.
    return undefined;
  }
}

function listKeptFiles(managedAssetImports: Pick<ManagedAssetImportService, 'list'>): KeptFile[] {
  return managedAssetImports.list().flatMap(({ path, contentHash: contentDigest }) => {
    const totalBytes = sizeOf(path);
    if (totalBytes === undefined) return [];
    // The day is all that is left to tell one from another, beside what they show.
    const name = `${statSync(path).mtime.toISOString().slice(0, 10)}${extname(path)}`;
    return { versionId: contentDigest, name, kind: vevaviFileKind(path), contentDigest, totalBytes, path };
  });
}
