import { statSync } from 'node:fs';
import { isRecord } from '../../../shared/values/is-record.js';
import { parseManifest } from '../../project-folder/parse-manifest.js';
import { readPortableProjectManifest, vevaviManifestFileName } from '../../project-folder/portable-manifests.js';
import { readFile } from '../../project-folder/project-files.js';
import { resolveProjectPath } from '../../project-folder/project-paths.js';
import type { VevaviWorkspace } from '../workspace/project-workspace.js';

/** How long the package may take that belongs to a manifest. */
const patienceMs = 5 * 60_000;

/** Manifests that another workspace has written, and whose package has not arrived in the folder yet. */
export class ForeignManifests {
  readonly #workspaceId: () => string;
  /** Until when each is left alone, by its place and time. */
  readonly #waiting = new Map<string, number>();

  constructor(workspaceId: () => string) {
    this.#workspaceId = workspaceId;
  }

  /** Whether the manifest of the canvas says more than the package in the folder. After some minutes nobody waits for that. */
  isAhead({ vevaviId, projectRoot, directory }: VevaviWorkspace, lastWrittenMs: number | undefined): boolean {
    const path = resolveProjectPath(projectRoot, `${directory}/${vevaviManifestFileName}`);
    const mtimeMs = statSync(path, { throwIfNoEntry: false })?.mtimeMs;
    if (mtimeMs === undefined || mtimeMs === lastWrittenMs) return false;
    const state = `${path}:${mtimeMs}`;
    const until =
      this.#waiting.get(state) ?? (this.#isNewer(path, projectRoot, vevaviId) ? Date.now() + patienceMs : 0);
    this.#waiting.set(state, until);
    return Date.now() < until && this.#isNewer(path, projectRoot, vevaviId);
  }

  #isNewer(path: string, projectRoot: string, vevaviId: string): boolean {
    try {
      const manifest = parseManifest(readFile(path));
      const { id, writtenBy, updatedAt } = isRecord(manifest) ? manifest : {};
      // In a copy of a project, it is that of the canvas from which this one was made.
      if (id !== vevaviId) return false;
      if (typeof writtenBy !== 'string' || writtenBy === this.#workspaceId()) return false;
      const listed = readPortableProjectManifest(projectRoot)?.canvases.find(({ id }) => id === vevaviId);
      return String(updatedAt) > (listed?.updatedAt ?? '');
    } catch {
      // What nobody can read is written anew.
      return false;
    }
  }
}
