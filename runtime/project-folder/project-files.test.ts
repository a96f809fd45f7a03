import { execFileSync } from 'node:child_process';
import { chmodSync, mkdirSync, readdirSync, readFileSync, renameSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { lookInto } from '../../platform/byte-source.js';
import { temporaryFolder } from '../../platform/temporary-folder.js';
import { presentAgentError } from '../../shared/failures/present-agent-error.js';
import { copyFileAtomic, fileContentIdentity, writeJsonAtomic } from './atomic-files.js';
import { withCopiesAhead } from './copies-ahead.js';
import { copyContentAside } from './copy-content.js';
import { flushNames } from './flush-names.js';
import { readFileIdentity } from './identify-file.js';
import { readFile, writeNewFile } from './project-files.js';
import { canonicalProjectRoot } from './project-paths.js';

/** A project that the user reaches through a link, and in it a canvas that a command has exchanged since we looked. */
function openExchanged() {
  const folder = temporaryFolder();
  const [real, projectRoot, outside] = ['real', 'project', 'outside'].map((name) => join(folder, name)) as [
    string,
    string,
    string,
  ];
  const canvas = join(projectRoot, 'Vevavies/Poster');
  for (const path of [join(real, 'Vevavies/Poster'), join(real, '.ambrel'), outside]) {
    mkdirSync(path, { recursive: true });
  }
  symlinkSync(real, projectRoot);
  writeFileSync(join(canvas, 'note.txt'), 'mine');
  writeFileSync(join(outside, 'note.txt'), 'secret');
  canonicalProjectRoot(projectRoot);
  const exchange = () => {
    renameSync(canvas, `${canvas} before`);
    symlinkSync(outside, canvas);
  };
  return { folder, projectRoot, canvas, outside, exchange };
}

it('reads no file of a project through a link that has taken the place of its folder', async () => {
  const { folder, projectRoot, canvas, exchange } = openExchanged();
  const note = join(canvas, 'note.txt');
  const messages = { notRegular: 'No file', cutShort: 'Cut short' };
  const readers: Record<string, (copy: string) => unknown> = {
    text: () => readFile(note),
    identity: () => fileContentIdentity(note),
    'identity of a large file': () => readFileIdentity(note, messages),
    copy: (copy) => copyFileAtomic(note, copy),
    'copy of a large file': (copy) => copyContentAside(note, copy),
    'copy ahead': () => withCopiesAhead({ files: [note], projectRoot }, () => {}),
  };
  for (const [name, read] of Object.entries(readers)) await read(join(folder, name));
  expect(readFileSync(join(folder, 'copy'), 'utf8')).toBe('mine');
  exchange();
  for (const [name, read] of Object.entries(readers)) {
    await expect(async () => await read(join(folder, `${name} 2`)), name).rejects.toThrow('changed while');
  }
  expect(readdirSync(folder).filter((name) => name.endsWith('2'))).toEqual([]);
});

it('waits for nobody at a pipe that is to be copied or looked into', async () => {
  const pipe = join(temporaryFolder(), 'sky.png');
  execFileSync('mkfifo', [pipe]);
  const copy = `${pipe}.copy`;
  expect(() => copyFileAtomic(pipe, copy)).toThrow('Only files can be copied');
  await expect(copyContentAside(pipe, copy)).rejects.toThrow('Only files can be copied');
  expect(() => lookInto(pipe, ({ read }) => read(0, 1))).toThrow('ESPIPE');
});

it('writes nothing through such a link', () => {
  const { folder, canvas, outside, exchange } = openExchanged();
  const source = join(folder, 'source');
  writeFileSync(source, 'planted');
  const writers = [
    (name: string) => writeNewFile(join(canvas, name), 'planted'),
    (name: string) => writeJsonAtomic(join(canvas, name), 'planted'),
    (name: string) => copyFileAtomic(source, join(canvas, name)),
  ];
  for (const [index, write] of writers.entries()) write(`${index}`);
  flushNames();
  expect(readdirSync(canvas)).toEqual(['0', '1', '2', 'note.txt']);
  exchange();
  for (const write of writers) expect(() => write('evil.desktop')).toThrow();
  expect(readdirSync(outside)).toEqual(['note.txt']);
});

// Root may write anywhere.
it.skipIf(process.getuid?.() === 0)(
  'says of a folder that it is read-only, and of a file that it cannot be read',
  () => {
    const folder = temporaryFolder();
    const [closed, secret] = [join(folder, 'closed'), join(folder, 'secret')];
    mkdirSync(closed, { mode: 0o500 });
    writeFileSync(secret, 'secret');
    const codeOf = (source: string, target: string) => {
      try {
        return void copyFileAtomic(source, target);
      } catch (error) {
        return presentAgentError(error).detail?.code ?? presentAgentError(error).category;
      }
    };
    expect(codeOf(secret, join(closed, 'copy'))).toBe('storage_read_only');
    chmodSync(secret, 0);
    expect(codeOf(secret, join(folder, 'copy'))).toBe('permission_denied');
  },
);
