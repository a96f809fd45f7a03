import { preparedStatement } from '../../infrastructure/sqlite/prepared-statement.js';
import type { AssetScope } from './asset-fabric.js';
import type { AssetFabricContext } from './asset-fabric-context.js';
import { stableId } from './asset-json.js';

export interface AssetScopeRow {
  id: string;
  tenant_id: string;
  kind: AssetScope['kind'];
  name: string;
  role: 'owner' | 'reader';
}

const localTenant = 'ambrel.local';

/**
 * The scopes that a session may read: those of all projects, and the personal one. The one rule of access, for every query.
 * Scopes of organizations are of a later day, and nobody sees them yet.
 */
export const readableScopes = "SELECT id FROM asset_fabric_scopes WHERE kind <> 'organization'";

/** Whether everybody may read this library, for queries that look at few rows: a large workspace has hundreds of them. */
export const isReadableScope = (scopeId: string) =>
  `(SELECT kind FROM asset_fabric_scopes WHERE id = ${scopeId}) <> 'organization'`;

/** Whether @sessionId may change the library `scope`. Only this is stored, for the sessions of each project. */
const isOwned = `(scope.kind = 'personal' OR EXISTS (
  SELECT 1 FROM asset_fabric_scope_grants
  WHERE scope_id = scope.id AND session_id = @sessionId AND role = 'owner'))`;

/** The libraries that @sessionId may change. */
export const ownedScopes = `
  SELECT scope.id FROM asset_fabric_scopes AS scope WHERE scope.kind <> 'organization' AND ${isOwned}`;

const personalScopeId = stableId('scope', localTenant, 'personal', 'local-user');

export function projectScopeId(projectId: string): string {
  return stableId('scope', localTenant, 'project', projectId);
}

/** Projects had a scope for each of their sessions once. */
export function legacySessionScopeId(sessionId: string): string {
  return stableId('scope', localTenant, 'project', sessionId);
}

export function assertSession({ database, whileWriting }: AssetFabricContext, sessionId: string): void {
  if (!sessionId || sessionId !== sessionId.trim()) throw new Error('Asset Session identity is invalid');
  whileWriting(`session ${sessionId}`, () => {
    if (!preparedStatement<[string]>(database, 'SELECT 1 FROM sessions WHERE id = ?').get(sessionId)) {
      throw new Error('Asset Session does not exist');
    }
  });
}

export function ensureLocalTenant({ database, now }: AssetFabricContext, tenantId = localTenant): string {
  if (tenantId !== localTenant) throw new Error('This version supports only the local tenant');
  preparedStatement(
    database,
    `INSERT INTO asset_fabric_tenants (id, kind, created_at) VALUES (?, 'local', ?) ON CONFLICT DO NOTHING`,
  ).run(tenantId, now());
  return tenantId;
}

export function ensurePersonalCatalog(context: AssetFabricContext, sessionId: string): string {
  assertSession(context, sessionId);
  return context.write(() => {
    ensureScope(context, personalScopeId, 'personal', () => context.copy('asset.personalLibraryName'));
    return personalScopeId;
  });
}

export function ensureSessionProject(context: AssetFabricContext, sessionId: string): string {
  return context.whileWriting(`project of ${sessionId}`, () => ensureProjectOf(context, sessionId));
}

function ensureProjectOf(context: AssetFabricContext, sessionId: string): string {
  assertSession(context, sessionId);
  const projectId = projectOfSession(context, sessionId);
  const scopeId = projectScopeId(projectId);
  if (ownsScope(context, sessionId, scopeId)) return scopeId;
  return context.write(() => {
    ensureScope(context, scopeId, 'project', () => `Project ${projectId}`);
    makeProjectSessionsOwners(context, scopeId, projectId);
    mergeLegacyScopes(context, scopeId, projectId);
    return scopeId;
  });
}

/** Whether nothing is left to do for the session. Every file that is listed asks. */
function ownsScope({ database }: AssetFabricContext, sessionId: string, scopeId: string): boolean {
  const grant = preparedStatement<[string, string]>(
    database,
    `SELECT 1 FROM asset_fabric_scope_grants WHERE scope_id = ? AND session_id = ? AND role = 'owner'`,
  ).get(scopeId, sessionId);
  return grant !== undefined;
}

function projectOfSession({ database }: AssetFabricContext, sessionId: string): string {
  const projectId = preparedStatement<[string], string>(
    database,
    'SELECT project.id FROM sessions JOIN projects AS project ON project.id = sessions.project_id WHERE sessions.id = ?',
  )
    .pluck()
    .get(sessionId);
  if (projectId === undefined) throw new Error('Asset Project does not exist');
  return projectId;
}

/** The name is taken once and stays, also when the language changes. */
function ensureScope(
  context: AssetFabricContext,
  scopeId: string,
  kind: AssetScope['kind'],
  nameForNew: () => string,
): void {
  const { database, now } = context;
  if (preparedStatement(database, 'SELECT 1 FROM asset_fabric_scopes WHERE id = ?').get(scopeId)) return;
  const tenantId = ensureLocalTenant(context);
  preparedStatement(
    database,
    'INSERT INTO asset_fabric_scopes (id, tenant_id, kind, name, created_at) VALUES (?, ?, ?, ?, ?)',
  ).run(scopeId, tenantId, kind, nameForNew(), now());
}

/**
 * Earlier releases stored for every session that it may read every library: a million rows in a large workspace, which
 * every start went through. They go with their table, in a hundredth of the time that it takes to delete them.
 */
export function reconcileLocalLibraryReadGrants({ database, write }: AssetFabricContext): void {
  if (!database.prepare("SELECT 1 FROM asset_fabric_scope_grants WHERE role = 'reader' LIMIT 1").get()) return;
  write(() => {
    const definitions = database
      .prepare<[], string>(
        `SELECT sql FROM sqlite_schema WHERE tbl_name = 'asset_fabric_scope_grants' AND sql IS NOT NULL
         ORDER BY type <> 'table'`,
      )
      .pluck()
      .all();
    database.exec(`
      DELETE FROM asset_fabric_scopes WHERE id IN (${hiddenLegacyScopes});
      CREATE TEMP TABLE owner_grants AS SELECT * FROM asset_fabric_scope_grants WHERE role = 'owner';
      DROP TABLE asset_fabric_scope_grants;
      ${definitions.join(';\n')};
      INSERT INTO asset_fabric_scope_grants (scope_id, session_id, role, created_at)
      SELECT scope_id, session_id, role, created_at FROM owner_grants;
      DROP TABLE owner_grants;`);
  });
}

/** What was merged into the scope of its project and left without a grant, so that it would not show twice. */
const hiddenLegacyScopes = `
  SELECT scope.id FROM asset_fabric_scopes AS scope
  WHERE scope.kind = 'project'
    AND NOT EXISTS (SELECT 1 FROM projects WHERE id = substr(scope.name, length('Project ') + 1))
    AND NOT EXISTS (SELECT 1 FROM asset_fabric_scope_grants WHERE scope_id = scope.id)
    AND NOT EXISTS (SELECT 1 FROM asset_fabric_session_refs WHERE source_scope_id = scope.id)`;

function makeProjectSessionsOwners({ database, now }: AssetFabricContext, scopeId: string, projectId: string): void {
  preparedStatement(
    database,
    `INSERT INTO asset_fabric_scope_grants (scope_id, session_id, role, created_at)
     SELECT ?, id, 'owner', ? FROM sessions WHERE project_id = ?
     ON CONFLICT (scope_id, session_id) DO UPDATE SET role = 'owner' WHERE role <> 'owner'`,
  ).run(scopeId, now(), projectId);
}

function mergeLegacyScopes({ database }: AssetFabricContext, scopeId: string, projectId: string): void {
  const sessionIds = preparedStatement<[string], string>(
    database,
    'SELECT id FROM sessions WHERE project_id = ? ORDER BY id',
  )
    .pluck()
    .all(projectId);
  const legacyScopeIds = preparedStatement<[string, string], string>(
    database,
    `SELECT scope.id FROM json_each(?) AS candidate JOIN asset_fabric_scopes AS scope ON scope.id = candidate.value
     WHERE scope.kind = 'project' AND scope.id <> ? ORDER BY candidate.key`,
  )
    .pluck()
    .all(JSON.stringify(sessionIds.map(legacySessionScopeId)), scopeId);
  for (const legacyScopeId of legacyScopeIds) {
    for (const statement of mergeStatements) preparedStatement(database, statement).run({ scopeId, legacyScopeId });
  }
}

/** The first that merges an asset wins, and sets of the same name become one. Then nothing is left in the scope. */
const mergeStatements = [
  `INSERT INTO asset_fabric_catalog_entries (scope_id, asset_id, pinned_version_id, title, description, tags_json,
     favorite, last_used_at, removed_at, revision, created_at, updated_at)
   SELECT @scopeId, asset_id, pinned_version_id, title, description, tags_json,
     favorite, last_used_at, removed_at, revision, created_at, updated_at
   FROM asset_fabric_catalog_entries WHERE scope_id = @legacyScopeId
   ON CONFLICT (scope_id, asset_id) DO NOTHING`,
  'UPDATE OR IGNORE asset_fabric_folders SET scope_id = @scopeId WHERE scope_id = @legacyScopeId',
  `INSERT OR IGNORE INTO asset_fabric_folder_members (folder_id, asset_id, ordinal, created_at)
   SELECT folder.id, member.asset_id, member.ordinal + 1 +
     (SELECT coalesce(max(ordinal), -1) FROM asset_fabric_folder_members WHERE folder_id = folder.id), member.created_at
   FROM asset_fabric_folders AS legacy
   JOIN asset_fabric_folders AS folder ON folder.scope_id = @scopeId AND folder.name = legacy.name
   JOIN asset_fabric_folder_members AS member ON member.folder_id = legacy.id
   WHERE legacy.scope_id = @legacyScopeId`,
  'UPDATE OR IGNORE asset_fabric_member_access SET scope_id = @scopeId WHERE scope_id = @legacyScopeId',
  'UPDATE asset_fabric_session_refs SET source_scope_id = @scopeId WHERE source_scope_id = @legacyScopeId',
  'DELETE FROM asset_fabric_scopes WHERE id = @legacyScopeId',
];

/** The personal library first. */
export function listScopes(context: AssetFabricContext, sessionId: string): AssetScope[] {
  assertSession(context, sessionId);
  return preparedStatement<[{ sessionId: string }], AssetScope>(
    context.database,
    `SELECT id, tenant_id AS tenantId, kind, name FROM asset_fabric_scopes
     WHERE id IN (${readableScopes}) ORDER BY kind, id`,
  ).all({ sessionId });
}

export function requireScope(
  context: AssetFabricContext,
  sessionId: string,
  scopeId: string,
  write = false,
): AssetScopeRow {
  assertSession(context, sessionId);
  const scope = preparedStatement<[{ sessionId: string; scopeId: string }], AssetScopeRow>(
    context.database,
    `SELECT id, tenant_id, kind, name, iif(${isOwned}, 'owner', 'reader') AS role
     FROM asset_fabric_scopes AS scope WHERE id = @scopeId AND kind <> 'organization'`,
  ).get({ sessionId, scopeId });
  if (!scope) throw new Error('Asset scope does not exist or is inaccessible');
  if (write && scope.role !== 'owner') throw new Error('Asset scope is not writable');
  return scope;
}

/** Gives the library if the session may change it. */
export function requireOwnScope(context: AssetFabricContext, sessionId: string, scopeId: string): AssetScopeRow {
  return context.whileWriting(`library ${scopeId} of ${sessionId}`, () =>
    requireScope(context, sessionId, scopeId, true),
  );
}

export function canManageScope(context: AssetFabricContext, sessionId: string, scopeId: string): boolean {
  return requireScope(context, sessionId, scopeId).role === 'owner';
}
