/*
 * Clears up file work that stopped halfway in a project folder, before any database knows its
 * cards. File moves are settled first for the whole project, then the file backups canvas by
 * canvas. Both recoveries ask questions that are answered here from the package's own state and
 * manifests.
 */
import { isText } from '../../project-folder/outside-values.js';
import { resolveProjectPath } from '../../project-folder/project-paths.js';
import { recoverInterruptedFileMoves } from '../vevavi/application/vevavi-file-moves.js';
import {
  recoverVevaviFileBackups,
  type VevaviFileRecoveryDependencies,
} from '../vevavi-files/recover-vevavi-file-backups.js';
import type { PortableProject, PortableVevavi } from './portable-project.js';

/**
 * Finishes or takes back what was under way in the folder when it was copied, or when its application ended. What the
 * manifests say of the cards decides, as the database does for an open project.
 */
export function settleInterruptedChanges({ projectRoot, id: projectId, vevavies, state }: PortableProject): void {
  recoverInterruptedFileMoves({
    projectRoots: [projectRoot],
    // A canvas that the state does not list, or whose revision is no number, gives undefined.
    documentRevision: (vevaviId) => {
      const revision = state.vevavies.find(({ id }) => id === vevaviId)?.document_revision;
      return typeof revision === 'number' ? revision : undefined;
    },
  });
  for (const vevavi of vevavies) {
    const { id: vevaviId, title: vevaviTitle, directory } = vevavi;
    const vevaviRoot = resolveProjectPath(projectRoot, directory);
    recoverVevaviFileBackups(cardsOf(vevavi), {
      vevaviId,
      projectId,
      projectName: '',
      projectRoot,
      vevaviTitle,
      directory,
      vevaviRoot,
    });
  }
}

/**
 * Stands in for the database with lookups over one manifest, so the recovery code can run
 * unchanged.
 */
function cardsOf({ manifest }: PortableVevavi): VevaviFileRecoveryDependencies {
  const nodes = new Map(manifest.nodes.map((node) => [node.id, node]));
  // Both the card and the revision must match; a card without revisions gives undefined.
  const find = (nodeId: string, revisionId: string | undefined) =>
    nodes.get(nodeId)?.revisions?.find(({ id }) => id === revisionId);
  return {
    documents: { findDocumentNode: (_, nodeId) => nodes.get(nodeId) },
    nodeRevisions: { find },
    repository: {
      listFileScanNodes: () =>
        manifest.nodes.flatMap(({ id, path: filePath, trashedAt, currentRevisionId }) => {
          // The hash is that of the current revision, or null if none is recorded. Cards without a
          // file and those in the trash are left out of the scan.
          const contentHash = find(id, currentRevisionId)?.contentHash;
          return filePath && !trashedAt ? [{ filePath, contentHash: isText(contentHash) ? contentHash : null }] : [];
        }),
    },
  };
}
