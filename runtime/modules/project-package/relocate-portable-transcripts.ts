import { existsSync, lstatSync, rmSync } from 'node:fs';
import { copyFileAtomic, fileContentIdentity, writeJsonAtomic } from '../../project-folder/atomic-files.js';
import { isText } from '../../project-folder/outside-values.js';
import { readFile } from '../../project-folder/project-files.js';
import {
  projectSessionsDirectory,
  projectSessionTranscriptRelativeLocator,
} from '../../project-folder/project-package.js';
import { resolveProjectPath } from '../../project-folder/project-paths.js';
import type { CheckpointRow } from '../../project-folder/project-state-reader.js';
import { removeTemporaryFile } from '../../project-folder/remove-temporary-file.js';
import type { PortableIdentities } from './portable-identities.js';
import type { PortableProject } from './portable-project.js';

export interface RelocatedTranscripts {
  /** Where the transcript of each conversation lies now, by the id that the package has for it. */
  targetTranscriptLocators: ReadonlyMap<unknown, string>;
  /** Transcripts that were too much to be read, and so to be copied. */
  leftBehind: readonly CheckpointRow[];
  /** Call it after the commit. */
  keep(): void;
  /** Removes the copies, on the way out of a failure. */
  discard(): void;
}

/** Names the copies until the workspace knows of them: a process that ends before has left them for nobody. */
const notesPath = '.ambrel/transcript-copies.json';

/** A conversation that got a new id finds its transcript by that. The old file stays. */
export function relocatePortableTranscripts(
  { projectRoot, state }: PortableProject,
  ids: PortableIdentities,
): RelocatedTranscripts {
  removeAbandonedCopies(projectRoot, state.transcripts);
  const sessions = new Map(state.sessions.map((row) => [row.id, row]));
  const targetTranscriptLocators = new Map(
    state.transcripts.map((row) => [row.session_id, locatorOf(sessions.get(row.session_id!)!, ids)]),
  );
  const moved = state.transcripts.filter(
    (row) => row.relative_locator !== targetTranscriptLocators.get(row.session_id),
  );
  const copies = moved.filter((row) => isText(row.content_hash));
  const leftBehind = moved.filter(
    (row) => !isText(row.content_hash) && existsSync(resolveProjectPath(projectRoot, String(row.relative_locator))),
  );
  const targets = copies
    .map((row) => targetTranscriptLocators.get(row.session_id)!)
    .filter((path) => !existsSync(resolveProjectPath(projectRoot, path)));
  const notes = resolveProjectPath(projectRoot, notesPath);
  const discard = () => {
    for (const target of targets) removeTemporaryFile(resolveProjectPath(projectRoot, target));
    removeTemporaryFile(notes);
  };
  try {
    if (targets.length > 0) writeJsonAtomic(notes, targets);
    for (const row of copies) copyTranscript(projectRoot, row, targetTranscriptLocators.get(row.session_id)!);
  } catch (error) {
    discard();
    throw error;
  }
  return { targetTranscriptLocators, leftBehind, keep: () => removeTemporaryFile(notes), discard };
}

function locatorOf({ id, vevavi_id, scope, bound_node_id }: CheckpointRow, ids: PortableIdentities): string {
  return projectSessionTranscriptRelativeLocator({
    sessionId: ids.session.get(id)!,
    vevaviId: ids.vevavi.get(vevavi_id)!,
    scope: scope === 'node' ? 'node' : 'vevavi',
    boundNodeId: ids.node.get(bound_node_id),
  });
}

function copyTranscript(projectRoot: string, row: CheckpointRow, locator: string): void {
  const target = resolveProjectPath(projectRoot, locator);
  if (!existsSync(target)) {
    copyFileAtomic(resolveProjectPath(projectRoot, String(row.relative_locator)), target);
  } else if (fileContentIdentity(target).contentHash !== row.content_hash) {
    throw new Error('The remapped Project import transcript already exists with different content');
  }
}

/** Removes only copies that the package does not name: it may have been written anew since. */
function removeAbandonedCopies(projectRoot: string, transcripts: readonly CheckpointRow[]): void {
  const notes = resolveProjectPath(projectRoot, notesPath);
  const named = new Set<unknown>(transcripts.map((row) => row.relative_locator));
  for (const path of readNotes(notes)) {
    const isTranscript =
      isText(path) && path.startsWith(`${projectSessionsDirectory}/`) && path.endsWith('/transcript.jsonl');
    if (isTranscript && !named.has(path)) rmSync(resolveProjectPath(projectRoot, path), { force: true });
  }
}

function readNotes(path: string): unknown[] {
  try {
    // Somebody else may have put a pipe there, which would keep us waiting.
    const paths: unknown = lstatSync(path).isFile() && JSON.parse(readFile(path).toString());
    return Array.isArray(paths) ? paths : [];
  } catch {
    // There are none, or the process ended before it copied anything.
    return [];
  }
}
