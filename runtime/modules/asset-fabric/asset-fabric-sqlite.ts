/*
 * Binds the catalog's operations, which are plain functions in other modules, to one database
 * connection. The constructor builds a context with the database, clock, copy and locale, and each
 * bound method passes it on as the first argument. Operations call each other directly with that
 * context, so they share its transactions and its memory. `writeTogether` changes both for as long
 * as it runs: writes join the caller's transaction, and answers to repeated questions are kept.
 */
import { type AppLocale, DEFAULT_LOCALE } from '../../../shared/copy/locale.js';
import { defaultPersistedWorkspaceCopy, type WorkspaceCopy } from '../../../shared/copy/persisted-workspace-copy.js';
import { type SQLiteConnection, withSQLiteTransaction } from '../../infrastructure/sqlite/connection.js';
import { assertAssetFabricSchemaV5 } from '../../infrastructure/sqlite/migrations/v5/asset-fabric-schema-v5.js';
import * as catalog from './asset-catalog.js';
import * as collect from './asset-collect.js';
import type { AssetFabricGateway } from './asset-fabric.js';
import type { AssetFabricContext } from './asset-fabric-context.js';
import * as folders from './asset-folders.js';
import * as ingest from './asset-ingest.js';
import * as ingestRecords from './asset-ingest-records.js';
import { normalizeMembers } from './asset-ingest-request.js';
import * as projectDeletion from './asset-project-deletion.js';
import * as replicas from './asset-replicas.js';
import * as scopes from './asset-scopes.js';
import * as search from './asset-search.js';
import * as sessionReferences from './asset-session-references.js';
import * as useChecks from './asset-use-checks.js';
import * as versionAccess from './asset-version-access.js';
import * as versionGates from './asset-version-gates.js';
import * as versionReuse from './asset-version-reuse.js';

/** The catalog of assets in the workspace database: its operations, bound to one connection. */
export class AssetFabricSQLite implements AssetFabricGateway {
  /**
   * Set in the constructor, after the bound fields below have been made. That works because they
   * read it only when they are called.
   */
  readonly #context: AssetFabricContext;
  /** What is known while many writes are made together; nothing else. */
  #known: Map<string, unknown> | undefined;

  /** Needs the migrated schema. */
  constructor(deps: {
    /**
     * The connection stays the caller's; nothing here closes it.
     */
    database: SQLiteConnection;
    copy?: WorkspaceCopy;
    /**
     * A function rather than a value, so that the language can change while the catalog is open.
     */
    locale?: () => AppLocale;
    now?: () => string;
  }) {
    const { database, copy = defaultPersistedWorkspaceCopy, locale = () => DEFAULT_LOCALE } = deps;
    // These times are UTC in a fixed format, so comparing them as text also orders them by time.
    // Tests pass a clock of their own.
    const { now = () => new Date().toISOString() } = deps;
    // Comes first, so that a database with another schema is refused before anything is defined or
    // written on it.
    assertAssetFabricSchemaV5(database);
    search.defineSearchFunctions(database);
    this.#context = {
      database,
      copy,
      locale,
      now,
      // The mode is chosen at each call. Outside `writeTogether` a failed action undoes just its
      // own writes; inside it there is no savepoint to go back to, and the caller has to roll back
      // everything.
      write: (action) => withSQLiteTransaction(database, action, { nesting: this.#known ? 'join' : 'savepoint' }),
      whileWriting: (question, findOut) => this.#findOutOnce(question, findOut),
      deletionPlans: new WeakSet(),
    };
    // Has to follow the assignment of the context, which this bound operation reads.
    this.reconcileLocalLibraryReadGrants();
  }

  /**
   * Opens no transaction itself. The action must be synchronous: the memory ends as soon as it
   * returns, so work left in a promise would go on without it.
   */
  writeTogether<T>(action: () => T): T {
    this.#known = new Map();
    try {
      return action();
    } finally {
      // Also done after a failure, so that no answer about rows that were rolled back is used
      // later, and writes get their savepoints again.
      this.#known = undefined;
    }
  }

  /**
   * The question is the whole key. It must name everything that the answer depends on, such as the
   * session, or one caller gets the answer of another, and the cast to `T` would hide it.
   */
  #findOutOnce<T>(question: string, findOut: () => T): T {
    // Asks with `has`, so that a stored `undefined` counts as an answer, too.
    if (this.#known?.has(question)) return this.#known.get(question) as T;
    // When this throws, nothing is stored and the next call tries again.
    const answer = findOut();
    this.#known?.set(question, answer);
    return answer;
  }

  /**
   * The types of the inputs and the result are inferred from the operation, so a changed signature
   * there shows up here without further edits.
   */
  #bind<Inputs extends unknown[], Result>(operation: (context: AssetFabricContext, ...inputs: Inputs) => Result) {
    return (...inputs: Inputs): Result => operation(this.#context, ...inputs);
  }

  /**
   * These are fields that hold closures, not methods of the prototype, so they can be passed
   * around without their object. Some of them, like this one, are not in `AssetFabricGateway`, and
   * callers that hold the interface do not see them.
   */
  readonly assertSession = this.#bind(scopes.assertSession);
  readonly reconcileLocalLibraryReadGrants = this.#bind(scopes.reconcileLocalLibraryReadGrants);
  readonly ensureLocalTenant = this.#bind(scopes.ensureLocalTenant);
  readonly ensureSessionProject = this.#bind(scopes.ensureSessionProject);
  readonly ensurePersonalCatalog = this.#bind(scopes.ensurePersonalCatalog);
  readonly listScopes = this.#bind(scopes.listScopes);
  readonly requireScope = this.#bind(scopes.requireScope);
  readonly canManageScope = this.#bind(scopes.canManageScope);
  readonly requireVersionAccess = this.#bind(versionAccess.requireVersionAccess);

  /**
   * Needs no context and is therefore handed on as it is, like `mapSummary` below.
   */
  readonly normalizeMembers = normalizeMembers;
  readonly ingestAsset = this.#bind(ingest.ingestAsset);
  readonly getIngestedAssetRef = this.#bind(ingestRecords.getIngestedAssetRef);
  readonly recordIngestAlias = this.#bind(ingestRecords.recordIngestAlias);
  readonly findOwnedFileVersionByDigest = this.#bind(versionReuse.findOwnedFileVersionByDigest);
  readonly findFileVersionByDigest = this.#bind(versionReuse.findFileVersionByDigest);
  readonly addSearchedName = this.#bind(versionReuse.addSearchedName);
  readonly mergeVersionMetadata = this.#bind(versionReuse.mergeVersionMetadata);

  readonly arrangeCatalogEntry = this.#bind(catalog.arrangeCatalogEntry);
  readonly removeCatalogEntry = this.#bind(catalog.removeCatalogEntry);
  readonly restoreCatalogEntry = this.#bind(catalog.restoreCatalogEntry);
  readonly setCatalogFavorite = this.#bind(catalog.setCatalogFavorite);
  readonly markVersionUsed = this.#bind(catalog.markVersionUsed);
  readonly createCatalogFolder = this.#bind(folders.createCatalogFolder);
  readonly setFolderMembers = this.#bind(folders.setFolderMembers);
  readonly addFolderMembers = this.#bind(folders.addFolderMembers);
  readonly removeFolderMembers = this.#bind(folders.removeFolderMembers);
  readonly listFolders = this.#bind(folders.listFolders);
  /**
   * Ingests, pins and fills the folder inside a single `write` of the shared context.
   */
  readonly collectToPersonalCatalog = this.#bind(collect.collectToPersonalCatalog);

  readonly listAssets = this.#bind(search.listAssets);
  readonly searchAssets = this.#bind(search.searchAssets);
  readonly getAsset = this.#bind(search.getAsset);
  readonly getVersion = this.#bind(search.getVersion);
  readonly mapSummary = search.mapSummary;

  readonly resolveReplicaForRuntime = this.#bind(replicas.resolveReplicaForRuntime);
  readonly resolveReplicasForRuntime = this.#bind(replicas.resolveReplicasForRuntime);
  readonly listAvailableReplicas = this.#bind(replicas.listAvailableReplicas);
  readonly markReplicaOffline = this.#bind(replicas.markReplicaOffline);
  readonly recordAvailableFileReplica = this.#bind(replicas.recordAvailableFileReplica);
  readonly recordArtifactVerificationGate = this.#bind(versionGates.recordArtifactVerificationGate);
  readonly requireVerifiedVersionForUse = this.#bind(useChecks.requireVerifiedVersionForUse);
  readonly requireProjectableVersionForUse = this.#bind(useChecks.requireProjectableVersionForUse);
  readonly requireMaterialLibraryVersionForProjection = this.#bind(
    useChecks.requireMaterialLibraryVersionForProjection,
  );

  readonly addSessionReference = this.#bind(sessionReferences.addSessionReference);
  readonly listSessionReferences = this.#bind(sessionReferences.listSessionReferences);
  /**
   * The plan given here is accepted back by identity, through the context's `deletionPlans`.
   * Finalizing thus needs the same object and the same instance of this class; a copy of the plan
   * does not do.
   */
  readonly prepareProjectDeletion = this.#bind(projectDeletion.prepareProjectDeletion);
  readonly finalizeProjectDeletion = this.#bind(projectDeletion.finalizeProjectDeletion);
}
