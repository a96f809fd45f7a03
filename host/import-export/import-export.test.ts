/*
 * Runs the import and export classes on real files in a temporary folder, while the runtime, the
 * dialogs and the window are fakes. openFiles builds them around one grant session, so a test that
 * rotates the generation plays a user who opens another canvas. The dialogs answer as if cancelled
 * until a test mocks a choice, and what would reach the runtime collects in one list in the order
 * it was sent. Steps within a test build on the files, tokens and commands that earlier steps
 * left, so they cannot be reordered freely.
 */
import { execFileSync } from 'node:child_process';
import {
  chmodSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import { expect, test, vi } from 'vitest';
import type { OpenDialogOptions, SaveDialogOptions, ShellWindow } from '../../packages/desktop-shell/index.js';
import { temporaryFolder } from '../../platform/temporary-folder.js';
import type { LocalAssetImport } from '../../shared/contracts/assets.js';
import type { RuntimeCommand } from '../../shared/contracts/runtime-commands.js';
import { runtimeCommandCompleted } from '../../shared/contracts/runtime-messages.js';
import type { RuntimeLink } from '../asset-access/runtime-link.js';
import { openAssetAccess } from '../asset-access/testing/fake-asset-runtime.js';
import { PictureCopies } from '../previews/picture-copies.js';
import type { WindowAccess } from '../windows/desktop-window-manager.js';
import { ArtifactExport } from './artifact-export.js';
import { artifactExportFileName } from './artifact-export-file-name.js';
import { AssetImport } from './asset-import.js';
import { CopiesUnderWay } from './copies-under-way.js';
import { addLocalAssets } from './local-asset-inspection.js';
import { importedSkillName, SkillIntakeImporter } from './skill-intake-importer.js';
import { VevaviTransferFiles } from './vevavi-transfer-files.js';

/**
 * Gives a test its folders, fakes and the classes under test, which share the same grants, dialogs
 * and runtime. A change that a test makes to one of these is therefore seen by all of the classes.
 */
function openFiles() {
  const root = temporaryFolder();
  const folder = (name: string) => {
    const path = join(root, name);
    mkdirSync(path, { recursive: true });
    return path;
  };
  const access = openAssetAccess(folder('store'));
  // Makes "session" the active session. Without this the calls that name it would be refused, as
  // those that name "another" are.
  access.grants.rotateAssetGrantGeneration('session');
  // Holds the commands in the order of sending. Tests count them to show that a refused action
  // sent nothing.
  const sent: RuntimeCommand[] = [];
  // The runtime answers queries with this same object, so a test can change its nodes between two
  // exports. The colon in the title shows how characters that do not suit a file name are
  // replaced.
  const exported = { title: 'Spring: tea', nodes: [] as unknown[], edges: [] };
  const runtime = {
    async invoke(command: RuntimeCommand) {
      sent.push(command);
      return runtimeCommandCompleted(command.type, { nodeIds: ['new'] });
    },
    query: async () => exported,
  } as unknown as RuntimeLink;
  /** What the user chooses in the next dialog. */
  const dialogs = {
    open: vi.fn(async (_: OpenDialogOptions): Promise<string[]> => []),
    save: vi.fn(async (_: SaveDialogOptions): Promise<string | undefined> => undefined),
    showError: async () => {},
  };
  // Takes the count from each push to the page and ignores the channel, which leaves the progress
  // that the user would see.
  const leftCounts: unknown[] = [];
  const page = { push: (_channel: string, count: unknown) => void leftCounts.push(count) };
  const window = { page } as unknown as ShellWindow;
  const windows = { locale: 'en-US', mainWindow: window } as unknown as WindowAccess;
  const { grants, registry, resolver: descriptors } = access;
  const action = { getRuntime: () => runtime, windows, dialogs, grants, copies: new CopiesUnderWay() };
  const roots = { scratchRoot: folder('scratch'), downloadsFolder: folder('Downloads'), applicationDataRoot: root };
  // Puts a file into the fake store and issues an export token for the generation that is current
  // at this moment. A test that rotates the generation first would get a token for the new one.
  const addExport = (name: string, content: string) => {
    const { id, assetRef } = access.addFile(name, 'image', content);
    const grant = grants.issueAssetGrant(access.files.get(id)!, 'export', grants.assetGrantGeneration);
    return { id, versionId: assetRef!.versionId, token: grant!.token };
  };
  return {
    root,
    folder,
    ...roots,
    access,
    grants,
    runtime,
    sent,
    leftCounts,
    exported,
    dialogs,
    window,
    addExport,
    assets: new AssetImport({ ...action, ...roots, pictureCopies: new PictureCopies(folder('picture-copies')) }),
    transfers: new VevaviTransferFiles({ ...action, ...roots }),
    exports: new ArtifactExport({ ...action, registry, descriptors, ...roots }),
    skills: new SkillIntakeImporter({ ...action, getArtifactRoot: () => root }),
  };
}

const here = { x: 10, y: 20 };

test('dropped files and those in dropped folders are imported once each, without what links lead to', async () => {
  const { assets, folder, sent } = openFiles();
  const pictures = folder('Pictures');
  const png = await sharp({ create: { width: 4, height: 3, channels: 3, background: 'teal' } })
    .png()
    .toBuffer();
  writeFileSync(join(pictures, 'Teal.PNG'), png);
  writeFileSync(join(folder('Pictures/more'), 'notes.txt'), 'Notes');
  writeFileSync(join(pictures, '.DS_Store'), 'hidden');
  writeFileSync(join(folder('Pictures/.git'), 'HEAD'), 'hidden');
  // A link inside a dropped folder. It must not turn up among the assets, although it leads to a
  // readable file.
  symlinkSync('/etc/hosts', join(pictures, 'hosts'));
  symlinkSync(pictures, join(folder('elsewhere'), 'link'));

  // Only the middle of this path is a link, so lstat still sees a regular file at its end. The
  // real path is the one already found through the first folder, and the set in
  // collectImportedAssetFiles keeps it once.
  const again = join(folder('elsewhere'), 'link', 'Teal.PNG');
  await assets.importDroppedAssets('session', [pictures, again], here);
  const [command] = sent as Extract<RuntimeCommand, { type: 'asset.addMany' }>[];
  expect(command).toMatchObject({ type: 'asset.addMany', sessionId: 'session', position: here });
  // Sorted here because this step checks which files came, not their order. The local path is
  // compared with a resolved one, so the temporary folder must not itself lie behind a link.
  expect(command!.assets.toSorted((a, b) => a.name.localeCompare(b.name))).toMatchObject([
    { name: 'notes.txt', kind: 'file', size: 5 },
    { name: 'Teal.PNG', kind: 'image', width: 4, height: 3, localPath: join(pictures, 'Teal.PNG') },
  ]);

  const board = folder('board');
  // Written in an order that is neither alphabetical nor numeric. Plain text order would give 1,
  // 10, 2, whereas the numeric collator gives 1, 2, 10.
  for (const name of ['10.txt', '2.txt', '1.txt']) writeFileSync(join(board, name), name);
  await assets.importDroppedAssets('session', [board], here);
  const [, ordered] = sent as Extract<RuntimeCommand, { type: 'asset.addMany' }>[];
  expect(ordered!.assets.map(({ name }) => name)).toEqual(['1.txt', '2.txt', '10.txt']);

  const many = folder('many');
  // One more than the limit of 1,000, so the walk through the folder stops with a refusal at the
  // last file.
  for (let index = 0; index < 1_001; index += 1) writeFileSync(join(many, `${index}`), 'x');
  await expect(assets.importDroppedAssets('session', [many], here)).rejects.toThrow('at most 1000 files');
  // A link that is dropped by itself is neither file nor folder to lstat. Nothing is collected,
  // and the empty result is refused instead of being sent.
  const onlyLink = [join(pictures, 'hosts')];
  await expect(assets.importDroppedAssets('session', onlyLink, here)).rejects.toThrow('No regular files');
  // This folder would also be refused for its number of files. That the position is named here,
  // and the session below, shows that both are checked before the files are counted.
  await expect(assets.importDroppedAssets('session', [many], { x: '1', y: 2 })).rejects.toThrow('Drop position');
  await expect(assets.importDroppedAssets('another', [many], here)).rejects.toThrow('not the active Session');
  expect(sent).toHaveLength(2);
});

test('a file that cannot be read keeps back no other, and is named', async () => {
  const { folder, runtime } = openFiles();
  const card = folder('card');
  // The missing file stands in the middle, so a result that slipped into the wrong place would
  // show.
  const paths = ['1.txt', 'lost.txt', '2.txt'].map((name) => join(card, name));
  for (const path of [paths[0]!, paths[2]!]) writeFileSync(path, 'Notes');
  const added = vi.fn((assets: LocalAssetImport[]) => runtime.invoke({ type: 'asset.addMany', sessionId: '', assets }));
  expect(await addLocalAssets(paths, added)).toMatchObject({ nodeIds: ['new'], unreadNames: ['lost.txt'] });
  // Two files are inspected at once and may finish in any order. Each result is stored at the
  // index of its path, which keeps the order of the choice.
  expect(added.mock.calls[0]![0].map(({ name }) => name)).toEqual(['1.txt', '2.txt']);
  // With no readable file left, the error of the first failure is thrown as it is and the add
  // function is not called, so its count stays at one.
  await expect(addLocalAssets([paths[1]!], added)).rejects.toThrow('ENOENT');
  expect(added).toHaveBeenCalledTimes(1);
});

test('files that the user chooses go where the page asked, unless another session has come meanwhile', async () => {
  const { assets, root, sent, leftCounts, dialogs, grants } = openFiles();
  const song = join(root, 'song.mp3');
  writeFileSync(song, 'la');
  // The dialog still answers with an empty list here, which stands for a cancelled choice and
  // gives null, not an error.
  expect(await assets.selectAssets({ sessionId: 'session' })).toBeNull();

  dialogs.open.mockResolvedValue([song]);
  // The source node is named twice on purpose: the command below must carry it once.
  await assets.selectAssets({ sessionId: 'session', sourceNodeIds: ['a', 'a'], position: here });
  await assets.selectAssets({ sessionId: 'session', destination: 'library' });
  expect(leftCounts).toEqual([1, 1]);
  const song1 = [expect.objectContaining({ name: 'song.mp3', kind: 'audio' })];
  const command = { type: 'asset.addMany', sessionId: 'session', assets: song1 };
  // The first call named no destination and gets "vevavi". The second goes to the library and
  // carries neither position nor source nodes.
  expect(sent).toEqual([
    { ...command, destination: 'vevavi', position: here, sourceNodeIds: ['a'] },
    { ...command, destination: 'library' },
  ]);

  // They come to the library in parts, so that the user sees how far it is, and stand there as they were chosen.
  const songs = Array.from({ length: 45 }, (_, index) => join(root, `${index}.mp3`));
  for (const path of songs) writeFileSync(path, path);
  dialogs.open.mockResolvedValue(songs);
  await assets.selectAssets({ sessionId: 'session', destination: 'library' });
  // The count is pushed before each part and tells how many files are left. With parts of 20, 45
  // files give 45, then 25, then 5.
  expect(leftCounts.slice(2)).toEqual([45, 25, 5]);
  // Takes the three parts out of the list again, so that the count at the end of the test still
  // starts from two.
  const parts = sent.splice(2) as { assets: { localPath: string }[] }[];
  // The parts together hold the files from last to first, across the borders between parts as well
  // as inside them.
  expect(parts.flatMap((part) => part.assets.map(({ localPath }) => localPath))).toEqual(songs.toReversed());

  dialogs.open.mockResolvedValue([song]);
  // Each input breaks one rule: an unknown destination, a position or source nodes for the
  // library, a coordinate that is not a number, and an empty node id.
  for (const input of [
    { destination: 'trash' },
    { destination: 'library', position: here },
    { destination: 'library', sourceNodeIds: ['a'] },
    { position: { x: Number.NaN, y: 0 } },
    { sourceNodeIds: [''] },
  ]) {
    await expect(assets.selectAssets({ sessionId: 'session', ...input })).rejects.toThrow(/import|source node/);
  }
  // The session changes while the dialog is open. The chosen files then belong to no canvas that
  // the page asked for, so the import is refused.
  dialogs.open.mockImplementation(async () => {
    grants.rotateAssetGrantGeneration('another');
    return [song];
  });
  await expect(assets.selectAssets({ sessionId: 'session' })).rejects.toThrow('changed during asset selection');
  expect(sent).toHaveLength(2);
});

test('dropped files reach their canvas although the user has opened another while they were read', async () => {
  const { assets, root, sent, grants } = openFiles();
  writeFileSync(join(root, 'film.mp4'), 'frames');
  // Not awaited, so that the rotation below happens while the import is still running. The session
  // was active when the call began, and that decides: the command still names it.
  const importing = assets.importDroppedAssets('session', [join(root, 'film.mp4')], here);
  grants.rotateAssetGrantGeneration('another');
  await importing;
  expect(sent).toMatchObject([{ type: 'asset.addMany', sessionId: 'session', position: here }]);
});

test('a picture that a page has drawn is imported, and nothing else that it may send', async () => {
  const { assets, sent, scratchRoot } = openFiles();
  const png = await sharp({ create: { width: 5, height: 5, channels: 4, background: 'red' } })
    .png()
    .toBuffer();
  const dataUrl = `data:image/png;base64,${png.toString('base64')}`;
  const drawn = { sessionId: 'session', name: ' Mask: sky ', dataUrl, sourceNodeIds: ['a'] };
  await assets.importGeneratedImage(drawn);
  // The name is trimmed, its colon becomes a hyphen and the extension is added, so " Mask: sky "
  // arrives as "Mask- sky.png".
  expect(sent).toMatchObject([{ assets: [{ name: 'Mask- sky.png', kind: 'image', width: 5 }], sourceNodeIds: ['a'] }]);
  // The drawn picture passes through a file in this folder, which must be gone once the import has
  // ended.
  expect(readdirSync(join(scratchRoot, 'managed-imports'))).toEqual([]);

  // Each case changes one field of a valid request. The line break is skipped by the base64
  // decoder, so encoding again gives a different text. The "gif" address has intact data but the
  // wrong prefix, and the SVG is proper base64 without the PNG signature. The long text exceeds
  // the limit of 27,962,091 characters and is refused before anything is decoded.
  for (const [change, refusal] of [
    [{ dataUrl: `${dataUrl}\n` }, 'standard PNG data URL'],
    [{ dataUrl: dataUrl.replace('png', 'gif') }, 'standard PNG data URL'],
    [{ dataUrl: `data:image/png;base64,${Buffer.from('<svg/>').toString('base64')}` }, 'PNG data is invalid'],
    [{ dataUrl: 'x'.repeat(28_000_000) }, '20 MiB limit'],
    [{ name: ' ' }, 'name is invalid'],
    [{ sourceNodeIds: 'a' }, 'source node is invalid'],
  ] as const) {
    await expect(assets.importGeneratedImage({ ...drawn, ...change })).rejects.toThrow(refusal);
  }
});

test('a file is saved where the user wants it, and the folder is offered again', async () => {
  const { exports, dialogs, addExport, folder, root, downloadsFolder } = openFiles();
  const { token } = addExport('ambrel-1.png', 'first');
  // Cancelling gives false and releases the claim. The same token serves all the later saves in
  // this test.
  expect(await exports.saveArtifact(token, 'Sunset.PNG')).toBe(false);
  const offered = () => dialogs.save.mock.lastCall![0].defaultPath;
  // The extension in the given title is not doubled: "Sunset.PNG" becomes "Sunset", a suffix of
  // eight characters and ".png".
  expect(offered()).toMatch(new RegExp(`^${downloadsFolder}/Sunset-[2-9A-Z]{8}\\.png$`));

  const own = folder('Own');
  dialogs.save.mockResolvedValue(join(own, 'mine.png'));
  expect(await exports.saveArtifact(token, 'Sunset')).toBe(true);
  expect(readFileSync(join(own, 'mine.png'), 'utf8')).toBe('first');
  await exports.saveArtifact(token, undefined);
  // The folder of the last save is offered now. Without a title the name comes from the original
  // file.
  expect(offered()).toMatch(`${own}/ambrel-1-`);

  // A remembered folder that no longer exists must not be offered, so the dialog falls back to the
  // downloads folder.
  rmSync(own, { recursive: true });
  dialogs.save.mockResolvedValue(undefined);
  await exports.saveArtifact(token, undefined);
  expect(offered()).toMatch(downloadsFolder);
  const preference = join(root, 'state', 'artifact-export-preferences.v1.json');
  // A preference file with a version that this code does not write. The save below goes on, but
  // leaves the file as it stands.
  writeFileSync(preference, '{"version":2}');
  dialogs.save.mockResolvedValue(join(downloadsFolder, 'other.png'));
  await exports.saveArtifact(token, undefined);
  expect(readFileSync(preference, 'utf8')).toBe('{"version":2}');
});

test('what changes while the user chooses is not saved, and its token can be used again', async () => {
  const { exports, dialogs, addExport, access, grants, downloadsFolder } = openFiles();
  const { id, token } = addExport('a.png', 'first');
  const destination = join(downloadsFolder, 'a.png');
  writeFileSync(destination, 'of the user');
  const descriptor = access.files.get(id)!;
  // The content changes once, while the dialog is open. The descriptor is resolved again after the
  // choice, and its hash no longer equals the one shown before.
  dialogs.save.mockImplementationOnce(async () => {
    access.files.set(id, { ...descriptor, contentHash: 'f'.repeat(64) });
    return destination;
  });
  await expect(exports.saveArtifact(token, undefined)).rejects.toThrow('changed during export confirmation');
  // Puts the first descriptor back, so that the next refusal comes from the rotated generation and
  // not from the changed content.
  access.files.set(id, descriptor);
  dialogs.save.mockImplementation(async () => {
    grants.rotateAssetGrantGeneration('another');
    return destination;
  });
  await expect(exports.saveArtifact(token, undefined)).rejects.toThrow();
  // The listing also shows that a refused save leaves no partial file beside the one of the user.
  expect(readdirSync(downloadsFolder)).toEqual(['a.png']);
  expect(readFileSync(destination, 'utf8')).toBe('of the user');
});

test('once a place is chosen the file is saved, also when the user goes on to another canvas meanwhile', async () => {
  const { exports, dialogs, addExport, access, grants, downloadsFolder } = openFiles();
  const { token } = addExport('a.png', 'first');
  // The name takes 80 times 3 bytes and 4 for the extension, 244 in all. Common file systems allow
  // 255, so a temporary name made by adding much to this one would not fit.
  const destination = join(downloadsFolder, `${'茶'.repeat(80)}.png`);
  writeFileSync(destination, 'shared with others', { mode: 0o664 });
  // The mode given on writing is reduced by the umask of the process. Setting it again makes sure
  // that the group may write, which the last check relies on.
  chmodSync(destination, 0o664);
  dialogs.save.mockResolvedValue(destination);
  const { registry } = access;
  // Bound before the spy replaces the method, so that the real check still runs on its own
  // registry.
  const validate = registry.validateExportClaim.bind(registry);
  // Rotates the generation right after the last check in admit. From there the save must finish,
  // although the token's generation is no longer the current one.
  vi.spyOn(registry, 'validateExportClaim').mockImplementation((claim) => {
    const answer = validate(claim);
    grants.rotateAssetGrantGeneration('another');
    return answer;
  });
  expect(await exports.saveArtifact(token, undefined)).toBe(true);
  expect(readFileSync(destination, 'utf8')).toBe('first');
  expect(statSync(destination).mode & 0o777).toBe(0o664);
});

test('several files go into one folder, in which nothing is overwritten', async () => {
  const { exports, dialogs, addExport, downloadsFolder } = openFiles();
  const files = [addExport('a.png', 'first'), addExport('b.png', 'second')];
  // Both have the same title, so only the part taken from the version tells their names apart.
  const items = files.map(({ token }) => ({ exportToken: token, suggestedTitle: 'Tea' }));
  expect(await exports.saveArtifacts(items)).toBe(0);

  dialogs.open.mockResolvedValue([downloadsFolder]);
  const names = files.map(({ versionId }) =>
    artifactExportFileName({ title: 'Tea', originalName: 'a.png', kind: 'image', versionId }),
  );
  // The first name is already taken by a file with other content, which must survive both rounds.
  writeFileSync(join(downloadsFolder, names[0]!), 'of the user');
  expect(await exports.saveArtifacts(items)).toBe(2);
  // The second round reports two files again but adds none. The listing holds the user's file, its
  // numbered neighbour and the second picture, and no "(3)".
  expect(await exports.saveArtifacts(items)).toBe(2);
  const numbered = names[0]!.replace('.png', ' (2).png');
  expect(readdirSync(downloadsFolder).toSorted()).toEqual([...names, numbered].toSorted());
  expect(readFileSync(join(downloadsFolder, names[0]!), 'utf8')).toBe('of the user');
  // A single picture is refused here, whereas the next test saves a single text through the same
  // method.
  await expect(exports.saveArtifacts(items.slice(1))).rejects.toThrow('count is invalid');
});

test('what is written on cards is saved beside the pictures, as it is now', async () => {
  const { exports, dialogs, addExport, downloadsFolder, folder, runtime } = openFiles();
  const notes = ['Rain on Friday', 'Sun on Monday'].map((text, index) => {
    const path = join(folder(`canvas ${index}`), 'Weather.md');
    writeFileSync(path, text);
    return path;
  });
  vi.spyOn(runtime, 'query').mockImplementation((async ({ nodeId }: { nodeId: string }) => ({
    runtimeLocator: notes[Number(nodeId)],
  })) as never);
  // Changes the second note while the user chooses the folder. The saved text must be the new one,
  // so it has to be read after the choice.
  dialogs.open.mockImplementation(async () => {
    writeFileSync(notes[1]!, 'Snow on Monday');
    return [downloadsFolder];
  });
  const texts = ['0', '1'].map((nodeId) => ({ nodeId, suggestedTitle: 'Weather: soon' }));
  const picture = { exportToken: addExport('a.png', 'first').token };
  // The rounds ask for three, two and one files. Later rounds meet their own earlier copies, and
  // still only two text files exist at the end.
  for (const items of [[...texts, picture], texts, texts.slice(1)])
    expect(await exports.saveArtifacts(items)).toBe(items.length);
  const saved = readdirSync(downloadsFolder).filter((name) => name.endsWith('.md'));
  expect(saved.toSorted()).toEqual(['Weather- soon (2).md', 'Weather- soon.md']);
  const written = saved.map((name) => readFileSync(join(downloadsFolder, name), 'utf8'));
  expect(written.toSorted()).toEqual(['Rain on Friday', 'Snow on Monday']);
});

test('names of saved files are readable, told apart by version, and fit into any folder', () => {
  const name = (title: string | undefined, originalName = 'image.png') =>
    artifactExportFileName({ title, originalName, kind: 'image', versionId: 'abc' });
  expect(name('Sunset')).toBe('Sunset-RBW3FHWH.png');
  expect(name('Sunset.PNG')).toBe('Sunset-RBW3FHWH.png');
  // The outer spaces and the last dot go, while slash, tab and question mark each become a hyphen.
  // The second hyphen at the end is the one that sets off the version.
  expect(name(' ../a\tb?. ')).toBe('..-a-b--RBW3FHWH.png');
  // Nothing usable remains of a name made of dots, so a fixed name takes its place.
  expect(name(undefined, '...')).toBe('ambrel-artifact-RBW3FHWH.png');
  const long = name('茶'.repeat(300));
  expect(Buffer.byteLength(long)).toBeLessThanOrEqual(240);
  // Each character takes 3 bytes and the ending 13, so at most 75 of the 300 fit into 240 bytes.
  // The pattern would fail if the cut went through the middle of a character.
  expect(long).toMatch(/^茶+-RBW3FHWH\.png$/);
});

test('a canvas goes into one file and comes back, and the user hears when it is too large for that', async () => {
  const { transfers, dialogs, exported, downloadsFolder, sent, root } = openFiles();
  expect(await transfers.exportVevavi('session')).toBe(false);
  const offered = () => dialogs.save.mock.lastCall![0];
  expect(offered()).toMatchObject({ defaultPath: join(downloadsFolder, 'Spring- tea.ambrel-vevavi.json') });

  const file = join(root, 'tea.json');
  dialogs.save.mockResolvedValue(file);
  expect(await transfers.exportVevavi('session')).toBe(true);
  dialogs.open.mockResolvedValue([file]);
  // Some editors begin every file with this mark.
  writeFileSync(file, `\uFEFF${readFileSync(file, 'utf8')}`);
  await transfers.importVevavi('session');
  // The document equals what was exported, so the mark at the start of the file did not disturb
  // the parser.
  expect(sent).toEqual([{ type: 'vevavi.transfer.import', sessionId: 'session', document: exported }]);

  // One node more than 2,000. The user learns of it from the title of the dialog, before choosing
  // a place.
  exported.nodes = Array.from({ length: 2_001 }, () => ({}));
  await transfers.exportVevavi('session');
  expect(offered().title).toContain('too large to be imported again');

  writeFileSync(file, '{');
  await expect(transfers.importVevavi('session')).rejects.toThrow('could not be parsed');
  // Two million bytes are well under the limit for size, so it is the depth that gets this file
  // refused.
  writeFileSync(file, `${'['.repeat(1_000_000)}${']'.repeat(1_000_000)}`);
  await expect(transfers.importVevavi('session')).rejects.toThrow('nested too deeply');
  // Lengthens the file to one byte over 10 MiB without having to write that much text.
  truncateSync(file, 10 * 1024 ** 2 + 1);
  await expect(transfers.importVevavi('session')).rejects.toThrow('no larger than 10 MiB');
  dialogs.open.mockResolvedValue([root]);
  await expect(transfers.importVevavi('session')).rejects.toThrow('regular file');
  expect(sent).toHaveLength(1);
});

test('a skill is copied for the agent, without links', async () => {
  const { skills, dialogs, folder, window, root } = openFiles();
  expect(await skills.importSkillForIntake(window, 'session', 'folder')).toBeNull();
  const skill = folder('My skill');
  // Combines what real documents bring along: a byte order mark, Windows line ends, another field
  // before the name, and quotes around it.
  writeFileSync(join(skill, 'SKILL.md'), '\uFEFF---\r\ndescription: Tea\r\nname: "make-tea"\r\n---\r\nBoil water.');
  writeFileSync(join(folder('My skill/scripts'), 'boil.py'), 'boil()');
  symlinkSync('/etc', join(skill, 'scripts', 'etc'));
  // Copying a pipe would fail, so the import succeeds only if the filter leaves it out. The
  // command needs a Unix-like system.
  execFileSync('mkfifo', [join(skill, 'scripts', 'pipe')]);
  // As tools do that keep the user's settings in one place.
  renameSync(join(skill, 'SKILL.md'), join(folder('Settings'), 'tea.md'));
  // The target is relative to the folder of the link, so the document can be read only by
  // following it from there.
  symlinkSync('../Settings/tea.md', join(skill, 'SKILL.md'));
  dialogs.open.mockResolvedValue([skill]);
  const intake = (await skills.importSkillForIntake(window, 'session', 'folder'))!;
  expect(intake.name).toBe('make-tea');
  // The linked folder and the pipe are missing, but SKILL.md is present although it was a link in
  // the source.
  expect(readdirSync(intake.intakePath, { recursive: true }).toSorted()).toEqual([
    'SKILL.md',
    'scripts',
    'scripts/boil.py',
  ]);
  dialogs.open.mockResolvedValue([join(skill, 'SKILL.md')]);
  const single = (await skills.importSkillForIntake(window, 'session', 'file'))!;
  // When only the document is chosen, the scripts beside it stay behind.
  expect(readdirSync(single.intakePath)).toEqual(['SKILL.md']);

  renameSync(join(skill, 'SKILL.md'), join(skill, 'README.md'));
  dialogs.open.mockResolvedValue([join(skill, 'README.md')]);
  await expect(skills.importSkillForIntake(window, 'session', 'file')).rejects.toThrow('named SKILL.md');
  dialogs.open.mockResolvedValue([skill]);
  await expect(skills.importSkillForIntake(window, 'session', 'folder')).rejects.toThrow('does not contain SKILL.md');
  expect(existsSync(join(root, 'pi-agent', 'skill-intake'))).toBe(true);
  // The name becomes a folder, so a path like "../tea" must not pass. The long one has 65
  // characters, one more than allowed.
  for (const name of ['../tea', 'Tea', '-tea', 't'.repeat(65), '']) {
    expect(() => importedSkillName(`---\nname: ${name}\n---\n`)).toThrow('missing a valid name');
  }
});
