/*
 * Describes which data and protocols a build can handle, and judges installed data against that
 * description. createCurrentAppCompatibilityManifest fills in the shared version constants and
 * passes the result to defineAppCompatibilityManifest, which runs its checks in turn, throws at
 * the first fault and otherwise returns a deeply frozen copy. assessAppCompatibility then compares
 * such a manifest with the installed versions and returns a status with issue codes. It does not
 * check the manifest again, so a contradictory one would give contradictory answers. Nothing is
 * kept between calls.
 */
import {
  currentPluginApiVersion,
  currentRuntimeHostApiVersion,
  currentRuntimeProtocolVersion,
  legacyProjectPackageVersion,
  piTranscriptFormat,
  projectPackageVersion,
} from './data-format-versions.js';
import {
  type ApiVersionRange,
  assertApiVersionRange,
  assertInteger,
  assertVersionRange,
  compareSemverCore,
  isSemanticVersion,
  type VersionRange,
} from './version-rules.js';
import { currentWorkspaceSchemaVersion } from './workspace-schema-version.js';

export type { ApiVersionRange, VersionRange } from './version-rules.js';

export interface BootstrapRuntime {
  language: string;
  version: string;
  digest: string;
}

/** The data that a build reads and writes, and the protocols that it speaks. */
export interface AppCompatibilityManifest {
  readonly schema: 'ambrel.app-compatibility.v1';
  readonly appVersion: string;
  readonly buildNumber: string;
  /**
   * May equal appVersion but not exceed it. Only major, minor and patch are compared.
   */
  readonly minimumSupportedAppVersion: string;
  /**
   * Repeats the lower bounds of the fields below: both readable.min values and the smallest entry
   * of projectPackage.import. A change on one side alone makes the definition throw.
   */
  readonly minimumSupportedDataVersion: Readonly<{
    workspaceSchema: number;
    storageLayout: number;
    projectPackage: number;
  }>;
  readonly runtimeProtocol: Readonly<VersionRange>;
  /**
   * The writable version must lie inside the readable range but need not be its top.
   */
  readonly workspace: Readonly<{ readable: Readonly<VersionRange>; writable: number }>;
  readonly storageLayout: Readonly<{ readable: Readonly<VersionRange>; writable: number }>;
  /**
   * A list and not a range, so it may have gaps: [1, 3] would import 1 and 3 but not 2. The export
   * version must be in it.
   */
  readonly projectPackage: Readonly<{ import: readonly number[]; export: number }>;
  readonly transcriptFormats: readonly string[];
  readonly pluginApi: Readonly<ApiVersionRange>;
  readonly runtimeHostApi: Readonly<ApiVersionRange>;
  readonly bootstrapRuntimes: readonly Readonly<BootstrapRuntime>[];
}

/**
 * The definition writes the schema tag itself, so callers do not supply one.
 */
type ManifestInput = Omit<AppCompatibilityManifest, 'schema'>;

export interface AppCompatibilityAssessment {
  status: 'compatible' | 'migration-required' | 'unsupported';
  /**
   * Empty exactly when the status is "compatible". The codes stand in the order of the checks:
   * protocol, workspace, storage, transcripts.
   */
  issues: string[];
}

/** Checks a manifest and returns an immutable copy. */
export function defineAppCompatibilityManifest(input: ManifestInput): AppCompatibilityManifest {
  assertAppVersions(input);
  assertVersionRange(input.runtimeProtocol, 'runtimeProtocol');
  assertDataVersions(input.workspace, 'workspace', 'Workspace');
  assertDataVersions(input.storageLayout, 'storageLayout', 'Storage Layout');
  assertProjectPackage(input.projectPackage);
  // Has to follow the checks above, because it compares with readable.min and the smallest import
  // version. On an empty import list Math.min would give Infinity, and the complaint would be
  // about the wrong field.
  assertMinimumDataVersion(input);
  assertTranscriptFormats(input.transcriptFormats);
  assertApiVersionRange(input.pluginApi, 'pluginApi');
  assertApiVersionRange(input.runtimeHostApi, 'runtimeHostApi');
  assertBootstrapRuntimes(input.bootstrapRuntimes);
  // Field by field: the manifest's JSON text is hashed into upgrade plans, so its order is part of the format.
  return frozenCopy({
    schema: 'ambrel.app-compatibility.v1',
    appVersion: input.appVersion,
    buildNumber: input.buildNumber,
    minimumSupportedAppVersion: input.minimumSupportedAppVersion,
    minimumSupportedDataVersion: input.minimumSupportedDataVersion,
    runtimeProtocol: input.runtimeProtocol,
    workspace: input.workspace,
    storageLayout: input.storageLayout,
    projectPackage: input.projectPackage,
    transcriptFormats: input.transcriptFormats,
    pluginApi: input.pluginApi,
    runtimeHostApi: input.runtimeHostApi,
    bootstrapRuntimes: input.bootstrapRuntimes,
  });
}

/** The manifest of the running build. The storage layout belongs to the host, which passes its version in. */
export function createCurrentAppCompatibilityManifest(build: {
  appVersion: string;
  buildNumber: string;
  /**
   * Becomes both the writable version and the top of the readable range. That range starts at 1,
   * so a 0 makes the definition throw.
   */
  storageLayoutVersion: number;
  /**
   * Without it, the build names its own version as the oldest supported one.
   */
  minimumSupportedAppVersion?: string;
  bootstrapRuntimes?: readonly BootstrapRuntime[];
}): AppCompatibilityManifest {
  const { appVersion, buildNumber, storageLayoutVersion } = build;
  return defineAppCompatibilityManifest({
    appVersion,
    buildNumber,
    minimumSupportedAppVersion: build.minimumSupportedAppVersion ?? appVersion,
    minimumSupportedDataVersion: { workspaceSchema: 1, storageLayout: 1, projectPackage: legacyProjectPackageVersion },
    runtimeProtocol: { min: currentRuntimeProtocolVersion, max: currentRuntimeProtocolVersion },
    workspace: { readable: { min: 1, max: currentWorkspaceSchemaVersion }, writable: currentWorkspaceSchemaVersion },
    storageLayout: { readable: { min: 1, max: storageLayoutVersion }, writable: storageLayoutVersion },
    projectPackage: { import: [legacyProjectPackageVersion, projectPackageVersion], export: projectPackageVersion },
    transcriptFormats: [piTranscriptFormat],
    pluginApi: { min: currentPluginApiVersion, max: currentPluginApiVersion },
    runtimeHostApi: { min: currentRuntimeHostApiVersion, max: currentRuntimeHostApiVersion },
    bootstrapRuntimes: build.bootstrapRuntimes ?? [],
  });
}

/** Can this build work with the data that are installed, at once or after a migration? */
export function assessAppCompatibility(
  manifest: AppCompatibilityManifest,
  installed: {
    /**
     * The current manifest has the same protocol version as min and max, 2, so 1 is too old and 3
     * too new. Neither can be migrated.
     */
    runtimeProtocol: number;
    /**
     * With the current manifest, a 0 lies below readable.min and gives "workspace_too_old", not a
     * migration.
     */
    workspaceSchema: number;
    storageLayout: number;
    transcriptFormats: readonly string[];
  },
): AppCompatibilityAssessment {
  const { runtimeProtocol } = manifest;
  const issues: string[] = [];
  if (installed.runtimeProtocol < runtimeProtocol.min) issues.push('runtime_protocol_too_old');
  if (installed.runtimeProtocol > runtimeProtocol.max) issues.push('runtime_protocol_too_new');
  issues.push(
    ...dataVersionIssues(installed.workspaceSchema, manifest.workspace, 'workspace'),
    ...dataVersionIssues(installed.storageLayout, manifest.storageLayout, 'storage'),
  );
  // One unknown format is enough, and several still give a single code. An empty list passes.
  if (installed.transcriptFormats.some((format) => !manifest.transcriptFormats.includes(format))) {
    issues.push('transcript_format_unsupported');
  }
  if (issues.length === 0) return { status: 'compatible', issues };
  // The ending of the code decides, so a new kind of issue counts as migratable only if it ends
  // the same way. One other issue outweighs the rest: protocol 1 with workspace schema 7 gives
  // "runtime_protocol_too_old" and "workspace_migration_required", and the status is
  // "unsupported".
  const canMigrate = issues.every((issue) => issue.endsWith('_migration_required'));
  return { status: canMigrate ? 'migration-required' : 'unsupported', issues };
}

/**
 * Gives at most one code, because the range is tested before the writable version. With readable 1
 * to 11 and writable 11, 0 is too old, 12 is too new, 10 needs a migration and 11 gives nothing. A
 * version above writable but still readable gives nothing either.
 */
function dataVersionIssues(
  installed: number,
  { readable, writable }: AppCompatibilityManifest['workspace'],
  name: string,
): string[] {
  if (installed < readable.min) return [`${name}_too_old`];
  if (installed > readable.max) return [`${name}_too_new`];
  return installed < writable ? [`${name}_migration_required`] : [];
}

function assertAppVersions({ appVersion, buildNumber, minimumSupportedAppVersion }: ManifestInput): void {
  if (!isSemanticVersion(appVersion)) throw new Error(`App version is invalid: ${appVersion}`);
  if (isBlank(buildNumber)) throw new Error('Build number must not be empty');
  if (!isSemanticVersion(minimumSupportedAppVersion)) {
    throw new Error(`Minimum supported App version is invalid: ${minimumSupportedAppVersion}`);
  }
  // Suffixes do not count here: a minimum of 1.2.0 is accepted for the build 1.2.0-beta.
  if (compareSemverCore(minimumSupportedAppVersion, appVersion) > 0) {
    throw new Error('Minimum supported App version must not exceed the current App version');
  }
}

/**
 * `field` is the path used by the number checks, `name` the wording for the range complaint.
 */
function assertDataVersions(
  { readable, writable }: AppCompatibilityManifest['workspace'],
  field: string,
  name: string,
): void {
  assertVersionRange(readable, `${field}.readable`);
  assertInteger(writable, `${field}.writable`);
  // Otherwise a build could not open the data that it has just written.
  if (writable < readable.min || writable > readable.max) {
    throw new Error(`${name} writable version must be within the readable range`);
  }
}

function assertProjectPackage(versions: AppCompatibilityManifest['projectPackage']): void {
  if (versions.import.length === 0) throw new Error('Project Package import versions must not be empty');
  for (const version of versions.import) assertInteger(version, 'projectPackage.import', 1);
  assertInteger(versions.export, 'projectPackage.export', 1);
  if (hasDuplicates(versions.import)) throw new Error('Project Package import versions must not contain duplicates');
  // The same rule as for writable versions: a build must be able to import its own exports.
  if (!versions.import.includes(versions.export)) {
    throw new Error('Project Package export version must be importable by the current App');
  }
}

function assertMinimumDataVersion(input: ManifestInput): void {
  const { workspaceSchema, storageLayout, projectPackage } = input.minimumSupportedDataVersion;
  assertInteger(workspaceSchema, 'minimumSupportedDataVersion.workspaceSchema');
  assertInteger(storageLayout, 'minimumSupportedDataVersion.storageLayout');
  assertInteger(projectPackage, 'minimumSupportedDataVersion.projectPackage', 1);
  if (workspaceSchema !== input.workspace.readable.min) {
    throw new Error('Minimum supported Workspace data version must equal Workspace readable.min');
  }
  if (storageLayout !== input.storageLayout.readable.min) {
    throw new Error('Minimum supported Storage data version must equal Storage readable.min');
  }
  // The import list need not be sorted: for [2, 1] the lowest version is 1.
  if (projectPackage !== Math.min(...input.projectPackage.import)) {
    throw new Error('Minimum supported Project Package version must equal the lowest import version');
  }
}

function assertTranscriptFormats(formats: readonly string[]): void {
  if (formats.length === 0 || formats.some(isBlank)) {
    throw new Error('Transcript formats must contain at least one non-empty format');
  }
  if (hasDuplicates(formats)) throw new Error('Transcript formats must not contain duplicates');
}

/**
 * An empty list passes. The same language may appear with several versions, but one language and
 * version may appear only once, even if the digests differ.
 */
function assertBootstrapRuntimes(runtimes: readonly BootstrapRuntime[]): void {
  const seen = new Set<string>();
  for (const { language, version, digest } of runtimes) {
    if (isBlank(version)) throw new Error(`Bootstrap ${language} version must not be empty`);
    // The hex digits must be in lower case, so one digest has one spelling.
    if (!/^sha256:[a-f0-9]{64}$/.test(digest)) throw new Error(`Bootstrap ${language} digest must be SHA-256`);
    const identity = `${language}:${version}`;
    if (seen.has(identity)) throw new Error(`Bootstrap Runtime is duplicated: ${identity}`);
    seen.add(identity);
  }
}

// Manifests are also read from JSON files, where a text may turn out to be something else.
const isBlank = (text: unknown) => typeof text !== 'string' || text.trim() === '';
/**
 * A Set compares primitives by value, which suits the numbers and texts passed here. Equal objects
 * would not be recognised as duplicates.
 */
const hasDuplicates = (values: readonly unknown[]) => new Set(values).size !== values.length;

/**
 * Rebuilds each array and object from the inside out, because Object.freeze reaches only one
 * level. The input stays unfrozen, and later changes to it do not reach the manifest.
 * Object.entries keeps the order of the named fields, on which the JSON text depends.
 */
function frozenCopy<T>(value: T): T {
  if (typeof value !== 'object' || value === null) return value;
  if (Array.isArray(value)) return Object.freeze(value.map(frozenCopy)) as T;
  return Object.freeze(Object.fromEntries(Object.entries(value).map(([key, item]) => [key, frozenCopy(item)]))) as T;
}
