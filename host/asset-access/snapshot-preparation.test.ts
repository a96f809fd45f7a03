/*
 * Checks what a page gets to see of a snapshot or delta: tokens and excerpts in place of paths,
 * and nothing at all without a session in front. Real files lie in a temporary folder, and a fake
 * runtime describes them from a map. A test can alter that map, delete a file, or use a hook to
 * act just before the runtime answers. Preparation changes the objects in place, so most checks
 * read the very items that went in.
 */
import { rmSync, writeFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../../platform/temporary-folder.js';
import type { AppSnapshot, AppSnapshotDelta } from '../../shared/contracts/application.js';
import type { ArtifactItem } from '../../shared/contracts/assets.js';
import type { VevaviNode } from '../../shared/contracts/vevavi.js';
import type { VevaviChange } from '../../shared/contracts/vevavi-document.js';
import { card, openAssetAccess } from './testing/fake-asset-runtime.js';

/**
 * The PNG signature, with a text behind it. It needs 'latin1' to keep one byte for each character;
 * UTF-8 would make two of the first.
 */
const picture = Buffer.from('\x89PNG\r\n\x1a\n picture', 'latin1');

/**
 * Leaving out the id means 'session', and so would an explicit undefined; only a falsy string
 * leaves `activeSession` out.
 */
function snapshotOf(nodes: VevaviNode[], trash: VevaviNode[] = [], sessionId: string | undefined = 'session') {
  return { activeVevavi: { nodes, trash }, ...(sessionId && { activeSession: { id: sessionId } }) } as AppSnapshot;
}

const documentDelta = (...changes: VevaviChange[]) =>
  ({ domain: 'vevavi.document', value: { changes } }) as AppSnapshotDelta;

const earlierVersion = (item: ArtifactItem) => ({ item }) as NonNullable<ArtifactItem['versionHistory']>[number];

test('a page gets tokens in place of paths', async () => {
  const folder = temporaryFolder();
  const { snapshots, addFile, queries, registry, grants } = openAssetAccess(folder);
  const [shown, earlier, trashed] = ['shown.png', 'earlier.png', 'trashed.png'].map((name) =>
    addFile(name, 'image', picture),
  ) as [ArtifactItem, ArtifactItem, ArtifactItem];
  // `earlier` is also in the history of a trashed card, as a copy, to show that the same file is
  // treated differently there.
  shown.versionHistory = [earlierVersion(earlier)];
  trashed.versionHistory = [earlierVersion({ ...earlier })];
  // The card itself carries paths as well, not only its items. The second card shows a copy of the
  // same item.
  const nodes = [card('one', [shown], { localPath: folder, previewUrl: folder }), card('two', [{ ...shown }])];
  const snapshot = snapshotOf(nodes, [card('gone', [trashed])]);

  expect(await snapshots.prepareSnapshot(snapshot)).toBe(snapshot);
  expect(JSON.stringify(snapshot)).not.toMatch(new RegExp(`${folder}|forged|projectFile`));
  expect(queries).toHaveLength(3); // each file once, however many cards show it

  // These characters pass through encodeURIComponent unchanged, so the last part of the address is
  // the token itself and can be claimed below.
  const visible = { previewUrl: expect.stringMatching(/^ambrel-asset:\/\/preview\/[\w-]{43}$/) };
  const saveable = { ...visible, exportToken: expect.any(String), downloadable: true };
  expect([shown, earlier, nodes[1]!.data.items![0]]).toEqual(Array(3).fill(expect.objectContaining(saveable)));
  expect(trashed).toMatchObject(visible);
  // What lies in the trash can be looked at but not saved, and its earlier versions are not even
  // shown.
  expect(trashed).not.toHaveProperty('exportToken');
  expect(trashed.versionHistory![0]!.item).not.toHaveProperty('previewUrl');
  const token = shown.previewUrl!.split('/').at(-1)!;
  const claim = registry.claim({ ...grants.activeGrantAudience(), purpose: 'preview', token });
  expect(claim.target.itemId).toBe(shown.id);

  // A new copy of the item, in a later snapshot of the same session, has to get the address that
  // the page already knows.
  const again = snapshotOf([card('one', [{ ...shown }])]);
  await snapshots.prepareSnapshot(again);
  expect(again.activeVevavi!.nodes[0]!.data.items![0]).toMatchObject({ previewUrl: shown.previewUrl });
});

test('without a session in front, nothing can be seen, and still no path gets out', async () => {
  const folder = temporaryFolder();
  const { snapshots, addFile, registry, grants } = openAssetAccess(folder);
  const item = addFile('picture.png', 'image', picture);
  // This first snapshot puts the session in front and issues grants, so that there is something to
  // lose.
  await snapshots.prepareSnapshot(snapshotOf([card('one', [{ ...item }])]));

  const unseen = snapshotOf([card('one', [{ ...item }])], [card('two', [{ ...item }], { localPath: folder })], '');
  await snapshots.prepareSnapshot(unseen);
  expect(JSON.stringify(unseen)).not.toMatch(new RegExp(`${folder}|preview`));
  // Zero means that no grant of the first snapshot outlived the change.
  expect(registry.revokeAll()).toBe(0);
  expect(grants.activeAssetGrantSessionId).toBeUndefined();

  // A document delta names no session, so it depends on the one in front, and there is none.
  const delta = documentDelta({ type: 'node.upsert', node: card('three', [{ ...item }]) });
  await snapshots.prepareSnapshotDelta(delta);
  expect(JSON.stringify(delta)).not.toMatch(new RegExp(`${folder}|preview`));
});

test('every delta that carries cards is prepared', async () => {
  const folder = temporaryFolder();
  const { snapshots, addFile } = openAssetAccess(folder);
  const item = addFile('picture.png', 'image', picture);
  // Each call makes a new copy, since preparing one delta strips the paths that the next one
  // needs.
  const node = () => card('one', [{ ...item }]);
  const workspace = () => snapshotOf([node()], [node()]);
  const replace = { type: 'replace', value: workspace() };
  const replaced = { type: 'document.replaced', nodes: [node()], trash: [node()] } as VevaviChange;
  for (const delta of [
    { domain: 'workspace.active', value: workspace() },
    { domain: 'workspace.active.delta', value: { changes: [replace] } },
    documentDelta({ type: 'nodes.removed', nodeIds: ['two'] }, { type: 'node.upsert', node: node() }, replaced),
  ]) {
    // Splitting gives one part more than there are matches. The last delta has three cards, so
    // `cards` is 3: three addresses make 4 parts, and two export tokens make 3.
    const cards = JSON.stringify(delta).split(folder).length - 1;
    await snapshots.prepareSnapshotDelta(delta as AppSnapshotDelta);
    const text = JSON.stringify(delta);
    expect(text).not.toContain(folder);
    expect(text.split('ambrel-asset://preview/')).toHaveLength(cards + 1);
    expect(text.split('exportToken').length).toBeLessThan(cards + 1); // the trash has none
  }
});

test('what cannot be read stays visible, without a preview', async () => {
  const { snapshots, addFile, files } = openAssetAccess(temporaryFolder());
  const [unknown, mistaken, code, good] = [
    addFile('a.png', 'image', picture),
    addFile('b.png', 'image', picture),
    addFile('c.md', 'file', '# Text'),
    addFile('d.png', 'image', picture),
  ];
  // Four cases: no description of the file, the description of another file, a file that is gone
  // though still described, and one in order. The third stays downloadable, because only its
  // excerpt needed the content.
  files.delete(unknown.id);
  files.set(mistaken.id, files.get(good.id)!);
  rmSync(code.localPath);
  await snapshots.prepareSnapshot(snapshotOf([card('all', [unknown, mistaken, code, good])]));
  expect([unknown, mistaken, code, good].map((item) => [item.name, item.downloadable, 'previewText' in item])).toEqual([
    ['a.png', undefined, false],
    ['b.png', undefined, false],
    ['c.md', true, false],
    ['d.png', true, false],
  ]);
});

// The HTML row has 6 bytes of tag and 2 for each 'é': of 16,384 bytes, 16,378 are left, which is
// 8,189 letters. At over 4 MiB it is still read, while a JSON file of 2 MiB and one byte is not. A
// NUL byte means no text, and the bytes of the Chinese row are not valid UTF-8, so another
// encoding has to be found.
test.each([
  ['notes.md', 'file', 'one\r\ntwo\rthree', 'one\ntwo\nthree'],
  ['page.html', 'html', `<html>${'é'.repeat(2 ** 21)}`, `<html>${'é'.repeat(8_189)}`],
  ['large.json', 'file', ' '.repeat(2 ** 21 + 1), undefined],
  ['program.py', 'file', 'a\0b', undefined],
  ['chinese.py', 'file', Buffer.from('# \xb2\xe8', 'latin1'), '# 茶'],
  ['letter.txt', 'file', 'Dear', 'Dear'],
  ['letter.rtf', 'file', 'Dear', undefined],
] as const)('shows the beginning of %s if it is a text', async (name, kind, content, excerpt) => {
  const { snapshots, addFile } = openAssetAccess(temporaryFolder());
  const item = addFile(name, kind, content);
  // Kept now, because preparation takes the path off the item.
  const { localPath } = item;
  await snapshots.prepareSnapshot(snapshotOf([card('one', [item])]));
  expect(item.previewText).toBe(excerpt);

  // Known by its content: the file is not read again.
  writeFileSync(localPath, 'changed');
  await snapshots.prepareSnapshot(snapshotOf([card('one', [item])]));
  expect(item.previewText).toBe(excerpt);
});

test('the text of a card stands for its file only if it is the same', async () => {
  const { snapshots, addFile } = openAssetAccess(temporaryFolder());
  const [same, other] = [addFile('same.md', 'file', 'One\r\ntwo'), addFile('other.md', 'file', 'Three')];
  // Nothing but the card can tell what was in it.
  rmSync(same.localPath);
  // The first description has the hash of its file and is used instead of it, with its line ends
  // made uniform. The second differs, so the file is read and 'Three' wins over the summary.
  const cards = [
    card('same', [same], { description: 'One\r\ntwo' }),
    card('other', [other], { description: 'Three, in short' }),
  ];
  await snapshots.prepareSnapshot(snapshotOf(cards));
  expect([same.previewText, other.previewText]).toEqual(['One\ntwo', 'Three']);
});

test.each([
  ['image', 0, false],
  ['image', 300 * 1024 ** 2, false],
  ['video', 4 * 1024 ** 3, true],
  ['file', 10, false],
] as const)('a preview of %s with %d bytes: %s', async (kind, totalBytes, isExpected) => {
  const { snapshots, addFile, files } = openAssetAccess(temporaryFolder());
  const item = addFile('file.bin', kind, '');
  // Only the described size changes; the file on disk stays empty. An image needs some bytes and
  // may not be too large, a video of 4 GiB is fine, and other files get no preview address at any
  // size.
  files.set(item.id, { ...files.get(item.id)!, totalBytes });
  await snapshots.prepareSnapshot(snapshotOf([card('one', [item])]));
  expect([item.downloadable, item.previewUrl !== undefined]).toEqual([true, isExpected]);
});

test('a session that leaves the front while its cards are prepared gets no more grants', async () => {
  const { snapshots, addFile, hooks, grants, registry } = openAssetAccess(temporaryFolder());
  const item = addFile('picture.png', 'image', picture);
  // The session changes after the question has been sent, so the answer arrives under a generation
  // that is over.
  hooks.beforeAnswer = async () => void grants.rotateAssetGrantGeneration('other');
  await snapshots.prepareSnapshot(snapshotOf([card('one', [item])]));
  expect(item).not.toHaveProperty('exportToken');
  // Nothing was issued for either session.
  expect(registry.revokeAll()).toBe(0);
});

test('snapshots are prepared in their order, and a failed one holds up nobody', async () => {
  const { snapshots, addFile, hooks, grants } = openAssetAccess(temporaryFolder());
  const items = Array.from({ length: 1_600 }, (_, number) => addFile(`${number}.png`, 'image', picture));
  let [asking, mostAsking] = [0, 0];
  // Counts how many questions are open at once. Waiting for setImmediate keeps those of one batch
  // open together.
  hooks.beforeAnswer = async () => {
    asking += 1;
    mostAsking = Math.max(mostAsking, asking);
    await new Promise(setImmediate);
    asking -= 1;
  };
  // Taking null apart throws inside the queued work, so only this promise rejects.
  const broken = snapshots.prepareSnapshot(null as unknown as AppSnapshot);
  // Runs before the second snapshot starts, so 'next' cannot be in front yet.
  const first = snapshots.prepareSnapshot(snapshotOf([card('one', items)])).then(() => {
    expect(grants.activeAssetGrantSessionId).toBe('session');
  });
  const second = snapshots.prepareSnapshot(snapshotOf([], [], 'next'));
  await expect(broken).rejects.toThrow();
  await Promise.all([first, second]);
  expect(grants.activeAssetGrantSessionId).toBe('next');
  // The 1,600 questions go out in batches of 500, 500, 500 and 100. The second leaves while the
  // first is open, the third only once the first is answered, so two full batches are the peak.
  expect(mostAsking).toBe(1_000);
});
