/*
 * Checks the manifest that says which data and protocols an app version can handle, and the
 * verdict on installed data that is reached with it. One valid manifest is built at the top, and
 * the cases change single parts of it, so a refusal can be traced to the change. The first group
 * covers the JSON text, copying and validation; the second covers the comparison with an
 * installation.
 */
import { describe, expect, it } from 'vitest';
import {
  type AppCompatibilityManifest,
  assessAppCompatibility,
  createCurrentAppCompatibilityManifest,
  defineAppCompatibilityManifest,
} from './app-compatibility.js';

/**
 * The storage layout version given here ends up both as the writable version and as the upper end
 * of the readable range, 1 to 5.
 */
const current = createCurrentAppCompatibilityManifest({
  appVersion: '0.1.24',
  buildNumber: '7',
  storageLayoutVersion: 5,
});
/**
 * The digest needs the sha256 prefix as well as the 64 digits; a case below drops the prefix and
 * is refused.
 */
const runtime = { language: 'node', version: '20', digest: `sha256:${'a'.repeat(64)}` };

describe('the app compatibility manifest', () => {
  // JSON.stringify follows the order in which keys were added, so even moving a field would change
  // the text and with it the hash.
  it('has a fixed JSON text, because upgrade plans hash it', () => {
    expect(JSON.stringify(current)).toBe(
      '{"schema":"ambrel.app-compatibility.v1","appVersion":"0.1.24","buildNumber":"7","minimumSupportedAppVersion":"0.1.24",' +
        '"minimumSupportedDataVersion":{"workspaceSchema":1,"storageLayout":1,"projectPackage":1},"runtimeProtocol":{"min":2,"max":2},' +
        '"workspace":{"readable":{"min":1,"max":11},"writable":11},"storageLayout":{"readable":{"min":1,"max":5},"writable":5},' +
        '"projectPackage":{"import":[1,2],"export":2},"transcriptFormats":["pi-jsonl-v1"],"pluginApi":{"min":"0.0.0","max":"0.0.0"},' +
        '"runtimeHostApi":{"min":"0.1.0","max":"0.1.0"},"bootstrapRuntimes":[]}',
    );
  });

  it('does not follow later changes of its input', () => {
    const bootstrapRuntimes = [{ ...runtime }];
    const manifest = defineAppCompatibilityManifest({ ...current, bootstrapRuntimes });
    // Changes the entry and not just the array. A manifest that copied only the array would show
    // version 22 here.
    bootstrapRuntimes[0]!.version = '22';
    expect(manifest.bootstrapRuntimes).toEqual([runtime]);
    expect(Object.isFrozen(manifest.bootstrapRuntimes[0])).toBe(true);
  });

  // A pre-release ranks below its release, so 0.1.24-rc.1 does not exceed the current 0.1.24.
  it.each<[string, Partial<AppCompatibilityManifest>]>([
    ['a pre-release of the same version as minimum', { minimumSupportedAppVersion: '0.1.24-rc.1' }],
    ['import versions in any order', { projectPackage: { import: [2, 1], export: 2 } }],
  ])('accepts %s', (_, change) => {
    // Compares only the changed parts. Arrays must match element by element, so the import
    // versions also have to keep the order 2, 1.
    expect(defineAppCompatibilityManifest({ ...current, ...change })).toMatchObject(change);
  });

  const range = { min: 1, max: 11 };
  const minimum = current.minimumSupportedDataVersion;
  // Several rows contain a second fault that is checked later, and only the first may be reported.
  // The first row has an empty build number too but must name the version. Moving a check in the
  // implementation can therefore break a row although every rule still holds.
  it.each<[string, object]>([
    ['App version is invalid: 1.0', { appVersion: '1.0', buildNumber: '' }],
    ['Build number must not be empty', { buildNumber: ' ', minimumSupportedAppVersion: 'x' }],
    ['Minimum supported App version is invalid: x', { minimumSupportedAppVersion: 'x' }],
    [
      'Minimum supported App version must not exceed the current App version',
      { minimumSupportedAppVersion: '0.2.0', runtimeProtocol: { min: -1, max: 0 } },
    ],
    ['runtimeProtocol.min must be an integer no smaller than 0', { runtimeProtocol: { min: -1, max: 0 } }],
    ['workspace.readable min must not exceed max', { workspace: { readable: { min: 2, max: 1 }, writable: 1 } }],
    ['Workspace writable version must be within the readable range', { workspace: { readable: range, writable: 12 } }],
    [
      'Storage Layout writable version must be within the readable range',
      { storageLayout: { readable: range, writable: 0 } },
    ],
    ['Project Package import versions must not be empty', { projectPackage: { import: [], export: 0 } }],
    ['projectPackage.import must be an integer no smaller than 1', { projectPackage: { import: [0], export: 0 } }],
    ['Project Package import versions must not contain duplicates', { projectPackage: { import: [1, 1], export: 2 } }],
    [
      'Project Package export version must be importable by the current App',
      { projectPackage: { import: [1], export: 2 } },
    ],
    [
      'minimumSupportedDataVersion.projectPackage must be an integer no smaller than 1',
      { minimumSupportedDataVersion: { ...minimum, workspaceSchema: 2, projectPackage: 0 } },
    ],
    [
      'Minimum supported Workspace data version must equal Workspace readable.min',
      { minimumSupportedDataVersion: { ...minimum, workspaceSchema: 2, storageLayout: 2 } },
    ],
    [
      'Minimum supported Storage data version must equal Storage readable.min',
      { minimumSupportedDataVersion: { ...minimum, storageLayout: 2, projectPackage: 2 } },
    ],
    [
      'Minimum supported Project Package version must equal the lowest import version',
      { minimumSupportedDataVersion: { ...minimum, projectPackage: 2 } },
    ],
    ['Transcript formats must contain at least one non-empty format', { transcriptFormats: ['a', 'a', ' '] }],
    ['Transcript formats must not contain duplicates', { transcriptFormats: ['a', 'a'] }],
    ['pluginApi.max is invalid: 1', { pluginApi: { min: '0.1', max: '1' } }],
    ['pluginApi min must not exceed max', { pluginApi: { min: '0.10', max: '0.9.9' } }],
    ['Bootstrap node version must not be empty', { bootstrapRuntimes: [{ ...runtime, version: '', digest: '' }] }],
    ['Bootstrap node digest must be SHA-256', { bootstrapRuntimes: [{ ...runtime, digest: 'a'.repeat(64) }] }],
    ['Bootstrap Runtime is duplicated: node:20', { bootstrapRuntimes: [runtime, runtime] }],
  ])('refuses the first fault: %s', (message, change) => {
    // The Error object compares the whole message, so a longer one that merely contains the
    // expected text would not pass.
    expect(() => defineAppCompatibilityManifest({ ...current, ...change })).toThrow(new Error(message));
  });
});

describe('assessing installed data', () => {
  // Matches the current manifest exactly: protocol 2 is the only one supported, and both data
  // versions equal the writable ones. Without changes it is therefore compatible.
  const installed = {
    runtimeProtocol: 2,
    workspaceSchema: current.workspace.writable,
    storageLayout: 5,
    transcriptFormats: ['pi-jsonl-v1'],
  };

  // Workspace 6 lies within the readable range of 1 to 11 but below the writable 11, so it needs a
  // migration; 12 is too new and 0 too old. One unsupported part decides the status, yet the
  // migration that storage needs is still listed beside it. The two unknown transcript formats x
  // and y lead to a single issue.
  it.each([
    [{}, 'compatible', []],
    [
      { workspaceSchema: 6, storageLayout: 4 },
      'migration-required',
      ['workspace_migration_required', 'storage_migration_required'],
    ],
    [
      { workspaceSchema: current.workspace.writable + 1, storageLayout: 4 },
      'unsupported',
      ['workspace_too_new', 'storage_migration_required'],
    ],
    [
      { runtimeProtocol: 1, workspaceSchema: 0, transcriptFormats: ['x', 'y'] },
      'unsupported',
      ['runtime_protocol_too_old', 'workspace_too_old', 'transcript_format_unsupported'],
    ],
  ])('%o is %s', (change, status, issues) => {
    // The issues are compared in order: runtime protocol, workspace, storage, transcripts.
    expect(assessAppCompatibility(current, { ...installed, ...change })).toEqual({ status, issues });
  });
});
