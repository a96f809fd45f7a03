/*
 * Checks that an import of several files succeeds or fails as a whole, and that importing the same
 * bytes again adds cards but no stored versions. Each test opens a canvas beside three written
 * files; choose() inspects them as they are at that moment, and add() imports the result inside
 * withCopiesAhead. The order matters: a file has to be spoiled after choose() and before add(), or
 * nothing would differ between choosing and importing.
 */
import { randomUUID } from 'node:crypto';
import { readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { inspectRuntimeAssetFile } from '../project-folder/asset-file-guards.js';
import { withCopiesAhead } from '../project-folder/copies-ahead.js';
import { openCanvases } from './canvases-fixture.js';

const names = ['boat.png', 'fox.png', 'jar.png'];

function openImport() {
  const { services, folder, database, open } = openCanvases();
  const film = open('Film');
  const { sessionId, projectRoot } = film;
  const files = names.map((name) => join(folder, name));
  // The path is part of the content, so the three files differ in their bytes and count as three
  // versions.
  for (const file of files) writeFileSync(file, `pixels of ${file}`);
  const choose = () =>
    files.map((localPath, index) => {
      return {
        id: randomUUID(),
        name: names[index]!,
        kind: 'image' as const,
        localPath,
        ...inspectRuntimeAssetFile(localPath),
      };
    });
  const add = (assets: ReturnType<typeof choose>) =>
    withCopiesAhead({ files, projectRoot }, () =>
      services.vevaviNodeCreations.addImportedAssetsWithResult({ sessionId, assets }),
    );
  const count = (table: string) => database.prepare(`SELECT count(*) FROM ${table}`).pluck().get();
  const listed = () => count('asset_fabric_versions');
  return { services, film, files, choose, add, count, listed };
}

it.each([
  ['has changed since it was chosen', (file: string) => writeFileSync(file, 'other pixels')],
  ['is gone', (file: string) => rmSync(file)],
])('imports no file when one of them %s', async (_, spoil) => {
  const { film, files, choose, add, count, listed } = openImport();
  const before = film.files();
  const assets = choose();
  // The middle file is spoiled, so an intact file stands on either side of it and neither may
  // leave a trace.
  spoil(files[1]!);
  await expect(add(assets)).rejects.toThrow();
  expect([film.titles(), film.files()]).toEqual([[], before]);
  expect([listed(), count('artifact_versions'), count('node_revisions')]).toEqual([0, 0, 0]);
  const kept = readdirSync(film.projectRoot, { recursive: true, encoding: 'utf8' });
  expect(kept.filter((path) => path.endsWith('.png'))).toEqual([]);
});

it('imports files in one step of undo, and lists each once however often it comes', async () => {
  const { services, film, files, choose, add, listed } = openImport();
  await add(choose());
  // The same bytes come with new ids: the cards grow from 3 to 6, while the listed versions stay
  // at 3.
  await add(choose());
  expect(film.read().nodes).toHaveLength(6);
  expect(listed()).toBe(3);
  for (const { data } of film.read().nodes) {
    const [item] = data.items ?? [];
    expect(readFileSync(item!.localPath!, 'utf8')).toBe(`pixels of ${files[names.indexOf(item!.name)]}`);
  }
  // One undo takes back the whole second import, so 6 - 3 = 3 cards remain.
  services.vevaviRevisions.restoreLatest(film.vevaviId, 'undo');
  expect(film.read().nodes).toHaveLength(3);
});
