import { existsSync, lstatSync } from 'node:fs';
import { join } from 'node:path';
import { reasonOf } from '../../kernel/domain-error.js';
import { fileContentIdentity } from '../../project-folder/atomic-files.js';
import { isText } from '../../project-folder/outside-values.js';
import {
  discoverPortableVevaviManifests,
  type ManifestReading,
  type PortableProjectManifest,
  type PortableProjectVevavi,
  type PortableVevaviManifest,
  type PortableVevaviNode,
  provenVevaviManifest,
  readIfValid,
  readPortableVevaviManifest,
  startManifestReading,
  vevaviManifestFileName,
} from '../../project-folder/portable-manifests.js';
import {
  type ProjectAssetManifest,
  type ProjectAssetManifestEntry,
  projectAssetsInvalid,
  readProjectAssetManifest,
} from '../../project-folder/project-assets.js';
import type { ProjectLibrary } from '../../project-folder/project-library.js';
import { projectAssetManifestRelativePath } from '../../project-folder/project-package.js';
import { resolveProjectPath } from '../../project-folder/project-paths.js';
import {
  type CheckpointRow,
  type PortableProjectState,
  type ProjectManifestWithPackage,
  readPortableProjectState,
  vevaviManifestsInCheckpoint,
} from '../../project-folder/project-state-reader.js';
import { ReadingBudget } from '../../project-folder/reading-budget.js';

export interface PortableVevavi extends PortableProjectVevavi {
  manifest: PortableVevaviManifest;
}

/** All that a project folder says of its project. */
export interface PortableProject {
  projectRoot: string;
  id: string;
  vevavies: readonly PortableVevavi[];
  /** Empty for a package of the first version, which holds canvases alone. */
  state: PortableProjectState;
  /** Delivered files that still hold what was delivered. */
  assets: readonly ProjectAssetManifestEntry[];
  /** Delivered files that somebody has edited or taken away since. */
  changedAssets?: readonly ProjectAssetManifestEntry[];
  library: ProjectLibrary;
}

/** Hears what is damaged in a project folder, and how the project is read all the same. */
export interface DamageListener {
  /** The canvas is read from the checkpoint. */
  onVevavi(title: string): void;
  /** The list of assets is left out. */
  onAssets(path: string): void;
  /** The transcript is left out. */
  onTranscript(path: string, sessionTitle: string): void;
}

/** Proves what it reads, and writes nothing. The folder may come from anybody. */
export function readPortableProject(
  projectRoot: string,
  manifest: PortableProjectManifest,
  /** Nothing may be damaged where nobody hears of it. */
  damage?: DamageListener,
): PortableProject {
  const { id: projectId } = manifest;
  assertDistinct(manifest.canvases);
  if (manifest.schema === 'ambrel.project.v1') {
    const reading = startManifestReading(projectRoot);
    const vevavies = manifest.canvases.map((vevavi) => readVevavi(projectRoot, vevavi, reading));
    return { projectRoot, id: projectId, vevavies, state: emptyState, assets: [], library: emptyLibrary };
  }
  const vevavies = readPresentVevavies(projectRoot, manifest, damage);
  const damagedTranscripts: CheckpointRow[] = [];
  const state = readPortableProjectState(
    projectRoot,
    { ...manifest, canvases: vevavies },
    {
      vevavies: vevavies.map((vevavi) => vevavi.manifest),
      mayBeOfSeveralMoments: true,
      onDamagedTranscript: damage && ((transcript) => void damagedTranscripts.push(transcript)),
    },
  );
  for (const { session_id, relative_locator } of damagedTranscripts) {
    const session = state.sessions.find(({ id }) => id === session_id);
    damage?.onTranscript(String(relative_locator), String(session?.title ?? ''));
  }
  const { versions: assets, library } = readAssets(projectRoot, manifest, damage);
  return { projectRoot, id: projectId, vevavies, state, assets, library };
}

/**
 * What a package says, and nothing of what came into the folder before or after it. Fails while its files are still on their
 * way, as where the folder is synchronised.
 */
export function readProjectOfPackage(
  projectRoot: string,
  manifest: ProjectManifestWithPackage,
): { project: PortableProject; missing: string[] } {
  assertDistinct(manifest.canvases);
  const reading = startManifestReading(projectRoot);
  const known = vevaviManifestsInCheckpoint(projectRoot, manifest);
  const vevavies = withPresentFolders(projectRoot, manifest, reading).map((vevavi): PortableVevavi => {
    const ofPackage = provenVevaviManifest(projectRoot, vevavi.directory, known.get(vevavi.id), reading);
    return { ...vevavi, manifest: withLaterPlaces(projectRoot, vevavi, { ofPackage, manifest, reading }) };
  });
  const state = readPortableProjectState(projectRoot, manifest, {
    vevavies: vevavies.map((vevavi) => vevavi.manifest),
    mayBeOfSeveralMoments: true,
  });
  const {
    id,
    package: { checkpointRevision, updatedAt },
  } = manifest;
  const leftOut: ProjectAssetManifestEntry[] = [];
  const list = readProjectAssetManifest({
    projectRoot,
    projectId: id,
    checkpointRevision,
    leaveOutChanged: true,
    onLeftOut: (entry) => void leftOut.push(entry),
  });
  if (list.updatedAt !== updatedAt) throw new Error('The list of assets is of another moment');
  const { versions: assets, library } = list;
  const project = { projectRoot, id, vevavies, state, assets, changedAssets: leftOut, library };
  const places = leftOut.map(({ replica }) => replica.relativeLocator);
  return { project, missing: missingFiles(project, places) };
}

/**
 * The folder of a canvas may have been renamed while no application was open. One that is still on its way is not taken for
 * that: what the canvas was called before says an earlier time.
 */
function withPresentFolders(
  projectRoot: string,
  { id: projectId, canvases }: ProjectManifestWithPackage,
  reading: ManifestReading,
): PortableProjectVevavi[] {
  const present = canvases.map(({ directory }) => directory).filter((path) => existsSync(join(projectRoot, path)));
  if (present.length === canvases.length) return canvases;
  const others = discoverPortableVevaviManifests(projectRoot, projectId, present, reading);
  return canvases.map((vevavi) => {
    if (present.includes(vevavi.directory)) return vevavi;
    const [renamed, ...copies] = others.filter(
      ({ manifest: { id, updatedAt } }) => id === vevavi.id && updatedAt === vevavi.updatedAt,
    );
    return renamed && copies.length === 0 ? { ...vevavi, directory: renamed.directory } : vevavi;
  });
}

/**
 * Other programs may have renamed and edited files since the package was written. Its writer has noted that in the folder of
 * the canvas, if it was open then.
 */
function withLaterPlaces(
  projectRoot: string,
  { id, directory, updatedAt = '' }: PortableProjectVevavi,
  written: { ofPackage: PortableVevaviManifest; manifest: ProjectManifestWithPackage; reading: ManifestReading },
): PortableVevaviManifest {
  const { ofPackage, manifest, reading } = written;
  const isHere = ({ path, trashedAt }: PortableVevaviNode) =>
    !path || trashedAt !== undefined || existsSync(join(projectRoot, directory, path));
  if (ofPackage.nodes.every(isHere)) return ofPackage;
  const present = readIfValid(projectRoot, directory, reading);
  const isLater = present?.id === id && present.writtenBy === manifest.package.writtenBy;
  if (!isLater || (present.updatedAt ?? '') <= updatedAt) return ofPackage;
  const laterNodes = new Map(present.nodes.filter(isHere).map((node) => [node.id, node]));
  return {
    ...ofPackage,
    nodes: ofPackage.nodes.map((node) => (isHere(node) ? node : (laterNodes.get(node.id) ?? node))),
  };
}

/**
 * The files that the project has and the folder lacks, or has as they were before: it gets one after the other where it is
 * synchronised.
 */
function missingFiles({ projectRoot, vevavies, state }: PortableProject, deliveredFiles: readonly string[]): string[] {
  const budget = new ReadingBudget();
  // The writer of the package had none for these either.
  const withoutFile = new Set(state.nodes.filter((row) => row.file_mtime_ms === null).map(({ id }) => id));
  const isHere = (path: string) => existsSync(join(projectRoot, path));
  const filesOf = (directory: string, node: PortableVevaviNode) => {
    const { path, trashPath, trashedAt, revisions = [] } = node;
    const place = trashedAt ? trashPath : path && `${directory}/${path}`;
    const copies = revisions.map(({ availability, locator }) => (availability === 'managed' ? locator : undefined));
    const missing = copies.filter(isText).filter((copy) => !isHere(copy));
    if (!place || withoutFile.has(node.id)) return missing;
    const isAsItIs = isHere(place) && !holdsOtherVersion(join(projectRoot, place), node, budget);
    return isAsItIs ? missing : [...missing, place];
  };
  const named = vevavies.flatMap(({ directory, manifest }) =>
    manifest.nodes.flatMap((node) => filesOf(directory, node)),
  );
  return [...named, ...deliveredFiles.filter((path) => !isHere(path))];
}

/** Whether a file holds another version of its card than the package says. What else is in it some program has written. */
function holdsOtherVersion(
  path: string,
  { revisions = [], currentRevisionId }: PortableVevaviNode,
  budget: ReadingBudget,
): boolean {
  const status = revisions.length > 1 ? lstatSync(path) : undefined;
  if (!status?.isFile()) return false;
  const current = revisions.find(({ id }) => id === currentRevisionId);
  const others = revisions.filter(
    ({ byteSize, contentHash }) => byteSize === status.size && contentHash !== current?.contentHash,
  );
  if (!current || others.length === 0 || !budget.take(status.size)) return false;
  const found = fileContentIdentity(path).contentHash;
  return others.some(({ contentHash }) => contentHash === found);
}

function readAssets(
  projectRoot: string,
  { id: projectId, package: { checkpointRevision } }: ProjectManifestWithPackage,
  damage?: DamageListener,
): Pick<ProjectAssetManifest, 'versions' | 'library'> {
  try {
    return readProjectAssetManifest({ projectRoot, projectId, checkpointRevision, leaveOutChanged: true });
  } catch (error) {
    // One that leads elsewhere through a link is not damaged.
    const { code = projectAssetsInvalid } = reasonOf(error) ?? {};
    if (!damage || code !== projectAssetsInvalid) throw error;
    damage.onAssets(projectAssetManifestRelativePath);
    return { versions: [], library: emptyLibrary };
  }
}

const emptyLibrary: ProjectLibrary = { materials: [], collections: [] };

const emptyState: PortableProjectState = {
  vevavies: [],
  nodes: [],
  sessions: [],
  messages: [],
  transcripts: [],
  runs: [],
  artifactVersions: [],
  artifactLineage: [],
  memories: [],
};

/** Called before any of them is read: one large manifest could be listed many times. */
function assertDistinct(vevavies: readonly PortableProjectVevavi[]): void {
  const ids = new Set(vevavies.map(({ id }) => id));
  const directories = new Set(vevavies.map(({ directory }) => directory.toLowerCase()));
  if (ids.size < vevavies.length || directories.size < vevavies.length) {
    throw new Error('Project manifest contains a duplicated Vevavi');
  }
}

function readVevavi(projectRoot: string, vevavi: PortableProjectVevavi, reading: ManifestReading): PortableVevavi {
  return { ...vevavi, manifest: readPortableVevaviManifest(projectRoot, vevavi.directory, reading) };
}

/**
 * The list is written after the folders. So where the folder was copied meanwhile, a canvas may be gone, renamed or new.
 */
function readPresentVevavies(
  projectRoot: string,
  projectManifest: ProjectManifestWithPackage,
  damage?: DamageListener,
): PortableVevavi[] {
  const { id, canvases } = projectManifest;
  const isPresent = ({ directory }: PortableProjectVevavi) =>
    existsSync(resolveProjectPath(projectRoot, `${directory}/${vevaviManifestFileName}`));
  const reading = startManifestReading(projectRoot);
  const present = canvases.filter(isPresent).map((vevavi) => {
    try {
      return readVevavi(projectRoot, vevavi, reading);
    } catch (error) {
      // One that leads elsewhere through a link is not damaged.
      const known =
        damage &&
        !reasonOf(error) &&
        vevaviManifestsInCheckpoint(projectRoot, projectManifest, { mayBeOfSeveralMoments: true }).get(vevavi.id);
      if (!known) throw error;
      damage.onVevavi(vevavi.title);
      return { ...vevavi, manifest: provenVevaviManifest(projectRoot, vevavi.directory, known, reading) };
    }
  });
  const directories = present.map(({ directory }) => directory);
  const found = discoverPortableVevaviManifests(projectRoot, id, directories, reading);
  const claims = new Map(present.map((vevavi) => [vevavi.id, 1]));
  for (const { manifest } of found) claims.set(manifest.id, (claims.get(manifest.id) ?? 0) + 1);
  const listed = new Map(canvases.map((vevavi) => [vevavi.id, vevavi]));
  const others = found
    // Of two folders that claim the same canvas, nobody can tell which is the copy.
    .filter(({ manifest }) => claims.get(manifest.id) === 1)
    .map(({ directory, manifest }) => {
      const { id: vevaviId, title } = manifest;
      return { ...listed.get(vevaviId), id: vevaviId, title, directory, manifest };
    });
  if (canvases.length > 0 && present.length + others.length === 0) {
    throw new Error('The Project folder contains none of its Vevavies');
  }
  return [...present, ...others];
}
