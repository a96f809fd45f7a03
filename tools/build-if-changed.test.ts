/*
 * Runs the real build command in small temporary projects and checks when it builds, waits, reuses
 * or removes a build. `createProject` copies the tools and puts a script in the place of Vite,
 * which notes its beginning and end in a file and ends once `may-end` exists. A test can therefore
 * hold a build open, start or kill other commands meanwhile, and count in the notes how much work
 * was done.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { cpSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { expect, it, vi } from 'vitest';
import { temporaryFolder } from '../platform/temporary-folder.js';

/** Notes when it begins and ends, not before it may. What it builds tells the source that it has found. */
const compiler = `
  const { appendFileSync, existsSync, mkdirSync, readFileSync, writeFileSync } = require('node:fs');
  appendFileSync('notes', 'begins ');
  const target = process.argv[process.argv.indexOf('--outDir') + 1];
  mkdirSync(target, { recursive: true });
  writeFileSync(target + '/source', readFileSync('host/source'));
  const wait = setInterval(() => {
    if (!existsSync('may-end')) return;
    clearInterval(wait);
    appendFileSync('notes', 'ends ');
  }, 20);`;

/** The command in a project of its own. */
function createProject() {
  const place = temporaryFolder();
  // Reassigned by `move`; the functions below read it at each call and so follow the project to
  // its new place.
  let folder = join(place, 'project');
  const write = (path: string, text: string) => {
    mkdirSync(join(folder, path, '..'), { recursive: true });
    writeFileSync(join(folder, path), text);
  };
  write('notes', '');
  // Present from the start, so that builds end by themselves unless a test calls `hold` first.
  write('may-end', '');
  write('host/source', 'first');
  write('package.json', '{ "type": "module", "optionalDependencies": {} }');
  // Without a `type` of its own, this package is read as CommonJS, which the `require` in the
  // script needs; the project around it is a module.
  write('node_modules/vite/package.json', '{}');
  write('node_modules/vite/bin/vite.js', compiler);
  symlinkSync(resolve('node_modules/better-sqlite3'), join(folder, 'node_modules', 'better-sqlite3'));
  cpSync('tools', join(folder, 'tools'), { recursive: true });
  write('tools/build.mjs', "import { buildIfChanged } from './build-if-changed.mjs'; buildIfChanged();");
  return {
    write,
    read: (path: string) => readFileSync(join(folder, path), 'utf8'),
    builds: () => readdirSync(join(folder, '.build', 'applications')),
    notes: () => readFileSync(join(folder, 'notes'), 'utf8').split(' ').filter(Boolean),
    hold: () => rmSync(join(folder, 'may-end')),
    move() {
      const moved = join(place, 'moved');
      renameSync(folder, moved);
      folder = moved;
    },
    build() {
      // Detached, so that outside Windows the command leads a process group, which the last test
      // kills as a whole.
      const child = spawn(process.execPath, ['tools/build.mjs'], { cwd: folder, detached: true });
      let text = '';
      child.stdout.on('data', (chunk) => {
        text += chunk;
      });
      const says = (words: string) => vi.waitUntil(() => text.includes(words), 10_000);
      // `close` comes after the output streams have ended, so `text` is complete by then.
      return { child, says, ended: once(child, 'close').then(([code]) => [code, text]) };
    },
  };
}

/** Four parts begin and end. */
const wholeBuild = 8;
const isWaiting = 'Waiting for another build of this folder …\n';

it('leaves an older build alone while a program of it runs, also when the folder is moved', async () => {
  const project = createProject();
  await project.build().ended;
  const [first = ''] = project.builds();
  const program = spawn(process.execPath, ['-e', 'setInterval(() => {}, 1_000)']);
  // A note named after a living process marks the first build as used, as a running program of it
  // would.
  project.write(`.build/applications/${first}/users/${program.pid}`, '');
  // A changed source changes the digest that names the build, so the next command makes a second
  // folder.
  project.write('host/source', 'second');
  await project.build().ended;
  project.move();
  // No output means that nothing was built: the digest is the same, and the link still leads to
  // the second build after the move.
  expect(await project.build().ended).toEqual([0, '']);
  expect(project.read('out/source')).toBe('second');
  expect(project.read(`.build/applications/${first}/out/source`)).toBe('first');

  program.kill('SIGKILL');
  await once(program, 'exit');
  // The note is still there, but its process has ended, so this command removes the first build.
  await project.build().ended;
  expect(project.builds()).toHaveLength(1);
  expect(project.read('out/source')).toBe('second');
});

it('waits for another build of the folder, and takes what that one has made', async () => {
  const project = createProject();
  project.hold();
  const first = project.build();
  await first.says('Building');
  const second = project.build();
  await second.says(isWaiting);
  project.write('may-end', '');
  // It never says that it builds, because the finished build is there once it gets the lock.
  expect(await second.ended).toEqual([0, isWaiting]);
  expect(await first.ended).toEqual([0, 'Building …\n']);
  expect(project.notes()).toHaveLength(wholeBuild);
});

it('waits also when only the command that had wanted the other build was killed', async () => {
  const project = createProject();
  project.hold();
  const first = project.build();
  await first.says('Building');
  // The process that builds is another one, which lives on and keeps the lock.
  first.child.kill('SIGKILL');
  const second = project.build();
  await second.says(isWaiting);
  project.write('may-end', '');
  expect(await second.ended).toEqual([0, isWaiting]);
  expect(project.notes()).toHaveLength(wholeBuild);
});

it.runIf(process.platform !== 'win32')('builds anew what a killed build has left', async () => {
  const project = createProject();
  project.hold();
  const first = project.build();
  // Four notes mean that all parts have begun, and none can have ended yet.
  await vi.waitUntil(() => project.notes().length === 4, 10_000);
  // The command leads a group of its own, with all that it has started.
  process.kill(-first.child.pid!, 'SIGKILL');
  await first.ended;
  project.write('may-end', '');
  expect(await project.build().ended).toEqual([0, 'Building …\n']);
  // The four beginnings of the killed build stay in the notes, followed by a whole build.
  expect(project.notes()).toHaveLength(4 + wholeBuild);
});
