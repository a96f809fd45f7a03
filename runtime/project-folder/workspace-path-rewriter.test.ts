/*
 * Feeds stored JSON through the rewriter for one folder move and checks which strings change. The
 * platform is passed in, so the rules of Linux and Windows are both tested on any machine.
 */
import { expect, it } from 'vitest';
import { rewriteVevaviDirectoryJson, type WorkspaceVevaviPathRewrite } from './workspace-path-rewriter.js';

const move: WorkspaceVevaviPathRewrite = {
  sourceDirectory: 'Vevavies/Poster',
  targetDirectory: 'Vevavies/Banner',
  sourceRoot: '/project/Vevavies/Poster',
  targetRoot: '/project/Vevavies/Banner',
};

function rewrite(value: unknown): unknown {
  return JSON.parse(rewriteVevaviDirectoryJson(JSON.stringify(value), move, 'linux'));
}

it('changes the paths into the moved folder, at any depth', () => {
  // The name ..a.png begins with two dots but does not lead out of the folder, so it must move
  // too. The string in dataJson is parsed as JSON of its own and loses its spaces.
  expect(
    rewrite({
      items: [
        { localPath: '/project/Vevavies/Poster/..a.png', projectFile: { projectRelativePath: 'Vevavies/Poster' } },
      ],
      dataJson: '{ "runtimeLocator": "/project/Vevavies/Poster" }',
    }),
  ).toEqual({
    items: [{ localPath: '/project/Vevavies/Banner/..a.png', projectFile: { projectRelativePath: 'Vevavies/Banner' } }],
    dataJson: '{"runtimeLocator":"/project/Vevavies/Banner"}',
  });
});

it('leaves everything else as it is', () => {
  // Each member fails one condition: a name that holds no path, a folder that only begins alike, a
  // relative path where an absolute one belongs, an array, whose elements have indexes as keys,
  // and a path that climbs out again.
  const other = {
    caption: 'see /project/Vevavies/Poster/a.png',
    localPath: '/project/Vevavies/Poster 2/a.png',
    absolutePath: 'Vevavies/Poster/a.png',
    relativePath: ['Vevavies/Poster/a.png'],
    projectRelativePath: 'vevavies/poster/a.png',
    dataJson: 'not { JSON',
    nested: [{ localPath: '/project/Vevavies/Poster/../a.png', size: 1.5, missing: null }],
  };
  expect(rewrite(other)).toEqual(other);
  expect(rewriteVevaviDirectoryJson('{ "b": 1,\n "a": 2 }', move)).toBe('{"b":1,"a":2}');
  // Broken JSON is tolerated only inside dataJson; at the top level the error reaches the caller.
  expect(() => rewriteVevaviDirectoryJson('{', move)).toThrow();
});

it('ignores letter case on Windows', () => {
  const windowsMove = {
    ...move,
    sourceRoot: 'C:\\Project\\Vevavies\\Poster',
    targetRoot: 'C:\\Project\\Vevavies\\Banner',
  };
  const json = JSON.stringify({
    localPath: 'c:\\project\\vevavies\\POSTER\\A.png',
    relativePath: 'vevavies\\poster\\A.png',
  });
  // The relative path is compared with forward slashes and keeps them: the 15 characters of the
  // old folder are replaced, and /A.png is appended.
  expect(JSON.parse(rewriteVevaviDirectoryJson(json, windowsMove, 'win32'))).toEqual({
    localPath: 'C:\\Project\\Vevavies\\Banner\\A.png',
    relativePath: 'Vevavies/Banner/A.png',
  });
});
