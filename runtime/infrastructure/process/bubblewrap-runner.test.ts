/*
 * Runs real commands through `SandboxedCommandExecutionService` and `BubblewrapRunner`, and checks
 * their results together with what they have left on the disk of the host. `openSandbox` makes a
 * temporary folder with `project` and `home` in it, and returns a `run` whose defaults a test can
 * replace. Tests declared with `itConfines` are skipped where bubblewrap is not found, while the
 * two declared with plain `it` start no sandbox. Tests of the network talk to a server on this
 * machine, because the proxy made here resolves names to 127.0.0.1.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import {
  existsSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  realpathSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { BrowserNetworkProxy } from '../network/browser-network-proxy.js';
import { serveWeb } from '../network/network-fixture.js';
import { BubblewrapRunner } from './bubblewrap-runner.js';
import { HeldFolders } from './held-folders.js';
import { resolveBubblewrapExecutable } from './host-runtimes.js';
import { openOwnProxyPortOption, openProxyPortScript } from './programs-in-the-sandbox.js';
import { type SandboxCommandRequest, SandboxedCommandExecutionService } from './sandboxed-command-execution-service.js';

const bubblewrap = resolveBubblewrapExecutable();
const itConfines = it.skipIf(!bubblewrap);

/**
 * The assertion holds for tests of `itConfines`. The test of held folders may get no program at
 * all, which does no harm as it never calls `run`.
 */
function openSandbox(program = bubblewrap!) {
  // The temporary directory may itself lie behind a link. With its real path, the only links
  // inside are those that a test makes.
  const folder = realpathSync(mkdtempSync(join(tmpdir(), 'ambrel-sandbox-')));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  const place = (name: string) => {
    mkdirSync(join(folder, name), { recursive: true });
    return join(folder, name);
  };
  const [project, home] = [place('project'), place('home')];
  // One for all runs of this sandbox, so that commands running side by side share the folders that
  // are held closed.
  const heldFolders = new HeldFolders();
  const service = new SandboxedCommandExecutionService({
    runner: () => new BubblewrapRunner(program, heldFolders),
    // Names lead to this machine, as a public site would look from here.
    createPublicNetworkProxy: () =>
      new BrowserNetworkProxy({ allowPrivateNetwork: true, resolveHost: async () => ['127.0.0.1'] }),
  });
  // Fields in `request` replace the defaults whole, and lists are not merged. A test that passes
  // `readRoots: [project, given]` thus drops `home` there, though it stays in the default
  // `writeRoots`.
  const run = (command: string, request: Partial<SandboxCommandRequest> = {}) =>
    service.run({
      executable: '/bin/bash',
      arguments: ['-c', command],
      cwd: project,
      readRoots: [project, home],
      writeRoots: [project, home],
      network: 'none',
      automationBundleIds: [],
      runtimeBundles: [],
      environment: { PATH: '/usr/bin:/bin', HOME: home },
      timeoutMs: 20_000,
      maxOutputBytes: 10_000,
      ...request,
    });
  return { folder, project, home, place, run };
}

itConfines('shows a command its folders and the installed programs, and lets it change its folders alone', async () => {
  const { folder, project, place, run } = openSandbox();
  writeFileSync(join(place('private'), 'diary.txt'), 'secret');
  writeFileSync(join(place('given'), 'brief.txt'), 'brief');
  const given = join(folder, 'given');
  const look = `echo made > note.txt; cat ${given}/brief.txt; ls ${folder}; ls /root /home /var /run 2>/dev/null; ls /proc/self/fd | wc -l`;
  const seen = await run(look, { readRoots: [project, given] });
  // `brief` has no line break, so the first name of the listing follows it directly. `private`
  // exists on the host but is not listed, and the four system folders yield nothing. The 4 counts
  // the three standard files and the one with which `ls` reads the folder, so nothing of the
  // runtime is open.
  expect(seen).toEqual({ exitCode: 0, output: 'briefgiven\nhome\nproject\n4\n' });
  expect(readFileSync(join(project, 'note.txt'), 'utf8')).toBe('made\n');
  for (const forbidden of [
    `echo x > ${given}/brief.txt`,
    'echo x > /usr/x',
    'mkdir /x',
    ': >> /proc/sys/vm/swappiness',
  ]) {
    // `given` can be read but is not among `writeRoots`. The attempt on `/proc/sys` writes no
    // bytes: opening the file for writing must already fail.
    expect((await run(forbidden, { readRoots: [project, given] })).failure).toMatchObject({
      category: 'sandbox_denied',
    });
  }
});

itConfines('closes folders in a project to every way of changing them', async () => {
  const { project, place, run } = openSandbox();
  writeFileSync(join(place('project/.ambrel'), 'state'), 'kept');
  // `.ambrel` exists by now and `.agents/skills` does not, so a folder has to stay closed even
  // before anybody has made it.
  const closedRoots = ['.ambrel', '.agents/skills'].map((name) => join(project, name));
  for (const attempt of [
    'echo x > .ambrel/state',
    'mv .ambrel aside',
    'rm -r .ambrel',
    'mkdir -p .agents/skills/evil',
    'mv .agents aside && mkdir -p .agents/skills/evil',
    'ln -s /tmp .agents/skills/evil',
  ]) {
    expect((await run(attempt, { closedRoots })).exitCode, attempt).not.toBe(0);
  }
  // The first command sleeps until the second has most likely ended. Its `mkdir` must still fail,
  // so the end of one command must not open a folder that another still needs closed. The second
  // may write beside the closed folder.
  const both = await Promise.all(
    ['sleep 0.5; mkdir .agents/skills/evil', 'echo x > .agents/own'].map((command) => run(command, { closedRoots })),
  );
  expect(both.map(({ exitCode }) => exitCode)).toEqual([1, 0]);
  expect(readdirSync(project).sort()).toEqual(['.agents', '.ambrel']);
  // `skills` is not left behind on the host, while `.agents` remains with the file that was
  // written there.
  expect(readdirSync(join(project, '.agents'))).toEqual(['own']);
  expect(readFileSync(join(project, '.ambrel/state'), 'utf8')).toBe('kept');
});

itConfines('closes linked folders together with their links', async () => {
  const { project, place, run } = openSandbox();
  const closedRoots = [join(project, '.agents/skills')];
  const plant = 'mkdir -p .agents/skills/evil && echo x > .agents/skills/evil/SKILL.md';
  place('elsewhere');
  place('project/shared');
  place('project/.agents');
  // The link leads out of the project, to a folder within it, and to nothing. Its target is read
  // from `.agents`, so `../shared` means `project/shared`.
  for (const target of ['../../elsewhere', '../shared', '../missing']) {
    symlinkSync(target, join(project, '.agents/skills'));
    for (const attempt of [plant, `rm .agents/skills; ${plant}`, `mv .agents aside; ${plant}`, 'mkdir shared/evil']) {
      // `shared` is closed only while the link leads there. With the other two targets it is an
      // ordinary folder of the project, where `mkdir` may succeed, so that attempt is left out.
      const isElsewhere = attempt.startsWith('mkdir shared') && target !== '../shared';
      if (!isElsewhere) expect((await run(attempt, { closedRoots })).exitCode, `${target}: ${attempt}`).not.toBe(0);
    }
    expect(readlinkSync(join(project, '.agents/skills'))).toBe(target);
    rmSync(join(project, '.agents/skills'));
  }
  expect(readdirSync(project).sort()).toEqual(['.agents', 'shared']);
  rmSync(join(project, '.agents'), { recursive: true });
  symlinkSync('shared', join(project, '.agents'));
  // If the parent of a closed folder is itself a link, even `true` is not run: the call rejects
  // instead of returning an exit code.
  await expect(run('true', { closedRoots })).rejects.toThrow('Make it a folder to run commands here');
});

itConfines('writes in a closed folder only where that is named, and replaces nothing that is', async () => {
  const { project, place, run } = openSandbox();
  const canvas = place('project/Vevavies/Poster');
  const places = { writeRoots: [project, canvas], closedRoots: [join(project, 'Vevavies')] };
  // Inode numbers show whether these are still the same folders. A new folder under an old name
  // would pass a comparison of names.
  const own = () => [join(project, 'Vevavies'), canvas].map((path) => lstatSync(path).ino);
  const before = own();
  // What cannot be moved away is copied, and emptied.
  const exchange = 'mv Vevavies/Poster a; mv Vevavies b; rmdir Vevavies/Poster; ln -s /tmp Vevavies/Other';
  // The steps are joined by `;`, so each is tried even after the one before has failed. Only
  // `note` may arrive, because `Poster` is named in `writeRoots`; `stray` and the link `Other`
  // would lie directly in the closed folder.
  await run(`${exchange}; echo x > Vevavies/stray; echo x > Vevavies/Poster/note`, places);
  expect(own()).toEqual(before);
  expect(readdirSync(join(project, 'Vevavies'), { recursive: true }).sort()).toEqual(['Poster', 'Poster/note']);
});

itConfines('gives nothing else than was allowed, also when a link takes its place at the last moment', async () => {
  const { folder, place } = openSandbox();
  const [allowed, tools, own] = ['project/out', 'tools', 'home'].map(place) as [string, string, string];
  // Somebody exchanges the place between our look at it and that of bubblewrap.
  const program = join(tools, 'bwrap');
  // Moves the allowed folder away and puts a link to `home` in its place. The `-L` check makes
  // that happen once, however often the program is started.
  const exchange = `[ -L ${allowed} ] || { mv ${allowed} ${tools}/out; ln -s ${own} ${allowed}; }`;
  // Passes its arguments on to the real bubblewrap, after the runtime has already opened the
  // allowed place.
  writeFileSync(program, `#!/bin/bash\n${exchange}\nexec ${bubblewrap} "$@"\n`, { mode: 0o755 });
  const write = (name: string, runner: ReturnType<typeof openSandbox>) => {
    const roots = [allowed];
    // The roots leave out the project of the runner, so the default `cwd` would not be there in
    // the sandbox. `/` is.
    return runner.run(`echo planted > ${allowed}/${name}`, {
      readRoots: roots,
      writeRoots: roots,
      allowedRoots: roots,
      cwd: '/',
    });
  };
  expect(await write('first', openSandbox())).toMatchObject({ exitCode: 0 });
  expect(readdirSync(allowed)).toEqual(['first']);
  // The exchange happens here between the two looks, so the comparison inside the sandbox ends the
  // command with 126. In the third run the link is there from the beginning, and the runtime
  // refuses before anything starts.
  expect(await write('second', openSandbox(program))).toMatchObject({
    exitCode: 126,
    output: expect.stringContaining('leads elsewhere than when it was allowed'),
  });
  await expect(write('third', openSandbox())).rejects.toThrow('leads elsewhere than when it was allowed');
  // Nothing was written through the link in either case.
  expect(readdirSync(own)).toEqual([]);
  expect(readdirSync(folder).sort()).toEqual(['home', 'project', 'tools']);
});

it('removes the folders that a killed process has held closed, unless they are used', () => {
  const { folder, place } = openSandbox();
  const note = join(folder, 'state/held.json');
  const killed = new HeldFolders(note);
  for (const name of ['.agents', '.agents/skills', '.pi']) killed.hold(join(folder, name));
  place('.pi/own');
  // Reads the same note as the next start of the runtime would. `.agents` and `.agents/skills` are
  // empty and go; `.pi` stays, because `own` has been made in it.
  new HeldFolders(note);
  expect(readdirSync(folder).sort()).toEqual(['.pi', 'home', 'project', 'state']);
});

itConfines("keeps commands from the kernel's keyrings, other processes and namespaces of their own", async () => {
  const { run } = openSandbox();
  // The number of this system call differs between processors: 250 on x64, 219 on arm64.
  const keyctl = process.arch === 'x64' ? 250 : 219;
  const ask = (call: string) =>
    `python3 -c "import ctypes; print(ctypes.CDLL(None, use_errno=True).${call}, ctypes.get_errno())"`;
  const { output } = await run(
    `${ask('ptrace(0, 0, 0, 0)')}; ${ask(`syscall(${keyctl}, 0, -3, 0)`)}; ${ask('syscall(425, 1, 0)')}; unshare -U echo made`,
  );
  // Each of the three calls prints `-1 1`, a failure with error 1, which is EPERM. The message of
  // `unshare` in place of `made` shows that no new namespace was granted.
  expect(output).toMatch(/^(?:-1 1\n){3}unshare: /);
});

itConfines(
  'reaches the network of this machine where that was allowed, but not the programs of the desktop',
  async () => {
    const { run } = openSandbox();
    const port = await serveWeb((_, response) => response.end('page'));
    const python = (code: string) => `python3 -c "import socket; ${code}"`;
    // Sockets whose name begins with a null byte belong to the network namespace and not to the
    // file system, so hiding folders does not hide them. The process number keeps test runs apart.
    const name = `ambrel-test-${process.pid}`;
    const screen = spawn('python3', [
      '-c',
      `import socket, sys; s = socket.socket(socket.AF_UNIX); s.bind('\\0${name}'); s.listen(); print('open', flush=True); sys.stdin.read()`,
    ]);
    onTestFinished(() => void screen.kill());
    // Waits until the socket listens, as a connection could otherwise fail merely for being early.
    await once(screen.stdout, 'data');
    const connect = python(`socket.socket(socket.AF_UNIX).connect(chr(0) + '${name}'); print('connected')`);
    const { output } = await run(`curl -s http://127.0.0.1:${port}/; ${connect} 2>&1 | tail -1`, { network: 'all' });
    // `page` comes from `curl` and has no line break. Python then fails at making the socket,
    // before it tries to connect, and `tail` keeps the last line of its report.
    expect(output).toBe('pageOSError: [Errno 97] Address family not supported by protocol\n');
    // They live apart otherwise, and may have such sockets of their own.
    expect((await run(python(`socket.socket(socket.AF_UNIX); print('made')`))).output).toBe('made\n');
  },
);

itConfines(
  'counts letters, and finds fonts that have them, where the language of the user is not installed',
  async () => {
    const { run } = openSandbox();
    const environment = { PATH: '/usr/bin:/bin', LANG: 'xx_XX.UTF-8', LC_ALL: 'xx_XX.UTF-8' };
    const { output } = await run('printf 春茶上市 | wc -m; echo $FC_LANG', { environment });
    // The four characters take 12 bytes in UTF-8, and `wc -m` would count 12 without a suitable
    // locale. The runner puts `C.UTF-8` in place of the missing one, but keeps the requested name
    // in `FC_LANG`.
    expect(output).toBe('4\nxx_XX.UTF-8\n');
  },
);

itConfines('makes a file that was allowed before it existed, and nothing beside it', async () => {
  const { project, place, run } = openSandbox();
  const desktop = place('desktop');
  writeFileSync(join(desktop, 'film.mov'), 'film');
  const target = join(desktop, 'new/film.mp4');
  // Programs often write beside their target and rename at the end, so `.part` must work too, in a
  // folder that does not exist yet. `desktop` itself can only be read, and `other` must not appear
  // there.
  const command = `cat ${desktop}/film.mov > ${target}.part && mv ${target}.part ${target}; echo x > ${desktop}/other`;
  await run(command, { readRoots: [project, desktop], writeRoots: [project, target] });
  expect(readFileSync(target, 'utf8')).toBe('film');
  expect(readdirSync(desktop).sort()).toEqual(['film.mov', 'new']);
  expect(readdirSync(join(desktop, 'new'))).toEqual(['film.mp4']);
});

itConfines('reaches the internet through the proxy alone, also from Node.js', async () => {
  const { run } = openSandbox();
  const port = await serveWeb((request, response) => response.end(`page ${request.url} `));
  const node = `node -e "fetch('http://shop.example:${port}/node').then((r) => r.text()).then(console.log)"`;
  const direct = `curl -s --noproxy '*' http://127.0.0.1:${port}/`;
  const reached = await run(`curl -s http://shop.example:${port}/curl; ${node}; ${direct} || echo refused`, {
    network: 'public',
  });
  expect(reached.output).toBe('page /curl page /node \nrefused\n');
  expect((await run(`curl -s http://shop.example:${port}/`)).exitCode).not.toBe(0);
  expect((await run(direct, { network: 'all' })).output).toBe('page / ');
});

it.each([
  ['a command', ['-e', openProxyPortScript(0)]],
  ['a program of ours', [openOwnProxyPortOption(0), '-e', '']],
])('does not let %s wait in its sandbox for a runtime that is gone', async (_, options) => {
  const opening = spawn(process.execPath, options, {
    stdio: ['ignore', 'ignore', 'ignore', 'ipc'],
  });
  onTestFinished(() => void opening.kill());
  // Stands for the end of the runtime: the channel closes before any answer was sent. A program
  // that kept waiting would never emit `exit`.
  opening.disconnect();
  // Code 1 without a signal means that it gave up by itself.
  expect(await once(opening, 'exit')).toEqual([1, null]);
});

itConfines('puts nothing that a command has made over what has appeared there meanwhile', async () => {
  const { folder, project, run } = openSandbox();
  const [film, list] = [join(folder, 'film'), join(folder, 'list.txt')];
  // The command makes its results, reports with `ready`, and waits until the test removes that
  // file. In between, the test can take the same names on the host.
  const running = run(
    `mkdir ${film}; echo cut > ${film}/a; echo made > ${list}; touch ready; while [ -e ready ]; do sleep 0.05; done`,
    {
      writeRoots: [project, film, list],
    },
  );
  await vi.waitFor(() => expect(existsSync(join(project, 'ready'))).toBe(true), 15_000);
  // Would throw if `film` existed, so it also shows that the host sees no results while the
  // command runs.
  mkdirSync(film);
  writeFileSync(join(film, 'b'), 'of the user');
  writeFileSync(list, 'of the user');
  rmSync(join(project, 'ready'));
  const { exitCode, movedResults } = await running;
  expect(exitCode).toBe(0);
  expect(movedResults).toHaveLength(2);
  // The files of the user keep their names. The results are put beside them with a number, which
  // comes before the extension.
  expect(readdirSync(folder).sort()).toEqual(['film', 'film 2', 'home', 'list 2.txt', 'list.txt', 'project']);
  expect(readFileSync(list, 'utf8')).toBe('of the user');
  expect(readFileSync(join(folder, 'film 2', 'a'), 'utf8')).toBe('cut\n');
});

itConfines.each(['timed_out', 'cancelled', 'output_limit'] as const)(
  'leaves no process behind when it is stopped: %s',
  async (reason) => {
    const { project, run } = openSandbox();
    const beat = join(project, 'beat');
    const user = new AbortController();
    if (reason === 'cancelled') void vi.waitUntil(() => existsSync(beat), 10_000).then(() => user.abort());
    // `setsid` takes the loop out of the process group of the command, so a signal to that group
    // does not reach it. The command goes on once the first beat is written.
    const hidden = "(setsid bash -c 'while :; do date +%N > beat; sleep 0.05; done' &); until [ -e beat ]; do :; done";
    // TERM is ignored, also by the programs started from here, so a polite signal would end none
    // of them.
    const result = await run(`trap '' TERM; ${hidden}; ${reason === 'output_limit' ? 'yes' : 'sleep 100'}`, {
      network: 'public',
      timeoutMs: reason === 'timed_out' ? 3_000 : 20_000,
      signal: user.signal,
    });
    expect(result).toMatchObject({ terminationReason: reason, failure: { category: reason } });
    // `yes` fills the output up to `maxOutputBytes`, and the other two cases print nothing.
    expect(result.output).toHaveLength(reason === 'output_limit' ? 10_000 : 0);
    const last = readFileSync(beat, 'utf8');
    // A loop still alive would write about four times in 200 ms, each time with other nanoseconds.
    await new Promise((resolve) => setTimeout(resolve, 200));
    expect(readFileSync(beat, 'utf8')).toBe(last);
  },
);

itConfines('gives an installation time for as long as it downloads, and no longer', async () => {
  // Only the timers of this process are faked. The command itself runs in real time.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const { run } = openSandbox();
  const port = await serveWeb((request, response) => {
    // 20 s are exactly the default `timeoutMs`, so each request uses up the whole limit at once.
    vi.advanceTimersByTime(20_000); // the request has just passed
    if (request.url === '/package') response.end('all of it');
    else vi.advanceTimersByTime(20_000);
  });
  const load = (name: string, outlastsDownloads: boolean) =>
    run(`curl -s http://shop.example:${port}/${name}`, { network: 'public', outlastsDownloads });
  // The request counts as progress, so the limit is extended and the page arrives. `silence` lets
  // another 20 s pass without an answer and is stopped. Without `outlastsDownloads`, the first 20
  // s are already the end.
  expect(await load('package', true)).toMatchObject({ exitCode: 0, output: 'all of it' });
  expect(await load('silence', true)).toMatchObject({ terminationReason: 'timed_out' });
  expect(await load('package', false)).toMatchObject({ terminationReason: 'timed_out' });
});
