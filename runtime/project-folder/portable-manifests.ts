import { lstatSync, readdirSync, statSync } from 'node:fs';
import type { Rectangle } from '../../shared/contracts/foundation.js';
import type { VevaviEdge, VevaviView } from '../../shared/contracts/vevavi.js';
import { isRecord } from '../../shared/values/is-record.js';
import { isNonEmptyText, isText } from './outside-values.js';
import { parseManifest } from './parse-manifest.js';
import { readFile } from './project-files.js';
import { isVevaviDirectory, vevaviesFolder } from './project-folders.js';
import {
  isProjectPackageDescriptor,
  type ProjectPackageDescriptor,
  projectManifestRelativePath,
  vevaviManifestFileName,
} from './project-package.js';
import { createProjectEntryResolver, resolveProjectPath } from './project-paths.js';
import { readPortableNodes } from './read-portable-nodes.js';
import { ReadingBudget } from './reading-budget.js';

export { vevaviManifestFileName } from './project-package.js';

/**
 * The most bytes of a manifest that can be read back. Many versions of many cards make tens of megabytes; text ends at
 * 512.
 */
export const MAX_MANIFEST_BYTES = 256 * 1024 ** 2;

export interface PortableProjectVevavi {
  id: string;
  title: string;
  /** The directory in the project folder. */
  directory: string;
  archivedAt?: string;
  updatedAt?: string;
}

export type PortableProjectManifest = { id: string; name: string; canvases: PortableProjectVevavi[] } & (
  | { schema: 'ambrel.project.v1' }
  | { schema: 'ambrel.project.v2'; package: ProjectPackageDescriptor }
);

export interface PortableVevaviNode {
  id: string;
  /** The path in the folder of the canvas. */
  path?: string;
  /** The path in the project folder. */
  trashPath?: string;
  currentRevisionId?: string;
  trashedAt?: string;
  title: string;
  frame: Rectangle;
  /** Written as `NodeRevision`, but a manifest may come from anywhere: only the locators are checked. */
  revisions?: Record<string, unknown>[];
}

export interface PortableVevaviManifest {
  schema: 'ambrel.vevavi.v2';
  id: string;
  projectId: string;
  title: string;
  updatedAt?: string;
  /** The workspace that wrote it. Those of older builds do not say it. */
  writtenBy?: string;
  view?: VevaviView;
  nodes: PortableVevaviNode[];
  edges: VevaviEdge[];
}

/** Nothing for a folder that is no project yet. */
export function readPortableProjectManifest(projectRoot: string): PortableProjectManifest | undefined {
  const path = resolveProjectPath(projectRoot, projectManifestRelativePath);
  if (!statSync(path, { throwIfNoEntry: false })) return undefined;
  const manifest = readManifestFile(path);
  if (!isProjectManifest(manifest)) throw new Error('Project manifest format is invalid');
  if (manifest.schema === 'ambrel.project.v2' && !isProjectPackageDescriptor(manifest.package)) {
    throw new Error('Project Package description is invalid');
  }
  for (const vevavi of manifest.canvases) {
    if (!isProjectVevavi(vevavi)) throw new Error('Project manifest contains an invalid Vevavi');
    if (!isVevaviDirectory(vevavi.directory)) throw new Error('Project manifest Vevavi directory is invalid');
    resolveProjectPath(projectRoot, vevavi.directory);
  }
  return manifest;
}

/** What the manifests of one project share while they are read one after the other. */
export interface ManifestReading {
  budget: ReadingBudget;
  resolveInProject(relativePath: string): string;
}

export function startManifestReading(projectRoot: string): ManifestReading {
  return { budget: new ReadingBudget(), resolveInProject: createProjectEntryResolver(projectRoot) };
}

/** Gives the manifest in the present form, whichever form the file has. */
export function readPortableVevaviManifest(
  projectRoot: string,
  directory: string,
  reading: ManifestReading = startManifestReading(projectRoot),
): PortableVevaviManifest {
  const path = resolveProjectPath(projectRoot, `${directory}/${vevaviManifestFileName}`);
  return provenVevaviManifest(projectRoot, directory, readManifestFile(path, reading.budget), reading);
}

/** Proves what anybody may have written, and gives it in the present form. */
export function provenVevaviManifest(
  projectRoot: string,
  directory: string,
  manifest: unknown,
  { resolveInProject }: ManifestReading,
): PortableVevaviManifest {
  const vevaviRoot = resolveProjectPath(projectRoot, directory);
  if (!isVevaviManifest(manifest)) throw new Error('Vevavi manifest format is invalid');
  const nodes = readPortableNodes(manifest.nodes, {
    vevaviRoot,
    assertInProject: resolveInProject,
    legacyDirectory: manifest.schema === 'ambrel.vevavi.v1' ? directory : undefined,
  });
  const nodeIds = new Set<unknown>(nodes.map((node) => node.id));
  const isAttached = (edge: unknown) => isRecord(edge) && nodeIds.has(edge.source) && nodeIds.has(edge.target);
  if (!manifest.edges.every(isAttached)) throw new Error('Vevavi manifest contains a dangling relation');
  return { ...manifest, schema: 'ambrel.vevavi.v2', nodes };
}

/** Makes up for the hidden manifest of a folder that was copied without it, where all canvases are of one project. */
export function deriveProjectManifest(projectRoot: string): PortableProjectManifest | undefined {
  const found = listVevaviManifests(projectRoot, [], startManifestReading(projectRoot));
  const [id, ...others] = new Set(found.map(({ manifest }) => manifest.projectId));
  if (!id || others.length > 0) return undefined;
  const canvases = found.map(({ directory, manifest }) => ({ id: manifest.id, title: manifest.title, directory }));
  // Somebody may have copied the folder of a canvas as well.
  const distinct = [...new Map(canvases.map((vevavi) => [vevavi.id, vevavi])).values()];
  return { schema: 'ambrel.project.v1', id, name: '', canvases: distinct };
}

/** The canvases of a project that are there on disk, whatever its manifest lists. Folders in `except` are not read. */
export function discoverPortableVevaviManifests(
  projectRoot: string,
  projectId: string,
  except: readonly string[] = [],
  reading = startManifestReading(projectRoot),
): FoundVevaviManifest[] {
  return listVevaviManifests(projectRoot, except, reading).filter(({ manifest }) => manifest.projectId === projectId);
}

interface FoundVevaviManifest {
  directory: string;
  manifest: PortableVevaviManifest;
}

function listVevaviManifests(
  projectRoot: string,
  except: readonly string[],
  reading: ManifestReading,
): FoundVevaviManifest[] {
  const path = resolveProjectPath(projectRoot, vevaviesFolder);
  if (!lstatSync(path, { throwIfNoEntry: false })?.isDirectory()) return [];
  return readdirSync(path, { withFileTypes: true })
    .filter((entry) => entry.isDirectory())
    .map((entry) => `${vevaviesFolder}/${entry.name}`)
    .filter((directory) => !except.includes(directory))
    .sort((left, right) => left.localeCompare(right))
    .flatMap((directory) => {
      const manifest = readIfValid(projectRoot, directory, reading);
      return manifest ? [{ directory, manifest }] : [];
    });
}

export function readIfValid(
  projectRoot: string,
  directory: string,
  reading: ManifestReading,
): PortableVevaviManifest | undefined {
  try {
    return readPortableVevaviManifest(projectRoot, directory, reading);
  } catch {
    // Any folder may stand here. What we cannot read is left to the user, and never written over.
    return undefined;
  }
}

function readManifestFile(path: string, budget = new ReadingBudget()): unknown {
  const status = statSync(path);
  if (!status.isFile() || status.size < 2 || status.size > MAX_MANIFEST_BYTES) {
    throw new Error('Ambrel manifest file is invalid');
  }
  if (!budget.take(status.size)) throw new Error('The manifests of the Project are too large to be read');
  return parseManifest(readFile(path));
}

function isProjectManifest(value: unknown): value is PortableProjectManifest {
  return (
    isRecord(value) &&
    (value.schema === 'ambrel.project.v1' || value.schema === 'ambrel.project.v2') &&
    isNonEmptyText(value.id) &&
    isText(value.name) &&
    Array.isArray(value.canvases)
  );
}

function isProjectVevavi(value: unknown): value is PortableProjectVevavi {
  return isRecord(value) && isText(value.id) && isText(value.title) && isNonEmptyText(value.directory);
}

/** The members of its nodes and relations are still to be checked. */
type StoredVevaviManifest = Omit<PortableVevaviManifest, 'schema'> & {
  schema: 'ambrel.vevavi.v1' | 'ambrel.vevavi.v2';
};

function isVevaviManifest(value: unknown): value is StoredVevaviManifest {
  return (
    isRecord(value) &&
    (value.schema === 'ambrel.vevavi.v1' || value.schema === 'ambrel.vevavi.v2') &&
    [value.id, value.projectId, value.title].every(isText) &&
    Array.isArray(value.nodes) &&
    Array.isArray(value.edges)
  );
}
