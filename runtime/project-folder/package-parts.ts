import { statSync } from 'node:fs';
import { isRecord } from '../../shared/values/is-record.js';
import { isText } from './outside-values.js';
import { parseManifest } from './parse-manifest.js';
import { readFile } from './project-files.js';
import { projectAssetManifestRelativePath, projectStateDatabaseRelativePath } from './project-package.js';
import { resolveProjectPath } from './project-paths.js';
import { readCheckpointTime } from './project-state-reader.js';

/** A file that belongs to the package of this time. */
interface PackagePart {
  updatedAt: string;
  arrivedMs: number;
}

/** Reads which packages the files in a folder belong to, beside the manifest of the project: each file once. */
export class PackageParts {
  readonly #times = new Map<string, string | undefined>();

  list(projectRoot: string): PackagePart[] {
    return Object.entries(readers).flatMap(([relativePath, readTime]) => {
      const path = resolveProjectPath(projectRoot, relativePath);
      const status = statSync(path, { throwIfNoEntry: false });
      if (!status?.isFile()) return [];
      const state = `${path}:${status.ino}:${status.mtimeMs}`;
      if (!this.#times.has(state)) this.#times.set(state, timeIn(path, readTime));
      const updatedAt = this.#times.get(state);
      return updatedAt === undefined ? [] : { updatedAt, arrivedMs: status.ctimeMs };
    });
  }
}

const readers: Readonly<Record<string, (path: string) => unknown>> = {
  [projectStateDatabaseRelativePath]: readCheckpointTime,
  [projectAssetManifestRelativePath]: (path) => {
    const list = parseManifest(readFile(path));
    return isRecord(list) ? list.updatedAt : undefined;
  },
};

/** Nothing for a file that cannot be read: the next package takes its place. */
function timeIn(path: string, readTime: (path: string) => unknown): string | undefined {
  try {
    const time = readTime(path);
    return isText(time) ? time : undefined;
  } catch {
    return undefined;
  }
}
