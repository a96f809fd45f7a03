/*
 * Deletes a project's asset rows in two phases, between which the caller deletes the project's
 * sessions. prepareProjectDeletion collects the libraries and candidate assets in a frozen plan
 * and copies what other projects use into their libraries. finalizeProjectDeletion accepts that
 * very object, drops the libraries and removes the candidates that have no use left. Open plans
 * are held in context.deletionPlans, which ties both phases to the same context. The middle step
 * matters: ingest records of the project's sessions are not deleted here, and one left over would
 * keep its asset.
 */
import type { AssetProjectDeletionPlan } from './asset-fabric.js';
import type { AssetFabricContext } from './asset-fabric-context.js';
import { ensureSessionProject, legacySessionScopeId, projectScopeId } from './asset-scopes.js';

/*
 * Lists go into the statements as JSON, because SQLite limits the number of parameters. Only rows are deleted here:
 * the files belong to those who wrote them.
 */

/** Plans what goes with a project, and keeps for other projects what they use of it. */
export function prepareProjectDeletion(
  context: AssetFabricContext,
  projectId: string,
  sessionIds: readonly string[],
): AssetProjectDeletionPlan {
  // An id with blanks around it, such as ' atlas', is refused rather than trimmed.
  if (!projectId || projectId !== projectId.trim()) throw new Error('Asset Project identity is invalid');
  const ownSessionIds = [...new Set(sessionIds)];
  return context.write(() => {
    // Derived ids are checked against the table, so an unknown project gives an empty list. The
    // filter on kind keeps personal libraries out of the plan.
    const projectScopeIds = existingScopes(context, [
      projectScopeId(projectId),
      ...ownSessionIds.map(legacySessionScopeId),
    ]);
    const lists = { sessionIds: JSON.stringify(ownSessionIds), scopeIds: JSON.stringify(projectScopeIds) };
    // Object and lists are frozen, because the second phase deletes by these ids and the caller
    // holds the plan in the meantime.
    const plan: AssetProjectDeletionPlan = Object.freeze({
      projectId,
      sessionIds: Object.freeze(ownSessionIds),
      projectScopeIds: Object.freeze(projectScopeIds),
      candidateAssetIds: Object.freeze(candidateAssets(context, lists)),
    });
    // Has to happen in this phase: the entries are copied from the old libraries, and the finish
    // deletes every reference that still names one of them as its source.
    handOverReferences(context, lists);
    context.deletionPlans.add(plan);
    return plan;
  });
}

interface ProjectLists {
  sessionIds: string;
  scopeIds: string;
}

function existingScopes({ database }: AssetFabricContext, scopeIds: readonly string[]): string[] {
  return database
    .prepare<[string], string>(
      `SELECT id FROM asset_fabric_scopes
       WHERE kind = 'project' AND id IN (SELECT value FROM json_each(?)) ORDER BY id`,
    )
    .pluck()
    .all(JSON.stringify(scopeIds));
}

/** What may go, with what lies in the project's sets: a set may have been all that still held it. */
function candidateAssets({ database }: AssetFabricContext, lists: ProjectLists): string[] {
  // These are candidates, not a verdict: a session may have used another project's asset, which is
  // listed here and later kept by the check for use. One level of members is enough, since ingest
  // accepts only files as members. UNION leaves each asset once.
  return database
    .prepare<[ProjectLists], string>(`
      WITH touched (asset_id) AS (
        SELECT version.asset_id FROM asset_fabric_session_refs AS reference
        JOIN asset_fabric_versions AS version ON version.id = reference.version_id
        WHERE reference.session_id IN (SELECT value FROM json_each(@sessionIds))
        UNION
        SELECT asset_id FROM asset_fabric_ingests WHERE session_id IN (SELECT value FROM json_each(@sessionIds))
        UNION
        SELECT asset_id FROM asset_fabric_catalog_entries WHERE scope_id IN (SELECT value FROM json_each(@scopeIds))
      )
      SELECT asset_id FROM touched
      UNION
      -- In this order, because a project has few of all the versions.
      SELECT member.asset_id FROM touched
      CROSS JOIN asset_fabric_versions AS container ON container.asset_id = touched.asset_id
      CROSS JOIN asset_fabric_version_entries AS entry ON entry.container_version_id = container.id
      CROSS JOIN asset_fabric_versions AS member ON member.id = entry.member_version_id`)
    .pluck()
    .all(lists);
}

/** What sessions of other projects use stands in the libraries of those projects from now on. */
function handOverReferences(context: AssetFabricContext, lists: ProjectLists): void {
  const { database } = context;
  // Sessions outside the project whose references name one of its libraries as their source. Each
  // is handled once, however many references it has.
  const users = database
    .prepare<[ProjectLists], string>(
      `SELECT DISTINCT session_id FROM asset_fabric_session_refs
       WHERE source_scope_id IN (SELECT value FROM json_each(@scopeIds))
         AND session_id NOT IN (SELECT value FROM json_each(@sessionIds)) ORDER BY session_id`,
    )
    .pluck()
    .all(lists);
  for (const sessionId of users) {
    const handOver = { scopeId: ensureSessionProject(context, sessionId), sessionId, scopeIds: lists.scopeIds };
    // The order matters: the first statement finds its assets through the old source scope, which
    // the second overwrites. The other way round nothing would be copied.
    for (const statement of handOverStatements) database.prepare(statement).run(handOver);
  }
}

/**
 * Shared by both statements, so that the entries copied and the references moved are chosen by the
 * same condition.
 */
const usedFromScopes = `FROM asset_fabric_session_refs AS reference
  WHERE session_id = @sessionId AND source_scope_id IN (SELECT value FROM json_each(@scopeIds))`;

/**
 * An entry that the receiving library already has stays untouched, with its own title and tags.
 * removed_at is copied as well, so an entry removed from the old library does not reappear as
 * present in the new one.
 */
const handOverStatements = [
  `INSERT INTO asset_fabric_catalog_entries (scope_id, asset_id, pinned_version_id, title, description, tags_json,
     favorite, last_used_at, removed_at, created_at, updated_at)
   SELECT @scopeId, asset_id, pinned_version_id, title, description, tags_json,
     favorite, last_used_at, removed_at, created_at, updated_at
   FROM asset_fabric_catalog_entries
   WHERE scope_id IN (SELECT value FROM json_each(@scopeIds)) AND asset_id IN (
     SELECT asset_id FROM asset_fabric_versions WHERE id IN (SELECT version_id ${usedFromScopes})
   ) ON CONFLICT (scope_id, asset_id) DO NOTHING`,
  `UPDATE asset_fabric_session_refs SET source_scope_id = @scopeId
   WHERE rowid IN (SELECT reference.rowid ${usedFromScopes})`,
];

/** Removes the project's libraries, and of its assets those that nothing uses any more. */
export function finalizeProjectDeletion(context: AssetFabricContext, plan: AssetProjectDeletionPlan): void {
  // Tests for the object itself, so a copy, a plan from another context or one already finished is
  // refused before anything is deleted.
  if (!context.deletionPlans.has(plan)) {
    throw new Error('Asset Project deletion plan is invalid or already settled');
  }
  context.write(() => {
    const scopeIds = JSON.stringify(plan.projectScopeIds);
    // Library entries have no statement of their own. deleteUnusedAssets relies on their having
    // gone with the scopes, since a remaining entry keeps its asset in use.
    for (const statement of [
      'DELETE FROM asset_fabric_session_refs WHERE source_scope_id IN (SELECT value FROM json_each(?))',
      'DELETE FROM asset_fabric_scopes WHERE id IN (SELECT value FROM json_each(?))',
    ]) {
      context.database.prepare(statement).run(scopeIds);
    }
    deleteUnusedAssets(context, plan.candidateAssetIds);
  });
  // Reached only when the write has succeeded. After a throw the plan stays open and can be
  // finished again.
  context.deletionPlans.delete(plan);
}

/** Round by round, since the members of a set are in use until the set has gone. */
function deleteUnusedAssets({ database }: AssetFabricContext, candidateAssetIds: readonly string[]): void {
  const findUnused = database.prepare<[string], string>(unusedAssets).pluck();
  const candidates = JSON.stringify(candidateAssetIds);
  // Each round asks anew, because removing a set frees its members. For a set b of a and c the
  // rounds find b, then a and c, then nothing, which ends the loop. Every round deletes what it
  // found, so the candidates run out.
  for (let unused = findUnused.all(candidates); unused.length > 0; unused = findUnused.all(candidates)) {
    const assetIds = JSON.stringify(unused);
    database
      .prepare('DELETE FROM asset_fabric_versions WHERE asset_id IN (SELECT value FROM json_each(?))')
      .run(assetIds);
    database.prepare('DELETE FROM asset_fabric_objects WHERE id IN (SELECT value FROM json_each(?))').run(assetIds);
  }
}

/**
 * Any library entry, folder place, ingest record, session reference, set membership or member
 * access keeps an asset. Use of a single version keeps the whole asset, with its other versions. A
 * table that comes to refer to assets or versions needs a condition here, or its material would
 * count as unused.
 */
const unusedAssets = `
  SELECT id FROM asset_fabric_objects AS asset WHERE id IN (SELECT value FROM json_each(?))
    AND NOT EXISTS (SELECT 1 FROM asset_fabric_catalog_entries WHERE asset_id = asset.id)
    AND NOT EXISTS (SELECT 1 FROM asset_fabric_folder_members WHERE asset_id = asset.id)
    AND NOT EXISTS (SELECT 1 FROM asset_fabric_ingests WHERE asset_id = asset.id)
    AND NOT EXISTS (
      SELECT 1 FROM asset_fabric_versions AS version WHERE asset_id = asset.id AND (
        EXISTS (SELECT 1 FROM asset_fabric_session_refs WHERE version_id = version.id)
        OR EXISTS (SELECT 1 FROM asset_fabric_version_entries WHERE member_version_id = version.id)
        OR EXISTS (SELECT 1 FROM asset_fabric_member_access WHERE member_version_id = version.id)
      )
    )`;
