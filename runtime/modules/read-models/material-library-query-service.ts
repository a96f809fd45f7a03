import type {
  MaterialLibraryItem,
  MaterialLibraryOptions,
  MaterialLibraryPage,
} from '../../../shared/contracts/assets.js';
import type { WorkspaceCopy } from '../../../shared/copy/persisted-workspace-copy.js';
import type { AssetFabricGateway, AssetSummary } from '../asset-fabric/asset-fabric.js';
import type { MaterialLibraryRepository } from '../assets/library-repositories.js';
import { nodeItems } from '../assets/node-items.js';
import type { ProjectWorkspaceQueryService } from '../workspace/project-workspace-query-service.js';

export interface MaterialLibraryQueryDependencies {
  projectWorkspaces: Pick<ProjectWorkspaceQueryService, 'get'>;
  assetFabric: Pick<AssetFabricGateway, 'listScopes' | 'canManageScope' | 'searchAssets' | 'listFolders'>;
  usage: Pick<MaterialLibraryRepository, 'listProjectVevaviUsage'>;
  copy: WorkspaceCopy;
}

type Scope = MaterialLibraryPage['scopes'][number];
type UsedBy = MaterialLibraryItem['usedByVevavies'];

/** The user's generated and imported media, as one conversation sees them. */
export class MaterialLibraryQueryService {
  readonly #deps: MaterialLibraryQueryDependencies;

  constructor(deps: MaterialLibraryQueryDependencies) {
    this.#deps = deps;
  }

  list(sessionId: string, options: MaterialLibraryOptions = {}): MaterialLibraryPage {
    const { projectWorkspaces, assetFabric, copy } = this.#deps;
    const project = projectWorkspaces.get(sessionId);
    // Those of other projects may be read too, but are not offered as a place to look in.
    const readableScopes = this.#readableScopes(sessionId, project.name);
    const scopes = readableScopes.filter(({ kind, manageable }) => kind === 'personal' || manageable);
    const { scopeId } = options;
    if (scopeId !== undefined && !scopes.some(({ id }) => id === scopeId)) {
      throw new Error('Material Library scope does not belong to the current Project');
    }
    const found = assetFabric.searchAssets(sessionId, { ...options, limit: options.limit ?? defaultLimit });
    const usedBy = this.#vevaviesByVersion(project.id, found.items);
    const manageableIds = new Set(readableScopes.filter(({ manageable }) => manageable).map(({ id }) => id));
    return {
      sessionId,
      scopes,
      ...shownOptions(options),
      ...(found.nextCursor !== undefined && { nextCursor: found.nextCursor }),
      collections: scopes.flatMap((scope) => this.#collections(sessionId, scope)),
      items: found.items.map((asset) => ({
        ...itemOf(asset),
        deletable: manageableIds.has(asset.scopeId),
        sourceLabel: copy(
          asset.metadata?.provider === 'local.import' ? 'asset.source.localImport' : 'asset.source.agentGenerated',
        ),
        usedByVevavies: usedBy.get(asset.versionId) ?? [],
      })),
    };
  }

  #readableScopes(sessionId: string, projectName: string): Scope[] {
    const { assetFabric, copy } = this.#deps;
    return assetFabric.listScopes(sessionId).map(({ id, kind }) => ({
      id,
      kind,
      name: kind === 'personal' ? copy('asset.personalLibraryName') : projectName,
      manageable: assetFabric.canManageScope(sessionId, id),
    }));
  }

  #collections(sessionId: string, { id: scopeId, manageable }: Scope): MaterialLibraryPage['collections'] {
    return this.#deps.assetFabric
      .listFolders(sessionId, scopeId)
      .map(({ id, name, memberCount }) => ({ id, scopeId, name, memberCount, manageable }));
  }

  /** The canvases on which each version is used, the one that changed last first. */
  #vevaviesByVersion(projectId: string, assets: readonly AssetSummary[]): Map<string, UsedBy> {
    const usedBy = new Map<string, UsedBy>(assets.map(({ versionId }) => [versionId, []]));
    const cards = assets.length > 0 ? this.#deps.usage.listProjectVevaviUsage(projectId) : [];
    for (const { vevaviId, title, dataJson } of cards) {
      // Most cards of a large project hold text alone, and need not be parsed.
      const items = dataJson.includes('"versionId"') ? nodeItems(dataJson) : [];
      for (const { assetRef } of items) {
        const canvases = assetRef && usedBy.get(assetRef.versionId);
        // The cards of one canvas follow one another.
        if (canvases && canvases.at(-1)?.vevaviId !== vevaviId) canvases.push({ vevaviId, title });
      }
    }
    return usedBy;
  }
}

const defaultLimit = 40;

/** What was asked for, with what stands for the rest. */
function shownOptions(options: MaterialLibraryOptions) {
  const { scopeId, kind, orientation, usage, favoriteOnly, collectionId, sort = 'recent' } = options;
  const query = options.query?.trim();
  return {
    ...(scopeId !== undefined && { scopeId }),
    ...(query && { query }),
    ...(kind && { kind }),
    ...(orientation && { orientation }),
    ...(usage && { usage }),
    ...(favoriteOnly && { favoriteOnly }),
    ...(collectionId !== undefined && { collectionId }),
    sort,
    cursor: options.cursor ?? 0,
    limit: options.limit ?? defaultLimit,
  };
}

function itemOf({ name, mediaKind, metadata, ...asset }: AssetSummary) {
  const { assetId, versionId, shape, totalBytes, itemCount, integrityStatus, scopeId } = asset;
  const { createdAt, updatedAt, lastUsedAt, favorite, collectionIds } = asset;
  return {
    ...{ assetId, versionId, shape, name, fileName: name, kind: mediaKind },
    ...{ totalBytes, itemCount, integrityStatus, scopeId },
    ...pixels('width', metadata?.width),
    ...pixels('height', metadata?.height),
    ...{ createdAt, updatedAt, ...(lastUsedAt !== undefined && { lastUsedAt }), favorite, collectionIds },
  };
}

function pixels(side: 'width' | 'height', length: unknown): { width?: number; height?: number } {
  return Number.isSafeInteger(length) && (length as number) > 0 ? { [side]: length as number } : {};
}
