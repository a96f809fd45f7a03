import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { cpSync, mkdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { expect, it, vi } from 'vitest';
import { temporaryFolder } from '../platform/temporary-folder.js';

/** Takes a moment, and notes when it begins and ends. */
const compiler = `
  const { appendFileSync, mkdirSync } = require('node:fs');
  appendFileSync('notes', 'begins ');
  mkdirSync('out', { recursive: true });
  setTimeout(() => appendFileSync('notes', 'ends '), 200);`;

/** The command in a project of its own. */
function createProject() {
  const folder = temporaryFolder();
  const write = (path: string, text: string) => {
    mkdirSync(join(folder, path, '..'), { recursive: true });
    writeFileSync(join(folder, path), text);
  };
  write('notes', '');
  write('package.json', '{ "type": "module", "optionalDependencies": {} }');
  write('node_modules/vite/bin/vite.js', compiler);
  symlinkSync(resolve('node_modules/better-sqlite3'), join(folder, 'node_modules', 'better-sqlite3'));
  for (const name of ['build-if-changed.mjs', 'build-folder.mjs', 'machine.mjs'])
    cpSync(`tools/${name}`, join(folder, 'tools', name));
  write('tools/build.mjs', "import { buildIfChanged } from './build-if-changed.mjs'; buildIfChanged();");
  return {
    notes: () => readFileSync(join(folder, 'notes'), 'utf8'),
    build() {
      const child = spawn(process.execPath, ['tools/build.mjs'], { cwd: folder, detached: true });
      let text = '';
      child.stdout.on('data', (chunk) => {
        text += chunk;
      });
      return { child, ended: once(child, 'close').then(([code]) => [code, text]) };
    },
  };
}

const wholeBuild = 'begins ends '.repeat(4);

it('waits for another build of the folder, and takes what that one has made', async () => {
  const project = createProject();
  const first = project.build();
  await vi.waitUntil(project.notes, 10_000);
  const second = project.build();
  expect(await second.ended).toEqual([0, 'Waiting for another build of this folder …\n']);
  expect(await first.ended).toEqual([0, 'Building …\n']);
  expect(project.notes()).toBe(wholeBuild);
});

it('waits also when only the command that had wanted the other build was killed', async () => {
  const project = createProject();
  const first = project.build();
  await vi.waitUntil(project.notes, 10_000);
  first.child.kill('SIGKILL');
  expect(await project.build().ended).toEqual([0, 'Waiting for another build of this folder …\n']);
  expect(project.notes()).toBe(wholeBuild);
});

it.runIf(process.platform !== 'win32')('builds anew what a killed build has left', async () => {
  const project = createProject();
  const first = project.build();
  await vi.waitUntil(project.notes, 10_000);
  // The command leads a group of its own, with all that it has started.
  process.kill(-first.child.pid!, 'SIGKILL');
  await first.ended;
  expect(await project.build().ended).toEqual([0, 'Building …\n']);
  expect(project.notes()).toBe(`begins ${wholeBuild}`);
});
