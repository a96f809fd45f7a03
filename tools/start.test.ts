/*
 * Runs the real start command in a throwaway project, with tiny programs in place of the services
 * and the application. These append lines to one shared `notes` file, in which a test reads
 * process ids and the order of endings; exit codes and collected output show the rest. A test
 * first waits for a program's noted id and only then sends a signal, since each program notes its
 * id after its signal handler is in place.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { cpSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Readable } from 'node:stream';
import { pathToFileURL } from 'node:url';
import { describe, expect, it, vi } from 'vitest';
import { temporaryFolder } from '../platform/temporary-folder.js';

/** Programs that note their coming and going. The application takes a moment to save its work. */
const note = `
  import { appendFileSync, readFileSync } from 'node:fs';
  const note = (text) => appendFileSync('notes', text + '\\n');`;
/**
 * The interval keeps it alive until a signal comes. The printed line is what the start command
 * waits for before it starts the application, so with `silent` there never is one.
 */
const services = `
  process.on('SIGTERM', () => { note('services end'); process.exit(); });
  setInterval(() => {}, 1_000);
  note('services ' + process.pid);
  if (process.argv[2] !== 'silent') console.log('{ "webBaseUrl": "http://127.0.0.1:3000", "certificateFile": "services.pem" }');`;
/**
 * The 50 ms show whether the command waits: services told to end at the same moment would note
 * their end first.
 */
const application = `
  process.on('SIGTERM', () => setTimeout(() => { note('application end'); process.exit(); }, 50));
  setInterval(() => {}, 1_000);
  note('application ' + process.pid);`;

/** The command in a project of its own, where nothing has to be installed or built. */
function createProject() {
  const folder = temporaryFolder();
  const write = (path: string, text: string) => {
    mkdirSync(join(folder, path, '..'), { recursive: true });
    writeFileSync(join(folder, path), text);
  };
  // Lets Node.js load the `index.js` programs as modules, which their imports need.
  write('package.json', '{ "type": "module" }');
  write('notes', '');
  write('services.pem', 'of the services');
  write('own.pem', 'of the user');
  const build = join(folder, '.build', 'applications', 'newest');
  const writeProgram = (name: string, text: string) =>
    write(`.build/applications/newest/out/${name}/index.js`, `${note}${text}`);
  writeProgram('local-services', services);
  writeProgram('host', application);
  write('tools/build-if-changed.mjs', `export const buildIfChanged = () => ${JSON.stringify(build)};`);
  write('tools/stage-runtimes.mjs', 'export const stageRuntimes = () => {};');
  // Names exported here win over those from `export *`, so `fail` and the others stay the real
  // ones. The temporary `projectRoot` becomes the working folder of the programs, where their
  // relative `notes` lies.
  write(
    'tools/machine.mjs',
    `export * from ${JSON.stringify(pathToFileURL('tools/machine.mjs'))};
     export const projectRoot = ${JSON.stringify(folder)};
     export const programs = {};
     export const prepareMachine = () => {};
     export const applicationNode = () => process.execPath;`,
  );
  // Copied, so that their relative imports find the modules written above.
  for (const name of ['start.mjs', 'offer-restart.mjs']) cpSync(join('tools', name), join(folder, 'tools', name));

  const notes = () => readFileSync(join(folder, 'notes'), 'utf8').split('\n').filter(Boolean);
  return {
    folder,
    build,
    write,
    writeProgram,
    // An undefined variable is not passed on, so tests run through npm do not switch on the watch
    // for a lost shell. The headless setting gets past the check for a display.
    start(command = [process.execPath, 'tools/start.mjs'], env = {}) {
      const [program = '', ...args] = command;
      const child = spawn(program, args, {
        cwd: folder,
        env: { ...process.env, npm_lifecycle_event: undefined, AMBREL_SHELL_HEADLESS: '1', ...env },
      });
      // Listens from the start, so an exit before the test awaits it is not missed.
      return { child, ended: once(child, 'exit') };
    },
    /** The process that has noted its start under this name. */
    process: (name: string) =>
      vi.waitFor(() => {
        // Digits are required, so `services 4711` gives 4711 while `services end` does not match.
        const line = notes().find((entry) => new RegExp(`^${name} \\d+$`).test(entry));
        if (!line) throw new Error(`There are no ${name} yet`);
        return Number(line.split(' ')[1]);
      }, 10_000),
    endings: () => notes().filter((entry) => entry.endsWith('end')),
  };
}

function collect(stream: Readable): () => string {
  let text = '';
  stream.on('data', (chunk) => {
    text += chunk;
  });
  return () => text;
}

describe.runIf(process.platform === 'linux')('starting the application', () => {
  it('ends the application first and then its services, whether or not anyone reads along', async () => {
    const project = createProject();
    const { child, ended } = project.start();
    child.stdout.destroy();
    child.stderr.destroy();
    await project.process('application');
    child.kill('SIGTERM');
    expect(await ended).toEqual([0, null]);
    expect(project.endings()).toEqual(['application end', 'services end']);
  });

  it('has the application trust its services beside whom the user trusts', async () => {
    const project = createProject();
    // The joined file has one line break between its two texts, which becomes the comma. The
    // closing ` end` makes `endings` pick the line up.
    project.writeProgram(
      'host',
      `note(readFileSync(process.env.NODE_EXTRA_CA_CERTS, 'utf8').replace('\\n', ', ') + ' end');`,
    );
    await project.start(undefined, { NODE_EXTRA_CA_CERTS: 'own.pem' }).ended;
    expect(project.endings().slice(0, 1)).toEqual(['of the user, of the services end']);
  });

  it('starts no application once it was told to end', async () => {
    const project = createProject();
    const { child, ended } = project.start([process.execPath, 'tools/start.mjs', 'silent']);
    await project.process('services');
    child.kill('SIGTERM');
    // With no application to take a code from, the command leaves with 1.
    expect(await ended).toEqual([1, null]);
    expect(project.endings()).toEqual(['services end']);
  });

  it('ends when npm has ended its shell', async () => {
    const project = createProject();
    // The trailing `true` keeps the shell from replacing itself with the command, which needs a
    // parent to lose.
    const shell = ['sh', '-c', `${process.execPath} tools/start.mjs; true`];
    const { child } = project.start(shell, { npm_lifecycle_event: 'start' });
    await project.process('application');
    child.kill('SIGKILL');
    // `ended` would tell only of the killed shell, so the notes are polled.
    await vi.waitFor(() => expect(project.endings()).toEqual(['application end', 'services end']), 5_000);
  });

  it('says what runs in its place', async () => {
    const project = createProject();
    const heard = async (applicationRoot: string) => {
      // Exits only in the callback, once the message is sent.
      project.writeProgram('host', `process.send({ running: ${JSON.stringify({ applicationRoot })} }, process.exit);`);
      const { child, ended } = project.start();
      const text = collect(child.stdout);
      expect(await ended).toEqual([0, null]);
      return text();
    };
    expect(await heard(project.build)).toBe('Ambrel Vevavi is already running; its window is in front.\n');
    expect(await heard(join(project.build, '..', 'older'))).toContain('An older build of Ambrel Vevavi is running');
    const elsewhere = await heard(join('/elsewhere', '.build', 'applications', 'newest'));
    expect(elsewhere).toContain('already running from /elsewhere;');
    expect(elsewhere).toContain('AMBREL_USER_DATA_PATH');
  });

  it('says so when the services do not start', async () => {
    const project = createProject();
    project.writeProgram('local-services', 'console.error("Port 3000 is taken"); process.exit(1);');
    const { child, ended } = project.start();
    const text = collect(child.stderr);
    expect(await ended).toEqual([1, null]);
    expect(text()).toBe('Port 3000 is taken\nThe local services did not start: see the line above.\n');
  });
});
