/*
 * Exercises the storage layout on real temporary folders: installing it, reading its version,
 * finding damage and completing missing folders. Most cases prepare a root, change something on
 * disk and then call the verifying function, which passes by not throwing. Markers are also
 * written by hand, to imitate older, newer or broken roots without the code that would normally
 * produce them.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, it } from 'vitest';
import { temporaryFolder } from '../../platform/temporary-folder.js';
import {
  completeDesktopStorageV5,
  inspectDesktopStorageLayoutVersion,
  prepareDesktopStorageLayout,
  verifyDesktopStorageLayout,
} from './desktop-storage-layout.js';
import { UnsupportedDesktopStorageLayoutError } from './desktop-storage-markers.js';
import {
  prepareDesktopStorageV4CompatibilityLayout,
  verifyDesktopStorageV4CompatibilityLayout,
} from './desktop-storage-v4-layout.js';

/**
 * Writes the content unchecked, and the version in the file name apart from the one inside, so
 * that a test can store a marker which the real writer would not produce.
 */
function putMarker(root: string, fileVersion: number, content: unknown): void {
  mkdirSync(join(root, 'state'), { recursive: true });
  writeFileSync(join(root, 'state', `storage-layout-v${fileVersion}.json`), JSON.stringify(content));
}
const readMarker = (root: string, version: number) =>
  JSON.parse(readFileSync(join(root, 'state', `storage-layout-v${version}.json`), 'utf8'));

describe('a new data root', () => {
  it('gets its folders and says so in a marker, which later starts leave alone', () => {
    // The folder `data` does not exist yet, which lets the next two checks show that asking for
    // the version creates nothing.
    const root = join(temporaryFolder(), 'data');
    expect(inspectDesktopStorageLayoutVersion(root)).toBe(0);
    expect(existsSync(root)).toBe(false);

    prepareDesktopStorageLayout(root);
    expect(verifyDesktopStorageLayout(root).databasePath).toBe(join(root, 'state/workspace.sqlite'));
    expect(inspectDesktopStorageLayoutVersion(root)).toBe(5);
    // Sorted, because the order of a directory listing is not something to rely on. There is no
    // `runtime` here: that folder belongs to layout 4.
    expect(readdirSync(root).sort()).toEqual(['agent-data', 'artifacts', 'extensions', 'projects', 'scratch', 'state']);
    // The database is missing from the list on purpose: the layout only says where it will lie.
    expect(readdirSync(join(root, 'state')).sort()).toEqual([
      'storage-layout-v5.json',
      'webview',
      'webview-data-layout-v1.json',
    ]);
    const marker = readMarker(root, 5);
    expect(marker).toEqual({
      schema: 'ambrel.desktop-storage-layout.v5',
      version: 5,
      stableRoot: root,
      webViewDataRoot: 'state/webview',
      agentDataRoot: 'agent-data',
      extensionsRoot: 'extensions',
      scratchRoot: 'scratch',
      initializedAt: expect.any(String),
    });
    // The second run finds version 5 and an existing marker, so even `initializedAt` has to be the
    // same as before.
    prepareDesktopStorageLayout(root);
    expect(readMarker(root, 5)).toEqual(marker);
  });

  it('may have its scratch folder elsewhere, which the system may empty', () => {
    const folder = temporaryFolder();
    const [root, scratch] = [join(folder, 'data'), join(folder, 'scratch')];
    const layout = prepareDesktopStorageLayout(root, scratch);
    // The marker holds the word `external` instead of the path, because the given folder is not
    // `scratch` below the root.
    expect(readMarker(root, 5).scratchRoot).toBe('external');
    rmSync(scratch, { recursive: true });
    // The scratch folder itself is checked among the root folders, hence `Desktop Storage` in the
    // message; only its subfolders are reported as `Desktop scratch`.
    expect(() => verifyDesktopStorageLayout(root, scratch)).toThrow(`Desktop Storage directory is missing: ${scratch}`);
    // Makes the scratch folder again together with `sessions` and `tasks`; without them the check
    // on the next line would throw.
    completeDesktopStorageV5(layout);
    verifyDesktopStorageLayout(root, scratch);
  });
});

describe('the version of a data root', () => {
  it('is that of the newest marker', () => {
    const root = temporaryFolder();
    // The newer marker is written first, so the result cannot come from the order of writing.
    putMarker(root, 5, { version: 5 });
    putMarker(root, 4, { version: 4 });
    // The name goes on after `.json`, so this file is not taken for a marker. Otherwise its
    // version 9 would make the next call throw.
    writeFileSync(join(root, 'state', 'storage-layout-v9.json.tmp'), '{"version":9}');
    expect(inspectDesktopStorageLayoutVersion(root)).toBe(5);
    putMarker(root, 9, { version: 9 });
    expect(() => inspectDesktopStorageLayoutVersion(root)).toThrow(new UnsupportedDesktopStorageLayoutError(9));
  });

  // An empty object is still a record, so it is refused for its missing version and not remade
  // like an unreadable marker.
  it.each([{ version: 0 }, { version: -1 }, { version: 1.5 }, { version: '5' }, {}])('is not %o', (marker) => {
    const root = temporaryFolder();
    putMarker(root, 3, marker);
    expect(() => inspectDesktopStorageLayoutVersion(root)).toThrow(
      'Storage Layout marker is invalid: storage-layout-v3.json',
    );
  });

  it('is not raised by installing the present layout over an older one', () => {
    const root = temporaryFolder();
    putMarker(root, 3, { version: 3 });
    expect(() => prepareDesktopStorageLayout(root)).toThrow(
      'Storage Layout V3 must be upgraded to V5 through the Migration Registry',
    );
    // The version is checked before the lock is taken and the folders are made, so only the
    // `state` folder from `putMarker` is there.
    expect(readdirSync(root)).toEqual(['state']);
  });
});

describe('checking a data root', () => {
  // The link leads to a real folder and is refused all the same, since the check looks at the link
  // itself. The old folder has to go first, because a link cannot be made over an existing path.
  const replaceByLink = (path: string) => {
    rmSync(path, { recursive: true });
    symlinkSync(temporaryFolder(), path);
  };
  // Keeps the other fields valid, so that only the changed one can cause the refusal.
  const changeMarker = (root: string, change: object) => putMarker(root, 5, { ...readMarker(root, 5), ...change });

  // `ROOT` stands for the temporary folder, whose path is known only once the test runs. A fresh
  // root has no `migration`, so that case adds one to reach the check of the evidence.
  it.each<[string, (root: string) => void]>([
    [
      'Desktop Storage directory is missing: ROOT/projects',
      (root) => rmSync(join(root, 'projects'), { recursive: true }),
    ],
    ['Desktop Storage directory is invalid: ROOT/state/webview', (root) => replaceByLink(join(root, 'state/webview'))],
    [
      'Extension directory is invalid: ROOT/extensions/active',
      (root) => replaceByLink(join(root, 'extensions/active')),
    ],
    [
      'Desktop scratch directory is missing: ROOT/scratch/tasks',
      (root) => rmSync(join(root, 'scratch/tasks'), { recursive: true }),
    ],
    ['Storage Layout V5 marker is invalid', (root) => changeMarker(root, { schema: 'other' })],
    [
      'Storage Layout V5 root ownership marker is invalid',
      (root) => changeMarker(root, { agentDataRoot: 'elsewhere' }),
    ],
    ['Storage Layout V5 migration evidence is invalid', (root) => changeMarker(root, { migration: { id: 'other' } })],
    [
      'Web View Data Layout V1 marker is invalid',
      (root) => writeFileSync(join(root, 'state/webview-data-layout-v1.json'), '{"version":1}'),
    ],
  ])('finds: %s', (message, damage) => {
    const root = temporaryFolder();
    prepareDesktopStorageLayout(root);
    damage(root);
    expect(() => verifyDesktopStorageLayout(root)).toThrow(message.replace('ROOT', root));
  });

  it('overlooks what others have put there, and makes empty folders again that a backup has left out', () => {
    const root = temporaryFolder();
    const layout = prepareDesktopStorageLayout(root);
    for (const name of ['.DS_Store', 'notes.txt']) writeFileSync(join(root, 'extensions', name), '');
    mkdirSync(join(root, 'extensions/packages (copy)'));
    // `projects` is left out here, because completing the layout does not bring it back. The
    // marker of the web view lies beside `state/webview`, not in it, and so survives.
    for (const name of ['agent-data', 'extensions/data', 'state/webview'])
      rmSync(join(root, name), { recursive: true });
    completeDesktopStorageV5(layout);
    verifyDesktopStorageLayout(root);
    expect(readdirSync(join(root, 'extensions'))).toContain('packages (copy)');
  });
});

it('keeps the older marker when it installs layout 4 for an upgrade', () => {
  const root = temporaryFolder();
  putMarker(root, 2, { version: 2 });
  prepareDesktopStorageV4CompatibilityLayout(root);
  verifyDesktopStorageV4CompatibilityLayout(root);
  expect(readMarker(root, 4)).toMatchObject({ version: 4, stableRoot: root, previousLayoutVersion: 2 });
  // Markers 2 and 4 now lie side by side, and the higher one gives the version.
  expect(inspectDesktopStorageLayoutVersion(root)).toBe(4);
  rmSync(join(root, 'runtime'), { recursive: true });
  expect(() => verifyDesktopStorageV4CompatibilityLayout(root)).toThrow(
    `Desktop Storage V4 directory is missing: ${join(root, 'runtime')}`,
  );
});
