import { renameReferences } from '../../../shared/generation/prompt-references.js';
import { isRecord } from '../../../shared/values/is-record.js';
import { isText } from '../../project-folder/outside-values.js';
import type { CheckpointRow } from '../../project-folder/project-state-reader.js';
import type { PortableProject } from './portable-project.js';
import type { PortableIdentityKind, PortableProjectRestoreRepository } from './portable-project-restore.js';

/** The id that the workspace gets for each id of a package. */
export type PortableIdentities = Readonly<
  Record<Exclude<PortableIdentityKind, 'project'> | 'family', ReadonlyMap<unknown, string>>
>;

/** Limits the ids that are kept: rows, events and messages repeat them many times. */
export const longestIdentity = 200;

/**
 * Ids stay where they are free and of a sensible length. In a copy of a project that is listed all are new: otherwise both
 * would share what was deleted in one of them.
 */
export function createPortableIdentities({
  project: { vevavies, state },
  isCopy,
  listTakenIds,
  createId,
}: {
  project: PortableProject;
  isCopy: boolean;
  listTakenIds: PortableProjectRestoreRepository['listTakenIds'];
  createId: () => string;
}): PortableIdentities {
  const assign = (kind: PortableIdentityKind, ids: readonly string[]): ReadonlyMap<unknown, string> => {
    const taken = isCopy ? new Set(ids) : listTakenIds(kind, ids);
    const identities = new Map(ids.map((id) => [id, taken.has(id) || id.length > longestIdentity ? createId() : id]));
    if (identities.size < ids.length) throw new Error(`Project Package contains two records of one identity (${kind})`);
    return identities;
  };
  const nodes = vevavies.flatMap(({ manifest }) => manifest.nodes);
  const groups = state.nodes.filter(({ kind }) => kind === 'group');
  const artifacts = assign('artifact', textsOf(state.artifactVersions, 'item_id'));
  return {
    vevavi: assign(
      'vevavi',
      vevavies.map(({ id }) => id),
    ),
    node: assign('node', [...nodes.map(({ id }) => id), ...textsOf(groups, 'id')]),
    revision: assign(
      'revision',
      nodes.flatMap(({ revisions = [] }) => revisions.map(({ id }) => id).filter(isText)),
    ),
    session: assign('session', textsOf(state.sessions, 'id')),
    message: assign('message', textsOf(state.messages, 'id')),
    run: assign('run', textsOf(state.runs, 'id')),
    artifact: artifacts,
    // A family has the id of its first version.
    family: new Map(
      [...new Set(textsOf(state.artifactVersions, 'family_id'))].map((id) => [id, artifacts.get(id) ?? createId()]),
    ),
  };
}

function textsOf(rows: readonly CheckpointRow[], column: string): string[] {
  return rows.map((row) => row[column]).filter(isText);
}

/** Gives the function that puts the new ids into stored values. Only whole texts are ids. */
export function createIdentityRewriter(identities: PortableIdentities): <Value>(value: Value) => Value {
  const changed = new Map<unknown, string>();
  for (const ids of Object.values(identities)) {
    for (const [from, to] of ids) if (from !== to) changed.set(from, to);
  }
  const rewrite = (value: unknown): unknown => {
    if (isText(value)) return changed.get(value) ?? renameReferences(value, changed);
    if (Array.isArray(value)) return value.map(rewrite);
    if (!isRecord(value)) return value;
    return Object.fromEntries(Object.entries(value).map(([name, member]) => [name, rewrite(member)]));
  };
  return <Value>(value: Value) => (changed.size === 0 ? value : (rewrite(value) as Value));
}
