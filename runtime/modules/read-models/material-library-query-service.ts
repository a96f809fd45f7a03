/*
 * Puts together one page of the media library for a conversation: the items found, the folders,
 * the libraries on offer and the options in effect. `list` first settles which scopes the
 * conversation can read and which of them it offers, and refuses a requested scope outside the
 * offered ones. Then it searches, and adds to the items their source, their usage and whether they
 * can be read and deleted. The service keeps no results between calls, so each page is asked of
 * the dependencies anew.
 */
import type {
  MaterialLibraryCollection,
  MaterialLibraryOptions,
  MaterialLibraryPage,
  MaterialLibraryScope,
} from '../../../shared/contracts/assets.js';
import type { WorkspaceCopy } from '../../../shared/copy/persisted-workspace-copy.js';
import type { AssetFabricGateway, AssetSummary } from '../asset-fabric/asset-fabric.js';
import { isReadable } from '../assets/find-readable-replica.js';
import type { MaterialLibraryRepository } from '../assets/library-repositories.js';
import type { ProjectWorkspaceQueryService } from '../workspace/project-workspace-query-service.js';
import type { VersionUsageIndex } from './version-usage-index.js';

export interface MaterialLibraryQueryDependencies {
  projectWorkspaces: Pick<ProjectWorkspaceQueryService, 'get'>;
  /**
   * `listAvailableReplicas` is not called by this class itself; the fabric is handed on to
   * `isReadable`.
   */
  assetFabric: Pick<
    AssetFabricGateway,
    'listScopes' | 'canManageScope' | 'searchAssets' | 'listFolders' | 'listAvailableReplicas'
  >;
  usage: Pick<VersionUsageIndex, 'find'>;
  repository: Pick<MaterialLibraryRepository, 'findOriginalProvider' | 'findProjectNames'>;
  copy: WorkspaceCopy;
}

/** The user's generated and imported media, as one conversation sees them. */
export class MaterialLibraryQueryService {
  readonly #deps: MaterialLibraryQueryDependencies;

  constructor(deps: MaterialLibraryQueryDependencies) {
    this.#deps = deps;
  }

  list(sessionId: string, options: MaterialLibraryOptions = {}): MaterialLibraryPage {
    const { projectWorkspaces, assetFabric, usage, repository, copy } = this.#deps;
    const project = projectWorkspaces.get(sessionId);
    // Those of other projects may be read too, but are not offered as a place to look in.
    const readableScopes = this.#readableScopes(sessionId, project.name);
    // The personal library is offered even if it cannot be managed, a project's only if it can.
    // `filter` keeps the same objects, by which the `Set` further down drops duplicates: offered
    // libraries come first, and none has its folders read twice.
    const scopes = readableScopes.filter(({ kind, manageable }) => kind === 'personal' || manageable);
    const { scopeId } = options;
    // A scope may be readable and still be refused: the library of another project throws here
    // when it is named, though its items turn up when no scope is given.
    if (scopeId !== undefined && !scopes.some(({ id }) => id === scopeId)) {
      throw new Error('Material Library scope does not belong to the current Project');
    }
    // `once` and `limit` come after the spread, so they win over what the options hold. The query
    // goes on untrimmed; only the page reports it trimmed.
    const found = assetFabric.searchAssets(sessionId, {
      ...options,
      once: scopeId === undefined,
      limit: options.limit ?? defaultLimit,
    });
    const manageableIds = new Set(readableScopes.filter(({ manageable }) => manageable).map(({ id }) => id));
    // Their materials are listed, too.
    const collections = [...new Set([...scopes, ...readableScopes])].flatMap((scope) =>
      this.#collections(sessionId, scope),
    );
    const isOfOther = ({ scopeId }: { scopeId: string }) => !scopes.some(({ id }) => id === scopeId);
    // Folders and items are both looked through, since a foreign library may show up in only one
    // of them. If none does, the repository is not asked for names.
    const others = new Set([...collections, ...found.items].filter(isOfOther).map((each) => each.scopeId));
    const projectNames = others.size > 0 ? repository.findProjectNames([...others]) : undefined;
    const withProject = <T extends { scopeId: string }>(each: T): T & { projectName?: string } => {
      const projectName = projectNames?.get(each.scopeId);
      return projectName === undefined ? each : { ...each, projectName };
    };
    // Later spreads win: `offline` replaces the status that `itemOf` copied when a file cannot be
    // read. Shapes other than `file` keep their status without this check.
    return {
      sessionId,
      scopes,
      ...shownOptions(options),
      ...(found.nextCursor !== undefined && { nextCursor: found.nextCursor }),
      collections: collections.map(withProject),
      items: found.items.map((asset) => ({
        ...withProject(itemOf(asset)),
        // Nobody is offered what could only be refused.
        ...(asset.shape === 'file' &&
          !isReadable(assetFabric, sessionId, asset.versionId) && { integrityStatus: 'offline' as const }),
        deletable: manageableIds.has(asset.scopeId),
        sourceLabel: copy(this.#sourceOf(asset)),
        usedByVevavies: usage.find(project.id, asset.versionId),
      })),
    };
  }

  /**
   * The user's files are tested first, so an edited picture whose original has the provider
   * `local.import` still counts as a local import. Without metadata, or with a provider in neither
   * group, the source is the agent.
   */
  #sourceOf({ metadata: { provider, sourceItemId } = {} }: AssetSummary) {
    const original = typeof sourceItemId === 'string' && this.#deps.repository.findOriginalProvider(sourceItemId);
    const providers = [provider, original];
    if (providers.some((each) => filesOfUser.has(each))) return 'asset.source.localImport';
    return providers.includes(imageTools) ? 'asset.source.imageTools' : 'asset.source.agentGenerated';
  }

  /**
   * A scope that is not personal gets the current project's name, even if it belongs to another
   * project. `list` shows this name only for offered scopes; entries of the others are named
   * through `withProject`.
   */
  #readableScopes(sessionId: string, projectName: string): MaterialLibraryScope[] {
    const { assetFabric, copy } = this.#deps;
    return assetFabric.listScopes(sessionId).map(({ id, kind }) => ({
      id,
      kind,
      name: kind === 'personal' ? copy('asset.personalLibraryName') : projectName,
      manageable: assetFabric.canManageScope(sessionId, id),
    }));
  }

  #collections(sessionId: string, { id: scopeId, manageable }: MaterialLibraryScope): MaterialLibraryCollection[] {
    return this.#deps.assetFabric
      .listFolders(sessionId, scopeId)
      .map(({ id, name, memberCount }) => ({ id, scopeId, name, memberCount, manageable }));
  }
}

/**
 * Serves both the search and the limit reported on the page, so the two agree.
 */
const defaultLimit = 40;
/** Brought in by the user: through the application, or by way of the folder of a canvas. */
const filesOfUser: ReadonlySet<unknown> = new Set(['local.import', 'workspace.external']);

/** Cuts, turns and resizes pictures on this machine. */
const imageTools = 'builtin.image.transform.sharp';

/** What was asked for, with what stands for the rest. */
function shownOptions(options: MaterialLibraryOptions) {
  // The defaults for `sort` and `cursor` are only reported here. The search gets the options
  // without them, so they have to match what it assumes by itself.
  const { scopeId, kind, orientation, usage, favoriteOnly, collectionId, sort = 'recent' } = options;
  // A query of blanks becomes an empty text and is then left out, as is `favoriteOnly` when false.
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

/**
 * Fields are picked by name, so others in the summary do not reach the page. Of the metadata only
 * the size and the damage mark pass, the latter only if it is exactly `true`.
 */
function itemOf({ name, mediaKind, metadata, ...asset }: AssetSummary) {
  const { assetId, versionId, shape, totalBytes, itemCount, integrityStatus, scopeId } = asset;
  const { createdAt, updatedAt, lastUsedAt, favorite, collectionIds, otherScopeIds } = asset;
  return {
    assetId,
    versionId,
    shape,
    name,
    fileName: name,
    kind: mediaKind,
    totalBytes,
    itemCount,
    integrityStatus,
    scopeId,
    ...pixels('width', metadata?.width),
    ...pixels('height', metadata?.height),
    ...(metadata?.isDamaged === true && { isDamaged: true as const }),
    createdAt,
    updatedAt,
    ...(lastUsedAt !== undefined && { lastUsedAt }),
    favorite,
    collectionIds,
    ...(otherScopeIds && { otherScopeIds }),
  };
}

/**
 * Metadata may hold anything, so only a positive safe integer becomes a field: 640 gives `{ width:
 * 640 }`, while 0, 12.5 or the text "640" gives an empty object and the key stays away.
 */
function pixels(side: 'width' | 'height', length: unknown): { width?: number; height?: number } {
  return Number.isSafeInteger(length) && (length as number) > 0 ? { [side]: length as number } : {};
}
