import { legacyProjectPackageVersion, projectPackageVersion } from '../../shared/compatibility/data-format-versions.js';
import { type SessionStorageIdentity, storageIdentitySegment } from './storage-identities.js';

/** The name of the manifest in the folder of each canvas. */
export const vevaviManifestFileName = '.ambrel-vevavi.json';
/** Holds the folders of all canvases. */
export const vevaviesFolder = 'Vevavies';
export const projectManifestRelativePath = '.ambrel/project.json';
export const projectStateDatabaseRelativePath = '.ambrel/project-state.sqlite';
export const projectSessionsDirectory = '.ambrel/sessions';
export const projectAssetsDirectory = '.ambrel/assets';
export const projectAssetManifestRelativePath = `${projectAssetsDirectory}/manifest.json`;
export const projectAssetManifestSchema = 'ambrel.project-assets.v2';

/**
 * Where files lie that cannot be used, but are not ours to delete: by the time that they are told apart by, or by the
 * workspace that has written them.
 */
export const keptFilesRelativePath = (name: string) => `.ambrel/kept/${name.replace(/[^\dA-Za-z]/g, '-')}`;

/** The schema of the checkpoint in a package of each version. */
export const projectStateSchemas = { 1: 'ambrel.project-state.v1', 2: 'ambrel.project-state.v2' } as const;

/** Names the files of one projection. They are written before it, so it never names what is not there. */
export interface ProjectPackageDescriptor {
  version: 1 | 2;
  checkpointRevision: number;
  stateDatabase: string;
  sessionsDirectory: string;
  assetManifest: string;
  updatedAt: string;
  /** The workspace that wrote it. Older packages do not say it. */
  writtenBy?: string;
  /** The times of the packages whose content this one has taken in, the newest last. */
  follows?: string[];
  /**
   * The time of the last package of each workspace whose content is in this one. A package that says nothing new names the
   * same as the one before.
   */
  holds?: Readonly<Record<string, string>>;
}

export function isProjectPackageDescriptor(value: unknown): value is ProjectPackageDescriptor {
  if (typeof value !== 'object' || value === null) return false;
  const descriptor: { [member in keyof ProjectPackageDescriptor]?: unknown } = value;
  return (
    (descriptor.version === legacyProjectPackageVersion || descriptor.version === projectPackageVersion) &&
    isRevision(descriptor.checkpointRevision) &&
    descriptor.stateDatabase === projectStateDatabaseRelativePath &&
    descriptor.sessionsDirectory === projectSessionsDirectory &&
    descriptor.assetManifest === projectAssetManifestRelativePath &&
    isDateText(descriptor.updatedAt)
  );
}

function isRevision(value: unknown): boolean {
  return Number.isSafeInteger(value) && (value as number) >= 0;
}

export function isDateText(value: unknown): value is string {
  return typeof value === 'string' && !Number.isNaN(Date.parse(value));
}

/** Holds neither account nor project, so that a copied folder does not depend on where it was written. */
export function projectSessionTranscriptRelativeLocator(identity: Omit<SessionStorageIdentity, 'projectId'>): string {
  const vevavi = `${projectSessionsDirectory}/canvases/${storageIdentitySegment(identity.vevaviId)}`;
  const owner = identity.scope === 'node' ? `/nodes/${storageIdentitySegment(identity.boundNodeId ?? 'unbound')}` : '';
  return `${vevavi}${owner}/sessions/${storageIdentitySegment(identity.sessionId)}/transcript.jsonl`;
}
