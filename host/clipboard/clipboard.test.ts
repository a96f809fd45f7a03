/*
 * Exercises copying and pasting against an in-memory system clipboard and a runtime that only
 * records its commands. Each test opens its own set through openClipboard, where the shell, the
 * access to assets and the transfer share one state. A copy sends a command to the runtime and
 * then writes forms into held; a paste reads held and ends as a command in sent. Tests therefore
 * change held to play another program that copies something, and look at sent to learn what a
 * paste has chosen.
 */
import { linkSync, readdirSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import { expect, onTestFinished, test } from 'vitest';
import type { ShellClipboard, ShellWindow } from '../../packages/desktop-shell/index.js';
import { temporaryFolder } from '../../platform/temporary-folder.js';
import type { RuntimeCommand } from '../../shared/contracts/runtime-commands.js';
import { runtimeCommandCompleted } from '../../shared/contracts/runtime-messages.js';
import type { RuntimeQuery } from '../../shared/contracts/runtime-queries.js';
import type { RuntimeLink } from '../asset-access/runtime-link.js';
import { openAssetAccess } from '../asset-access/testing/fake-asset-runtime.js';
import { CopiesUnderWay } from '../import-export/copies-under-way.js';
import type { WindowAccess } from '../windows/desktop-window-manager.js';
import { BrowserClipboard } from './browser-clipboard.js';
import { VevaviClipboardTransfer } from './vevavi-clipboard-transfer.js';
import { AMBREL_VEVAVI_PASTEBOARD_TYPE, decodeVevaviPasteboardMarker } from './vevavi-pasteboard.js';

const sessionId = 'session';
const placement = { type: 'viewport', visibleBounds: { x: 100, y: 0, width: 400, height: 200 } } as const;

function openClipboard() {
  const root = temporaryFolder();
  const access = openAssetAccess(root);
  // Makes this session the active one. Without it a paste is refused, as the test with another
  // session shows.
  access.grants.rotateAssetGrantGeneration(sessionId);
  /** What the system holds; a restart may empty it. */
  const held = { forms: {} as Readonly<Record<string, Uint8Array>>, files: [] as string[], written: '' };
  const nothing = new Uint8Array();
  const shell: ShellClipboard = {
    readBytes: async (type) => held.forms[type] ?? nothing,
    readImage: async () => held.forms['image/png'] ?? nothing,
    readFiles: async () => held.files,
    isEmpty: async () => Object.keys(held.forms).length === 0 && held.files.length === 0,
    // A write replaces all forms and drops the files, since a clipboard holds one copy at a time.
    // The object itself stays the same, so tests that took held see the change.
    async write(forms) {
      Object.assign(held, { forms, files: [] });
    },
  };
  const sent: RuntimeCommand[] = [];
  // Looked up at each call, so files that a test adds after opening count too.
  const copied = () => [...access.files.values()];
  const runtime = {
    // Echoes the cards of a copy and answers 'new' where the command names none, so a result with
    // 'new' shows that it came from the paste.
    async invoke(command: RuntimeCommand) {
      sent.push(command);
      const { nodeIds } = command as { nodeIds?: string[] };
      return runtimeCommandCompleted(command.type, { nodeIds: nodeIds ?? ['new'], groupIds: [] });
    },
    // Gives every file there is, whichever cards were copied, and reads the text only when asked.
    query: async ({ clipboardId }: Extract<RuntimeQuery, { type: 'vevavi.clipboard.files.resolve' }>) => ({
      vevaviId: 'canvas',
      clipboardId,
      files: copied(),
      text: held.written,
    }),
  } as unknown as RuntimeLink;
  const { grants, registry, resolver: descriptors } = access;
  const transfer = new VevaviClipboardTransfer({
    copies: new CopiesUnderWay(),
    getRuntime: () => runtime,
    windows: { locale: 'en-US', mainWindow: {} as ShellWindow } as unknown as WindowAccess,
    grants,
    registry,
    descriptors,
    clipboard: new BrowserClipboard(shell, join(root, 'last-copy.json')),
    scratchRoot: root,
  });
  const copy = (...nodeIds: string[]) =>
    transfer.copyVevaviSelection({ type: 'vevavi.clipboard.copy', sessionId, nodeIds });
  const paste = () => transfer.pasteVevaviSelection({ type: 'vevavi.clipboard.paste', sessionId, placement });
  return { root, access, held, shell, sent, transfer, copy, paste };
}

/**
 * WebP on purpose: a PNG in the clipboard then proves that the picture was converted.
 */
const drawPicture = () =>
  sharp({ create: { width: 9, height: 9, channels: 3, background: 'teal' } })
    .webp()
    .toBuffer();

/** Does what a command can do beside us, again and again until the test ends. */
function exchangeForLink(path: string, target: string): void {
  // The true file lives on under this name, so that a hard link can bring it back unchanged.
  const own = `${path}.own`;
  renameSync(path, own);
  let isLink = false;
  const timer = setInterval(() => {
    // On the first tick nothing lies there, because the file was renamed; force lets that pass.
    rmSync(path, { force: true });
    if (isLink) linkSync(own, path);
    else symlinkSync(target, path);
    // Tells what lies at the path now, so link and true file take turns at each tick.
    isLink = !isLink;
  }, 1);
  onTestFinished(() => clearInterval(timer));
}

test('what is pasted is what was copied last, here or in another program', async () => {
  const { root, held, sent, copy, paste } = openClipboard();
  // Both copies run at once, and the one called last has to win.
  await Promise.all([copy('a'), copy('b')]);
  const copies = sent.flatMap((command) => (command.type === 'vevavi.fragment.copy' ? command : []));
  expect(await paste()).toMatchObject({ commandType: 'vevavi.clipboard.paste', nodeIds: ['new'], groupIds: [] });
  const { clipboardId } = copies.find(({ nodeIds }) => nodeIds[0] === 'b')!;
  expect(sent.at(-1)).toEqual({ type: 'vevavi.fragment.paste', sessionId, clipboardId, placement });

  // The desktop has forgotten it, as after a restart.
  held.forms = {};
  await paste();
  expect(sent.at(-1)).toMatchObject({ clipboardId });

  // A clipboard that holds something again goes before the cards remembered from the last copy.
  writeFileSync(join(root, 'notes.txt'), 'Notes');
  Object.assign(held, { forms: {}, files: [join(root, 'notes.txt')] });
  await paste();
  expect(sent.at(-1)).toMatchObject({ type: 'asset.addMany', assets: [{ name: 'notes.txt' }] });

  Object.assign(held, {
    forms: {
      'image/png': await sharp(await drawPicture())
        .png()
        .toBuffer(),
    },
    files: [],
  });
  await paste();
  expect(sent.at(-1)).toMatchObject({ assets: [{ name: 'Clipboard image.png', width: 9 }] });
  // The picture passes through this folder on its way in. Reading it would throw if it were
  // missing, so it must exist and be empty again.
  expect(readdirSync(join(root, 'clipboard-imports'))).toEqual([]);

  // Words alone cannot be pasted here, and the cards copied earlier must not come back in their
  // place.
  held.forms = { 'text/plain': Buffer.from('words') };
  await expect(paste()).rejects.toMatchObject({ code: 'clipboard_empty' });
});

test('copied cards can be pasted before the clipboard of the system holds them', async () => {
  const { shell, sent, copy, paste } = openClipboard();
  await copy('a');
  // This write never settles, so awaiting the second copy would hang the test.
  shell.write = () => new Promise(() => {});
  void copy('b');
  await paste();
  const copies = sent.flatMap((command) => (command.type === 'vevavi.fragment.copy' ? command : []));
  expect(sent.at(-1)).toMatchObject({ type: 'vevavi.fragment.paste', clipboardId: copies[1]!.clipboardId });
});

test('nothing is pasted into a conversation that has come to the front meanwhile', async () => {
  const { access, shell, sent, copy, paste } = openClipboard();
  await copy('a');
  const { readBytes } = shell;
  // The other session comes to the front in the middle of the paste, after its first check and
  // before any command is sent.
  shell.readBytes = (type) => {
    access.grants.rotateAssetGrantGeneration('another');
    return readBytes(type);
  };
  await expect(paste()).rejects.toMatchObject({ code: 'session_changed_meanwhile' });
  // The second paste begins in the wrong session, so it is turned away at the start with another
  // message.
  await expect(paste()).rejects.toThrow('not the active Session');
  expect(sent.map(({ type }) => type)).toEqual(['vevavi.fragment.copy']);
});

test('words on cards can be pasted wherever one writes', async () => {
  const { held, copy } = openClipboard();
  held.written = '# 春茶\n\nOpen at seven';
  await copy('a', 'b');
  expect(Buffer.from(held.forms['text/plain']!).toString()).toBe(held.written);
});

test('other programs get a picture, whether its card was copied or the file alone', async () => {
  const { access, held, transfer, copy } = openClipboard();
  const { id } = access.addFile('teal.webp', 'image', await drawPicture());
  await copy('a');
  // The order counts too: our own marker comes first, then the picture for others.
  expect(Object.keys(held.forms)).toEqual([AMBREL_VEVAVI_PASTEBOARD_TYPE, 'image/png']);
  // A grant belongs to one generation, so the token is asked for with the current one.
  const token = (itemId: string) =>
    access.grants.issueAssetGrant(access.files.get(itemId)!, 'export', access.grants.assetGrantGeneration)!.token;
  expect(await transfer.copyArtifactFile(token(id))).toBe(true);
  expect((await sharp(held.forms['image/png']).metadata()).format).toBe('png');

  const film = access.addFile('film.mp4', 'video', 'frames');
  const before = held.forms;
  await expect(transfer.copyArtifactFile(token(film.id))).rejects.toMatchObject({ code: 'clipboard_takes_no_files' });
  // The descriptor still tells size and hash of the first picture, which the file no longer
  // matches.
  writeFileSync(access.files.get(id)!.runtimeLocator, 'another picture');
  await expect(transfer.copyArtifactFile(token(id))).rejects.toThrow('changed before it was copied');
  // The very same object is still held, so neither refused copy has written anything.
  expect(held.forms).toBe(before);
});

test('a card whose file a command exchanges meanwhile gives away no other picture', async () => {
  const { access, root, held, copy } = openClipboard();
  const { id } = access.addFile('teal.webp', 'image', await drawPicture());
  const secret = join(root, 'secret.png');
  await sharp({ create: { width: 9, height: 9, channels: 3, background: 'red' } }).toFile(secret);
  exchangeForLink(access.files.get(id)!.runtimeLocator, secret);
  // Many rounds let the exchange fall between different steps of the copying.
  for (let count = 0; count < 60; count += 1) {
    held.forms = {};
    // A copy may fail, as the path can be empty or a link at that moment; it may only not give the
    // wrong picture.
    await copy('a').catch(() => {});
    const picture = held.forms['image/png'];
    // Teal has no red and the other picture has 255 of it, so 100 lies clearly between them.
    if (picture) expect((await sharp(picture).stats()).dominant.r).toBeLessThan(100);
  }
});

test('a marker is read only in the form in which it was written', () => {
  const marker = { schema: 'ambrel.vevavi-pasteboard.v1', vevaviId: 'v', clipboardId: crypto.randomUUID() };
  const decode = (value: unknown) => decodeVevaviPasteboardMarker(Buffer.from(JSON.stringify(value)));
  // An id in capital letters is accepted, and entries that the form does not know are dropped.
  expect(decode({ ...marker, clipboardId: marker.clipboardId.toUpperCase(), more: 1 })).not.toHaveProperty('more');
  for (const change of [{ schema: 'v2' }, { vevaviId: 'v'.repeat(201) }, { clipboardId: '../a' }]) {
    expect(() => decode({ ...marker, ...change })).toThrow('is invalid');
  }
  // The unknown entry would be dropped, yet it counts for the size, which is limited for the whole
  // text.
  expect(() => decode({ ...marker, more: 'x'.repeat(4_096) })).toThrow('is too large');
  expect(() => decodeVevaviPasteboardMarker(Buffer.from('{'))).toThrow('is invalid');
});
