/*
 * Writes manifests of projects and canvases to disk, reads them back and checks what is accepted,
 * adapted or refused, and with which message. Each test has its own temporary project root, which
 * is removed afterwards. Both groups have a read helper that lays changes over a valid manifest,
 * so a refused case differs from a good one only in the members it names. The last test compares
 * locators built from ids and needs no manifest.
 */
import { mkdirSync, mkdtempSync, rmSync, symlinkSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import { writeJsonAtomic, writeTextAtomic } from './atomic-files.js';
import {
  discoverPortableVevaviManifests,
  readPortableProjectManifest,
  readPortableVevaviManifest,
} from './portable-manifests.js';
import { projectSessionTranscriptRelativeLocator } from './project-package.js';

let projectRoot: string;
beforeEach(() => {
  // Random characters are added to the prefix, so runs at the same time do not share a root.
  projectRoot = mkdtempSync(join(tmpdir(), 'ambrel-manifests-'));
});
afterEach(() => rmSync(projectRoot, { recursive: true }));

describe('the manifest of a project', () => {
  const descriptor = {
    version: 2,
    checkpointRevision: 3,
    stateDatabase: '.ambrel/project-state.sqlite',
    sessionsDirectory: '.ambrel/sessions',
    assetManifest: '.ambrel/assets/manifest.json',
    updatedAt: '2026-01-01T12:00:00.000Z',
  };
  // An empty name and an archivedAt that is no date are accepted and come back unchanged.
  const manifest = {
    schema: 'ambrel.project.v2',
    id: 'project',
    name: '',
    package: descriptor,
    canvases: [{ id: 'canvas', title: 'Poster', directory: 'Vevavies/Poster', archivedAt: 'x' }],
  };
  // The merge is shallow: a changed package replaces the whole descriptor, so the cases spread it
  // first. A member set to undefined is missing from the JSON, which is how a manifest without a
  // package is written.
  const read = (change: object = {}) => {
    writeJsonAtomic(join(projectRoot, '.ambrel/project.json'), { ...manifest, ...change });
    return readPortableProjectManifest(projectRoot);
  };

  it('is read as stored', () => {
    // Has to run before the first read, which writes the file. A missing manifest gives undefined
    // and no error.
    expect(readPortableProjectManifest(projectRoot)).toBeUndefined();
    expect(read()).toEqual(manifest);
    expect(read({ package: { ...descriptor, version: 1 } })).toBeDefined();
    expect(read({ schema: 'ambrel.project.v1', package: undefined, canvases: [] })).toBeDefined();
    // Empty ids and titles pass, and so does a folder directly under the root, while .ambrel and
    // Vevavies themselves are refused below.
    expect(read({ canvases: [{ id: '', title: '', directory: 'Old folder' }] })).toBeDefined();
    // As some editors save it.
    writeTextAtomic(join(projectRoot, '.ambrel/project.json'), `\uFEFF${JSON.stringify(manifest)}`);
    expect(readPortableProjectManifest(projectRoot)).toEqual(manifest);
  });

  it('may hold brackets in its texts, but does not keep the parser busy with nothing else', () => {
    // Four characters, of which JSON escapes two, make 6 bytes, so the text takes 2.4 million
    // bytes and is large enough for the nesting check. Its 800,000 brackets must not count, which
    // needs the escaped quotes to be skipped: taken for the end of the text, one would expose the
    // brackets after it.
    const name = '\\"[{'.repeat(400_000);
    expect(read({ name })?.name).toBe(name);
    // Two million bytes are above the limit of 1,048,576, so the nesting is counted first and
    // fails at the 501st bracket, before JSON.parse sees any of it.
    writeTextAtomic(join(projectRoot, '.ambrel/project.json'), '['.repeat(1_000_000) + ']'.repeat(1_000_000));
    expect(() => readPortableProjectManifest(projectRoot)).toThrow('Ambrel manifest file is nested too deeply');
  });

  // The list is judged before its entries: an object in place of canvases makes the format
  // invalid, while a null inside the list is an invalid Vevavi. A directory is judged separately,
  // with a message of its own.
  it.each<[object, string]>([
    [{ schema: 'ambrel.project.v3' }, 'Project manifest format is invalid'],
    [{ id: '' }, 'Project manifest format is invalid'],
    [{ canvases: {} }, 'Project manifest format is invalid'],
    [{ package: undefined }, 'Project Package description is invalid'],
    [{ package: { ...descriptor, version: 3 } }, 'Project Package description is invalid'],
    [{ package: { ...descriptor, checkpointRevision: 0.5 } }, 'Project Package description is invalid'],
    [{ package: { ...descriptor, stateDatabase: '../other.sqlite' } }, 'Project Package description is invalid'],
    [{ package: { ...descriptor, updatedAt: 'today' } }, 'Project Package description is invalid'],
    [{ canvases: [{ id: 'canvas', title: 'Poster' }] }, 'Project manifest contains an invalid Vevavi'],
    [{ canvases: [null] }, 'Project manifest contains an invalid Vevavi'],
    ...['Vevavies/a/b', '.ambrel', 'Vevavies', '../x'].map((directory): [object, string] => [
      { canvases: [{ id: 'canvas', title: '', directory }] },
      'Project manifest Vevavi directory is invalid',
    ]),
  ])('is refused with %j', (change, message) => {
    expect(() => read(change)).toThrow(message);
  });

  it('must be a file of a sensible size', () => {
    // This is valid JSON, so the refusal does not come from the parser.
    writeTextAtomic(join(projectRoot, '.ambrel/project.json'), '1');
    expect(() => readPortableProjectManifest(projectRoot)).toThrow('Ambrel manifest file is invalid');
    // The file has to go first, since mkdirSync fails on a taken name. A folder in its place is an
    // error and does not count as a missing manifest.
    rmSync(join(projectRoot, '.ambrel/project.json'));
    mkdirSync(join(projectRoot, '.ambrel/project.json'));
    expect(() => readPortableProjectManifest(projectRoot)).toThrow('Ambrel manifest file is invalid');
  });
});

describe('the manifest of a canvas', () => {
  const frame = { x: 0, y: 0, width: 1, height: 1 };
  const node = (id: string, members: object = {}) => ({ id, title: '', frame, ...members });
  // Nothing else creates the canvas folder, so writeJsonAtomic has to make it along with the file.
  const put = (directory: string, members: object = {}) =>
    writeJsonAtomic(join(projectRoot, directory, '.ambrel-vevavi.json'), {
      schema: 'ambrel.vevavi.v2',
      id: 'canvas',
      projectId: 'project',
      title: 'Foo',
      nodes: [],
      edges: [],
      ...members,
    });
  const read = (members: object) => {
    put('Vevavies/Foo', members);
    return readPortableVevaviManifest(projectRoot, 'Vevavies/Foo');
  };

  it('keeps what it does not know', () => {
    const nodes = [
      node('a', {
        path: 'sub\\a.png',
        extra: 1,
        revisions: [{ id: 'r', availability: 'asset', locator: '/anything' }],
      }),
      node('b', { path: 'Vevavies/Foo/a.png', trashPath: '.ambrel/trash/b/b.png' }),
    ];
    const edges = [{ id: 'e', source: 'a', target: 'b' }];
    const manifest = read({ nodes, edges, view: { background: 'dots' } });
    expect(manifest).toMatchObject({ view: { background: 'dots' }, edges });
    // Only the backslash changes. In this version a path is already relative to the canvas folder,
    // so the second node keeps "Vevavies/Foo/a.png" as it is. The unknown member and the locator
    // of the asset revision come through untouched.
    expect(manifest.nodes).toEqual([{ ...nodes[0], path: 'sub/a.png' }, nodes[1]]);
  });

  it('of the first version gets paths in the folder of the canvas', () => {
    // Here locators start at the project root. The old one just loses the folder of the canvas.
    // The current one lies elsewhere but is named by currentRevisionId, so it takes the node's own
    // path, a.png. The trashed one equals the node's trashPath and ends up as a.png too.
    const revisions = [
      { id: 'old', availability: 'workspace', locator: 'Vevavies/Foo/old.png' },
      { id: 'current', availability: 'workspace', locator: 'Elsewhere/a.png' },
      { id: 'trashed', availability: 'workspace', locator: '.ambrel/trash/a/a.png' },
    ];
    const stored = node('a', {
      path: 'Vevavies/Foo/a.png',
      trashPath: '.ambrel/trash/a/a.png',
      currentRevisionId: 'current',
      revisions,
    });
    const manifest = read({ schema: 'ambrel.vevavi.v1', nodes: [stored] });
    expect(manifest.schema).toBe('ambrel.vevavi.v2');
    expect(manifest.nodes[0]!.path).toBe('a.png');
    expect(manifest.nodes[0]!.revisions!.map((revision) => revision.locator)).toEqual(['old.png', 'a.png', 'a.png']);

    // Without currentRevisionId nothing ties "Elsewhere/a.png" to the node's file, so the whole
    // manifest is refused.
    const lost = { ...stored, currentRevisionId: undefined };
    expect(() => read({ schema: 'ambrel.vevavi.v1', nodes: [lost] })).toThrow(
      'Vevavi manifest workspace Revision locator is invalid',
    );
    // "Vevavies/Foot" begins with the same letters as "Vevavies/Foo", so the comparison has to
    // respect the end of the folder name.
    expect(() => read({ schema: 'ambrel.vevavi.v1', nodes: [node('a', { path: 'Vevavies/Foot/a.png' })] })).toThrow(
      'Vevavi manifest Node file is outside the Vevavi directory',
    );
  });

  it('lets a new node have the path that a trashed one left', () => {
    // Two nodes with one path are otherwise refused as duplicates, as a case below shows.
    const trashed = node('a', { path: 'a.md', trashPath: '.ambrel/trash/a.md', trashedAt: '2026-01-01T00:00:00.000Z' });
    expect(read({ nodes: [trashed, node('b', { path: 'a.md' })] }).nodes).toHaveLength(2);
  });

  // JSON writes NaN and Infinity as null, so refusing a null coordinate covers those as well.
  // Workspace and managed locators are checked as paths, unlike the asset locator that passes
  // above. The trash path with ".." starts in the right folder but leaves it again.
  it.each<[object, string]>([
    [{ title: 1 }, 'Vevavi manifest format is invalid'],
    [{ nodes: [node('')] }, 'Vevavi manifest contains an invalid Node'],
    [{ nodes: [node('a', { frame: { ...frame, x: null } })] }, 'Vevavi manifest contains an invalid Node'],
    [{ nodes: [node('a', { path: '../a.png' })] }, 'Vevavi relative path is invalid'],
    [
      { nodes: [node('a', { path: 'a' }), node('b', { path: 'a' })] },
      'Vevavi manifest contains a duplicated Node file',
    ],
    [{ nodes: [node('a', { trashPath: 'a.png' })] }, 'Vevavi manifest Trash file location is invalid'],
    [{ nodes: [node('a', { trashPath: '.ambrel/trash/../a' })] }, 'Project relative path is invalid'],
    [{ nodes: [node('a'), node('a')] }, 'Vevavi manifest contains a duplicated Node'],
    [
      { nodes: [node('a', { revisions: [{ availability: 'workspace', locator: '../a' }] })] },
      'Vevavi relative path is invalid',
    ],
    [
      { nodes: [node('a', { revisions: [{ availability: 'managed', locator: '/etc/passwd' }] })] },
      'Project relative path is invalid',
    ],
    [{ nodes: [node('a')], edges: [{ source: 'a', target: 'b' }] }, 'Vevavi manifest contains a dangling relation'],
  ])('is refused with %j', (members, message) => {
    expect(() => read(members)).toThrow(message);
  });

  it('is found on disk, and foreign folders are left alone', () => {
    // There is no Vevavies folder yet, and that gives an empty list instead of an error.
    expect(discoverPortableVevaviManifests(projectRoot, 'project')).toEqual([]);
    // Written before a, so the order expected at the end is not that of creation.
    put('Vevavies/b');
    put('Vevavies/a');
    put('Vevavies/other project', { projectId: 'other' });
    // A manifest that cannot be accepted is passed over and must not stop the search for the
    // others.
    put('Vevavies/damaged', { nodes: [{}] });
    // Works without the recursive option because the canvases above have already created Vevavies.
    mkdirSync(join(projectRoot, 'Vevavies/empty'));
    writeTextAtomic(join(projectRoot, 'Vevavies/file'), '');
    // Leads to a valid canvas, which would be listed twice if links were followed.
    symlinkSync(join(projectRoot, 'Vevavies/a'), join(projectRoot, 'Vevavies/link'));
    const found = discoverPortableVevaviManifests(projectRoot, 'project');
    expect(found.map(({ directory }) => directory)).toEqual(['Vevavies/a', 'Vevavies/b']);
  });
});

it('keeps transcripts by canvas, node and conversation', () => {
  const locate = projectSessionTranscriptRelativeLocator;
  expect(locate({ sessionId: 's', vevaviId: 'c', scope: 'vevavi' })).toBe(
    '.ambrel/sessions/canvases/c/sessions/s/transcript.jsonl',
  );
  // The node adds a level of its own, so session s of the canvas and session s of a node get
  // different files.
  expect(locate({ sessionId: 's', vevaviId: 'c', scope: 'node', boundNodeId: 'n' })).toBe(
    '.ambrel/sessions/canvases/c/nodes/n/sessions/s/transcript.jsonl',
  );
});
