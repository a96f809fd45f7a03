/*
 * Reads, writes and checks the small JSON files in the state folder that record which storage
 * layout the data have and where the web view keeps its profile. The version of a root is the
 * highest one found in its layout markers. Writing leaves an existing marker alone, and the
 * asserting functions throw when a marker does not match the expected schema, version or folders.
 * Reads go through `readJson`, which yields undefined for content that is not a JSON object.
 */
import { existsSync, readdirSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { readJsonStateFile, writeJsonStateFile } from '../../platform/state-file.js';
import { isRecord } from '../../shared/values/is-record.js';
import { isSha256 } from '../../shared/values/is-sha256.js';
import { isCount, type JsonRecord } from './state-file-values.js';

/** The layout that this build writes. */
export const desktopStorageLayoutVersion = 5;
/** The one upgrade that leads to it. */
export const storageV4ToV5MigrationId = '2026-08-31.desktop-storage-v4-to-v5';

/** What the upgrade from layout 4 moved and removed. */
export interface StorageV5MigrationEvidence {
  id: typeof storageV4ToV5MigrationId;
  /**
   * May be absent; when present it must be a SHA-256 digest, or the marker is refused.
   */
  transcriptDigest?: string;
  transcriptFiles: number;
  transcriptBytes: number;
  verifiedTranscriptRecords: number;
  cleanedLegacyScratchRoots: number;
}

/** The data belong to a newer build. */
export class UnsupportedDesktopStorageLayoutError extends Error {
  override readonly name = 'UnsupportedDesktopStorageLayoutError';
  /**
   * Lets a caller learn the version without taking the message apart.
   */
  readonly foundVersion: number;

  constructor(foundVersion: number) {
    super(`Storage Layout version is too new: ${foundVersion}`);
    this.foundVersion = foundVersion;
  }
}

/** Each layout leaves its marker behind; the newest one counts. Every marker is read, so that none too new is missed. */
export function highestStorageLayoutMarker(stateRoot: string): number {
  if (!existsSync(stateRoot)) return 0;
  // Both ends of the pattern are fixed, so `storage-layout-v9.json.tmp` and the marker of the web
  // view do not count.
  const names = readdirSync(stateRoot).filter((name) => /^storage-layout-v\d+\.json$/.test(name));
  // The 0 is the answer when no marker exists; without it the maximum of nothing would be
  // -Infinity. Markers with versions 2 and 4 give 4.
  return Math.max(0, ...names.map((name) => readMarkerVersion(stateRoot, name)));
}

function readMarkerVersion(stateRoot: string, name: string): number {
  // The version comes from the content; the file name serves to remake a marker that gave no
  // record. A record with a wrong version is not remade but refused below.
  const { version } = readJson(join(stateRoot, name)) ?? remakeMarker(stateRoot, name);
  if (!isCount(version) || version < 1) throw new Error(`Storage Layout marker is invalid: ${name}`);
  if (version > desktopStorageLayoutVersion) throw new UnsupportedDesktopStorageLayoutError(version);
  return version;
}

/** What a damaged one said lies in its name and in the folders. */
function remakeMarker(stateRoot: string, name: string): JsonRecord {
  // The match turns into its text and then into a number: `storage-layout-v4.json` gives 4. Only
  // version 5 gets the folder fields, because spreading `false` adds nothing.
  const version = Number(/\d+/.exec(name));
  const marker = {
    schema: layoutMarkerSchema(version),
    version,
    ...(version === desktopStorageLayoutVersion && {
      stableRoot: dirname(stateRoot),
      ...ownRoots,
      scratchRoot: existsSync(join(dirname(stateRoot), 'scratch')) ? 'scratch' : 'external',
    }),
    initializedAt: new Date().toISOString(),
  };
  // The remade marker has a new `initializedAt` and no migration evidence. The check of layout 5
  // accepts that, since it looks at evidence only where there is some.
  writeJsonStateFile(join(stateRoot, name), marker);
  return marker;
}

/** The folders of layout 5, below the data root. */
const ownRoots = { webViewDataRoot: 'state/webview', agentDataRoot: 'agent-data', extensionsRoot: 'extensions' };

/** An existing marker stays as it is: it tells since when the data have this layout, and where they came from. */
export function writeStorageLayoutMarker(stateRoot: string, version: 4 | 5, fields: JsonRecord): void {
  const path = layoutMarkerPath(stateRoot, version);
  if (existsSync(path)) {
    // Called only for its check: a marker with a wrong schema or version throws here instead of
    // being taken as done. The given `fields` are not compared.
    readStorageLayoutMarker(stateRoot, version);
    return;
  }
  const initializedAt = new Date().toISOString();
  writeJsonStateFile(path, { schema: layoutMarkerSchema(version), version, ...fields, initializedAt });
}

export function readStorageLayoutMarker(stateRoot: string, version: 4 | 5): JsonRecord {
  const marker = readJson(layoutMarkerPath(stateRoot, version));
  // A marker that yielded no record fails here like one with a foreign schema. Nothing is remade
  // on this path, unlike in `highestStorageLayoutMarker`.
  if (marker?.schema !== layoutMarkerSchema(version) || marker.version !== version) {
    throw new Error(`Storage Layout V${version} marker is invalid`);
  }
  return marker;
}

export function assertStorageV5Marker(stateRoot: string): void {
  const marker = readStorageLayoutMarker(stateRoot, 5);
  const ownsItsRoots =
    Object.entries(ownRoots).every(([name, root]) => marker[name] === root) &&
    (marker.scratchRoot === 'scratch' || marker.scratchRoot === 'external');
  if (!ownsItsRoots) throw new Error('Storage Layout V5 root ownership marker is invalid');
  // A root that was installed new has no evidence and passes; evidence that is there must be
  // complete.
  if (marker.migration !== undefined && !isMigrationEvidence(marker.migration)) {
    throw new Error('Storage Layout V5 migration evidence is invalid');
  }
}

/**
 * Looks only for the file, so a marker with invalid content counts as well.
 */
export function hasStorageV5Marker(stateRoot: string): boolean {
  return existsSync(layoutMarkerPath(stateRoot, 5));
}

/** Records that `state/webview` is the profile of the web view. */
export function activateWebViewDataMarker(stateRoot: string): void {
  // A valid marker keeps its date. One with another schema or version throws in the reader and is
  // not overwritten.
  if (readWebViewDataMarker(stateRoot)) return;
  writeJsonStateFile(webViewMarkerPath(stateRoot), {
    schema: webViewMarkerSchema,
    version: 1,
    root: 'state/webview',
    initializedAt: new Date().toISOString(),
  });
}

export function assertWebViewDataMarker(stateRoot: string): void {
  // Has to be asked before reading: once a damaged file is set aside, it would look like one that
  // never existed. The first is written anew, the second is an error.
  const wasThere = existsSync(webViewMarkerPath(stateRoot));
  const marker = readWebViewDataMarker(stateRoot);
  // A damaged one was set aside.
  if (!marker && wasThere) activateWebViewDataMarker(stateRoot);
  else if (marker?.root !== 'state/webview') throw invalidWebViewMarker();
}

function readWebViewDataMarker(stateRoot: string): JsonRecord | undefined {
  const marker = readJson(webViewMarkerPath(stateRoot));
  if (marker && (marker.schema !== webViewMarkerSchema || marker.version !== 1)) throw invalidWebViewMarker();
  return marker;
}

/**
 * The evidence comes from disk, where the interface guarantees nothing, so each field is tested
 * again at run time.
 */
function isMigrationEvidence(evidence: unknown): boolean {
  return (
    isRecord(evidence) &&
    evidence.id === storageV4ToV5MigrationId &&
    (evidence.transcriptDigest === undefined || isSha256(evidence.transcriptDigest)) &&
    isCount(evidence.transcriptFiles) &&
    isCount(evidence.transcriptBytes) &&
    isCount(evidence.verifiedTranscriptRecords) &&
    isCount(evidence.cleanedLegacyScratchRoots)
  );
}

const layoutMarkerPath = (stateRoot: string, version: number) => join(stateRoot, `storage-layout-v${version}.json`);
const layoutMarkerSchema = (version: number) => `ambrel.desktop-storage-layout.v${version}`;
const webViewMarkerPath = (stateRoot: string) => join(stateRoot, 'webview-data-layout-v1.json');
const webViewMarkerSchema = 'ambrel.webview-data-layout.v1';
const invalidWebViewMarker = () => new Error('Web View Data Layout V1 marker is invalid');
const readJson = (path: string) => readJsonStateFile(path, (value) => (isRecord(value) ? value : undefined));
