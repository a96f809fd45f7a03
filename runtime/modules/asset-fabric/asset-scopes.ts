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
 * The scopes that @sessionId may read: the one rule of access, for every query. Scopes of organizations are of a later
 * day, and nobody sees them yet.
 */
export const readableScopes = `
  SELECT held.scope_id FROM asset_fabric_scope_grants AS held
  JOIN asset_fabric_scopes AS readable ON readable.id = held.scope_id
  WHERE held.session_id = @sessionId AND readable.kind <> 'organization'`;

/** The libraries that a session may change. */
export const ownedScopes = `${readableScopes} AND held.role = 'owner'`;

const personalScopeId = stableId('scope', localTenant, 'personal', 'local-user');

export function projectScopeId(projectId: string): string {
  return stableId('scope', localTenant, 'project', projectId);
}

/** Projects had a scope for each of their sessions once. */
export function legacySessionScopeId(sessionId: string): string {
  return stableId('scope', localTenant, 'project', sessionId);
}

export function assertSession({ database }: AssetFabricContext, sessionId: string): void {
  if (!sessionId || sessionId !== sessionId.trim()) throw new Error('Asset Session identity is invalid');
  if (!preparedStatement<[string]>(database, 'SELECT 1 FROM sessions WHERE id = ?').get(sessionId)) {
    throw new Error('Asset Session does not exist');
  }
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
    grantLibraries(context, { sessionId });
    return personalScopeId;
  });
}

export function ensureSessionProject(context: AssetFabricContext, sessionId: string): string {
  assertSession(context, sessionId);
  const projectId = projectOfSession(context, sessionId);
  const scopeId = projectScopeId(projectId);
  if (hasItsLibraries(context, sessionId, scopeId)) return scopeId;
  return context.write(() => {
    ensureScope(context, scopeId, 'project', () => `Project ${projectId}`);
    grantLibraries(context, { sessionId });
    makeProjectSessionsOwners(context, scopeId, projectId);
    mergeLegacyScopes(context, scopeId, projectId);
    return scopeId;
  });
}

/** Whether nothing is left to do for the session. Every file that is listed asks. */
function hasItsLibraries({ database }: AssetFabricContext, sessionId: string, projectScopeId: string): boolean {
  const owned = preparedStatement<[string, string, string], number>(
    database,
    `SELECT count(*) FROM asset_fabric_scope_grants WHERE session_id = ? AND scope_id IN (?, ?) AND role = 'owner'`,
  )
    .pluck()
    .get(sessionId, projectScopeId, personalScopeId);
  return owned === 2;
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
  grantLibraries(context, { scopeId });
}

/** Every session reads every library, and owns the personal one. */
export function reconcileLocalLibraryReadGrants(context: AssetFabricContext, timestamp?: string): void {
  grantLibraries(context, { timestamp });
}

/**
 * All pairs of libraries and sessions are many in a large workspace, so they are gone through at the start only. After
 * that a new library is granted to every session, and every library to a new session.
 */
function grantLibraries(
  { database, now }: AssetFabricContext,
  { timestamp = now(), ...only }: { timestamp?: string; scopeId?: string; sessionId?: string },
): void {
  preparedStatement(
    database,
    `WITH library AS MATERIALIZED (
       SELECT id, CASE kind WHEN 'personal' THEN 'owner' ELSE 'reader' END AS role FROM asset_fabric_scopes AS scope
       WHERE tenant_id = '${localTenant}' AND kind <> 'organization' AND NOT (${isMergedLegacyScope})
         ${only.scopeId ? 'AND id = @scopeId' : ''}
     )
     INSERT INTO asset_fabric_scope_grants (scope_id, session_id, role, created_at)
     SELECT library.id, session.id, library.role, @timestamp FROM library CROSS JOIN sessions AS session
     WHERE ${only.sessionId ? 'session.id = @sessionId' : 'true'}
     ON CONFLICT (scope_id, session_id) DO UPDATE SET role = 'owner'
     WHERE excluded.role = 'owner' AND role <> 'owner'`,
  ).run({ timestamp, ...only });
}

/**
 * The entries of a merged scope stand in the scope of its project; with new grants they would show twice. It is known by
 * what it lacks: a project under its name, and any grant.
 */
const isMergedLegacyScope = `
  scope.kind = 'project'
  AND NOT EXISTS (SELECT 1 FROM projects WHERE id = substr(scope.name, length('Project ') + 1))
  AND NOT EXISTS (SELECT 1 FROM asset_fabric_scope_grants AS held WHERE held.scope_id = scope.id)`;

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

/** The first that merges an asset wins. Collections move, because nobody could open them in a scope without grants. */
const mergeStatements = [
  `INSERT INTO asset_fabric_catalog_entries (scope_id, asset_id, pinned_version_id, title, description, tags_json,
     favorite, last_used_at, removed_at, revision, created_at, updated_at)
   SELECT @scopeId, asset_id, pinned_version_id, title, description, tags_json,
     favorite, last_used_at, removed_at, revision, created_at, updated_at
   FROM asset_fabric_catalog_entries WHERE scope_id = @legacyScopeId
   ON CONFLICT (scope_id, asset_id) DO NOTHING`,
  'UPDATE OR IGNORE asset_fabric_folders SET scope_id = @scopeId WHERE scope_id = @legacyScopeId',
  'UPDATE asset_fabric_session_refs SET source_scope_id = @scopeId WHERE source_scope_id = @legacyScopeId',
  'DELETE FROM asset_fabric_scope_grants WHERE scope_id = @legacyScopeId',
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
  const scope = preparedStatement<[string, string], AssetScopeRow>(
    context.database,
    `SELECT scope.id, scope.tenant_id, scope.kind, scope.name, held.role
     FROM asset_fabric_scope_grants AS held JOIN asset_fabric_scopes AS scope ON scope.id = held.scope_id
     WHERE held.session_id = ? AND held.scope_id = ? AND scope.kind <> 'organization'`,
  ).get(sessionId, scopeId);
  if (!scope) throw new Error('Asset scope does not exist or is inaccessible');
  if (write && scope.role !== 'owner') throw new Error('Asset scope is not writable');
  return scope;
}

export function canManageScope(context: AssetFabricContext, sessionId: string, scopeId: string): boolean {
  return requireScope(context, sessionId, scopeId).role === 'owner';
}
