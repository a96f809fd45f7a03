import { isRecord } from '../../shared/values/is-record.js';
import { isNonEmptyText, isText } from './outside-values.js';
import type { PortableVevaviNode } from './portable-manifests.js';
import { createProjectEntryResolver, invalidVevaviPath, withForwardSlashes } from './project-paths.js';

interface ManifestPlace {
  vevaviRoot: string;
  /** Fails for a path that leads out of the project. */
  assertInProject(path: string): void;
  /** Set for manifests of the first version: their paths begin with this folder of the canvas. */
  legacyDirectory?: string;
}

interface ManifestPaths extends Pick<ManifestPlace, 'legacyDirectory' | 'assertInProject'> {
  assertInVevavi(path: string): void;
}

/**
 * The nodes of a canvas manifest with paths that stay where they belong. A link may stand in place of a file itself: whoever
 * looks for the file must not follow it.
 */
export function readPortableNodes(
  nodes: readonly unknown[],
  { vevaviRoot, legacyDirectory, assertInProject }: ManifestPlace,
): PortableVevaviNode[] {
  const resolveInVevavi = createProjectEntryResolver(vevaviRoot);
  const place: ManifestPaths = {
    legacyDirectory,
    assertInProject,
    assertInVevavi: (path) => {
      try {
        resolveInVevavi(path);
      } catch (cause) {
        throw invalidVevaviPath(cause);
      }
    },
  };
  const ids = new Set<string>();
  const paths = new Set<string>();
  return nodes.map((stored) => {
    if (!isPortableNode(stored)) throw new Error('Vevavi manifest contains an invalid Node');
    const node = { ...stored };
    if (stored.path !== undefined) {
      node.path = readNodePath(stored.path, place);
      // The file of a trashed node lies in the trash: a new one may have taken its place.
      if (stored.trashedAt === undefined && stored.trashPath === undefined) {
        if (paths.has(node.path)) throw new Error('Vevavi manifest contains a duplicated Node file');
        paths.add(node.path);
      }
    }
    if (stored.trashPath !== undefined) checkTrashPath(stored.trashPath, place);
    if (ids.has(stored.id)) throw new Error('Vevavi manifest contains a duplicated Node');
    ids.add(stored.id);
    if (stored.revisions) node.revisions = stored.revisions.map((revision) => readRevision(revision, node, place));
    return node;
  });
}

function isPortableNode(value: unknown): value is PortableVevaviNode {
  if (!isRecord(value) || !isRecord(value.frame)) return false;
  const { x, y, width, height } = value.frame;
  return (
    isNonEmptyText(value.id) &&
    isText(value.title) &&
    (value.path === undefined || isNonEmptyText(value.path)) &&
    (value.trashPath === undefined || isNonEmptyText(value.trashPath)) &&
    (value.revisions === undefined || Array.isArray(value.revisions)) &&
    [x, y, width, height].every(Number.isFinite)
  );
}

function readNodePath(stored: string, place: ManifestPaths): string {
  const path = withinVevavi(withForwardSlashes(stored), place);
  if (path === undefined) throw new Error('Vevavi manifest Node file is outside the Vevavi directory');
  place.assertInVevavi(path);
  return path;
}

function checkTrashPath(trashPath: string, { assertInProject }: ManifestPaths): void {
  assertInProject(trashPath);
  if (!withForwardSlashes(trashPath).startsWith('.ambrel/trash/')) {
    throw new Error('Vevavi manifest Trash file location is invalid');
  }
}

function readRevision(stored: Record<string, unknown>, node: PortableVevaviNode, place: ManifestPaths) {
  const revision = { ...stored };
  if (!isText(revision.locator)) return revision;
  if (revision.availability === 'workspace') {
    if (place.legacyDirectory !== undefined) revision.locator = legacyLocator(revision, node, place);
    place.assertInVevavi(revision.locator as string);
  } else if (revision.availability === 'managed') {
    place.assertInProject(revision.locator);
  }
  return revision;
}

/** The first version left the old place in a revision when the file of its node was moved or trashed. */
function legacyLocator(revision: Record<string, unknown>, node: PortableVevaviNode, place: ManifestPaths): string {
  const locator = withForwardSlashes(revision.locator as string);
  const isNodeFile = revision.id === node.currentRevisionId || locator === withForwardSlashes(node.trashPath ?? '');
  const path = withinVevavi(locator, place) ?? (isNodeFile ? node.path : undefined);
  if (path === undefined) throw new Error('Vevavi manifest workspace Revision locator is invalid');
  return path;
}

/** The path in the folder of the canvas; nothing when a path of the first version does not lead there. */
function withinVevavi(path: string, { legacyDirectory }: ManifestPaths): string | undefined {
  if (legacyDirectory === undefined) return path;
  const prefix = `${withForwardSlashes(legacyDirectory).replace(/\/$/, '')}/`;
  return path.startsWith(prefix) ? path.slice(prefix.length) : undefined;
}
