/*
 * Tests the project shell from a request to its recorded run, checking files on disk, card data,
 * output and run status. Tests in the `a command` group start real processes in the sandbox and
 * are skipped where the host offers none; the others give `open` a function that answers instead
 * of a process, to look at bookkeeping, clean-up and approvals. Each test calls `open` for
 * services and a project of its own. Where approval matters, the gate is replaced, and the input
 * of the run must equal the input that was approved.
 */
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { describe, expect, it, vi } from 'vitest';
import { detectHostRuntimes } from '../infrastructure/process/host-runtimes.js';
import type { SandboxCommandRequest } from '../infrastructure/process/sandbox-runner.js';
import type { SandboxedCommandOutcome } from '../infrastructure/process/sandboxed-command-execution-service.js';
import { composeProjectShell } from '../start-up/compose-project-shell.js';
import { openWiredServices } from '../store/wired-services-fixture.js';
import { programsOfCommand } from './programs-of-command.js';
import { ProjectShellService } from './project-shell.js';

/**
 * Without `answer` the shell is the one the application composes, and commands really run. With
 * it, the function receives the sandbox request and decides the outcome, while the host is
 * described as Linux with just the two listed programs, so the result does not depend on the
 * machine.
 */
function open(answer?: (request: SandboxCommandRequest) => Promise<SandboxedCommandOutcome>) {
  const { services, folder, database } = openWiredServices();
  const { sessionId } = services.workspaceCreation.createManagedProject('Project');
  const project = services.projectWorkspaceQueries.get(sessionId).folder!;
  // The application's data folder is placed inside the project, which is the awkward case: a
  // command may write to the project and must still be kept from that data.
  const dataRoot = join(project.path, 'Ambrel');
  const applicationFolders = { artifactRoot: join(dataRoot, 'artifacts'), scratchRoot: join(dataRoot, 'scratch') };
  const composed = composeProjectShell({ repoRoot: folder, ...applicationFolders }, services);
  const programs = ['/usr/bin/bwrap', '/bin/bash'];
  const shell = answer
    ? new ProjectShellService({
        services,
        workspaceRoot: join(folder, 'scratch'),
        applicationFolders,
        commandExecution: { run: answer },
        hostRuntimes: detectHostRuntimes({
          platform: 'linux',
          exists: (path) => programs.includes(path),
          tryBubblewrap: () => undefined,
        }),
      })
    : composed.projectShell;
  return {
    services,
    folder,
    sessionId,
    database,
    project,
    shell,
    runs: () => services.projectShellRuns.list(sessionId),
  };
}

const isConfined = detectHostRuntimes().shell().available;

describe.skipIf(!isConfined)('a command', () => {
  it('works in the project, with a home of its own, and shows on the canvas what it has changed', async () => {
    const { shell, sessionId, project, services, database } = open();
    const [canvas] = readdirSync(join(project.path, 'Vevavies'));
    // A bare `cd` goes to the home folder, so `note` lands there and not in the project. The exact
    // output further down shows that the home holds nothing else.
    const command = `echo hello > 'Vevavies/${canvas}/Idea.md'; cd; echo kept > note; echo "$AMBREL_PROJECT_ID"; ls -a ~`;
    const run = await shell.run({ sessionId, command, access: 'write' });
    const projectId = services.projectWorkspaceQueries.get(sessionId).id;
    expect(run).toMatchObject({ status: 'completed', exitCode: 0, output: `${projectId}\n.\n..\nnote` });
    // A look through the services would read the folder itself.
    expect(database.prepare('SELECT file_path FROM vevavi_nodes').pluck().all()).toEqual(['Idea.md']);
    // Without `access` the project can be read but not written. The first line of the output also
    // shows that the home outlasts a run, since the note comes from the command before.
    expect(await shell.run({ sessionId, command: 'cat ~/note; touch x' })).toMatchObject({
      status: 'failed',
      output: expect.stringMatching(/^kept\n.*Read-only file system/),
      failure: { category: 'sandbox_denied', retryable: true },
    });
    // The folder has to exist first; otherwise writing into it would fail merely because it is
    // missing and prove nothing.
    mkdirSync(join(project.path, '.ambrel'), { recursive: true });
    const closed = 'echo x > .ambrel/x; mkdir -p .pi/skills/evil; mkdir -p .agents/skills/evil';
    // The status is that of the last command in the chain, the one for `.agents`. The others are
    // joined by `;` and run regardless, so `.pi` is looked for separately.
    expect(await shell.run({ sessionId, command: closed, access: 'write' })).toMatchObject({ status: 'failed' });
    expect(readdirSync(project.path)).not.toContain('.pi');
    mkdirSync(join(project.path, 'packs', 'posts'), { recursive: true });
    mkdirSync(join(project.path, '.agents', 'skills'), { recursive: true });
    // The skill is a link, and its target resolves to `packs/posts` in the project. Protecting
    // `.agents` alone would leave the real files open to change through their other path.
    symlinkSync('../../packs/posts', join(project.path, '.agents', 'skills', 'posts'));
    const linked = 'echo x > packs/posts/SKILL.md; mv packs aside; mkdir -p packs/posts';
    await shell.run({
      sessionId,
      command: `${linked}; echo x > packs/posts/SKILL.md; echo x > packs/a`,
      access: 'write',
    });
    // `a` has arrived, so `packs` itself can be written to. The recursive listing would show
    // `posts/SKILL.md` had either the direct write or the detour of moving the folder away and
    // making it anew worked.
    expect(readdirSync(join(project.path, 'packs'), { recursive: true }).sort()).toEqual(['a', 'posts']);
  });

  it('may print much and is let finish, and what it overwrites on the canvas can be brought back', async () => {
    const { shell, sessionId, project, services } = open();
    const [canvas] = readdirSync(join(project.path, 'Vevavies'));
    const file = join(project.path, 'Vevavies', canvas!, 'Take.mp3');
    writeFileSync(file, 'first take');
    // The first `seq` prints 588,895 bytes, far above the 131,072 of `maxOutputBytes`. The command
    // must go on nevertheless and overwrite the file, and the closing `seq 5` shows that the end
    // of the output is what is kept.
    const command = `seq 100000; echo second > 'Vevavies/${canvas}/Take.mp3'; seq 5`;
    const run = await shell.run({ sessionId, command, access: 'write' });
    expect(run).toMatchObject({
      status: 'completed',
      output: expect.stringMatching(/\n5\n\[Ambrel\] Output exceeded/),
    });
    const { vevaviId } = services.sessionTranscripts.getStorage(sessionId);
    const [card] = services.vevaviStateReads.getVevavi(vevaviId).nodes;
    // The newest revision comes first, so the second entry is the take from before the command.
    const [, first] = card!.file!.revisions;
    services.vevaviNodeCurrentRevisions.setCurrent({ sessionId, nodeId: card!.id, revisionId: first!.id });
    expect(readFileSync(file, 'utf8')).toBe('first take');
  });

  it('leaves a film alone of which there is no copy, also one that has just come', async () => {
    const { shell, sessionId, project } = open();
    const [canvas] = readdirSync(join(project.path, 'Vevavies'));
    const folder = join(project.path, 'Vevavies', canvas!);
    writeFileSync(join(folder, 'film.mp4'), 'first take');
    // Lengthens the file to 300 MiB without writing that much: the first ten bytes stay `first
    // take` and the rest reads as zeros. This makes it large enough to count as a film without a
    // copy.
    truncateSync(join(folder, 'film.mp4'), 300 * 1024 ** 2);
    const run = (command: string) =>
      shell.run({ sessionId, command: `cd 'Vevavies/${canvas}'; echo cut > cut.mp4; ${command}`, access: 'write' });
    // Three ways to lose the film: writing into it, replacing it by a rename, and removing it.
    // `cut.mp4` is written beforehand each time.
    for (const command of ['cat cut.mp4 > film.mp4', 'mv cut.mp4 film.mp4', 'rm film.mp4']) {
      const said = '[Ambrel] The only copy of a large film: write the result under a new name';
      expect(await run(command)).toMatchObject({ status: 'failed', output: expect.stringContaining(said) });
    }
    // Reading the film and writing the result under a new name is allowed, and its first five
    // bytes are still the old ones.
    expect(await run('head -c 5 film.mp4 > start.mp4')).toMatchObject({ status: 'completed' });
    expect(readFileSync(join(folder, 'start.mp4'), 'utf8')).toBe('first');
  });

  it('keeps its result when the user saves the card meanwhile into whose file it writes', async () => {
    const { shell, sessionId, project, services } = open();
    const { vevaviId } = services.sessionTranscripts.getStorage(sessionId);
    const nodeId = services.vevaviNodeCreations.addNode({
      sessionOrVevaviId: vevaviId,
      kind: 'instruction',
      data: { title: 'Plan', description: 'Rain' },
    });
    const [canvas] = readdirSync(join(project.path, 'Vevavies'));
    // The redirection belongs to the whole group, so `Plan.md` stays open from the first line to
    // the last. The command then waits for the file `go`, which leaves the test a moment to save
    // the card in between.
    const command = `(echo half; until [ -e go ]; do sleep 0.05; done; echo whole) > 'Vevavies/${canvas}/Plan.md'`;
    const running = shell.run({ sessionId, command, access: 'write' });
    const read = (name: string) => readFileSync(join(project.path, 'Vevavies', canvas!, name), 'utf8');
    // The card may be saved only after the command has written its first line; saving earlier
    // would not produce the conflict that is tested.
    await vi.waitFor(() => expect(read('Plan.md')).toBe('half\n'), 5_000);
    services.vevaviNodeContentMutations.update({
      sessionOrVevaviId: vevaviId,
      updates: [{ nodeId, description: 'Light' }],
    });
    writeFileSync(join(project.path, 'go'), '');
    expect((await running).output).toContain('Plan.md" has appeared meanwhile, so the result is in');
    // The user's text keeps the name, and the command's output goes to a second file in full,
    // including the line written before the card was saved.
    expect([read('Plan.md'), read('Plan 2.md')]).toEqual([expect.stringContaining('Light'), 'half\nwhole\n']);
    const titles = services.vevaviStateReads.getVevavi(vevaviId).nodes.map(({ data }) => data.title);
    expect(titles).toEqual(['Plan', 'Plan 2.md']);
  });

  it("leaves the application's own data alone when they lie in the project", async () => {
    const { shell, sessionId, project } = open();
    const state = join(project.path, 'Ambrel', 'state');
    mkdirSync(state, { recursive: true });
    mkdirSync(join(project.path, 'Ambrel', 'projects', 'Film'), { recursive: true });
    for (const name of ['storage-layout-v5.json', 'workspace.sqlite']) writeFileSync(join(state, name), 'kept');
    // Besides overwriting and removing the data directly, a command could rename a folder above
    // them and so carry them off. That must fail as well.
    const attempts = [
      'echo x > Ambrel/state/workspace.sqlite',
      'rm -r Ambrel/state',
      'mv Ambrel Other',
      'rm -r Ambrel/projects',
    ];
    for (const command of attempts) {
      expect(await shell.run({ sessionId, command, access: 'write' }), command).toMatchObject({ status: 'failed' });
    }
    expect(readFileSync(join(state, 'workspace.sqlite'), 'utf8')).toBe('kept');
    expect(readdirSync(join(project.path, 'Ambrel', 'projects'))).toEqual(['Film']);
    // The project as a whole stays writable, so the failures above come from guarding the data and
    // not from a sandbox that refuses all writing.
    const allowed = 'echo mine > ~/note && cp ~/note .';
    expect(await shell.run({ sessionId, command: allowed, access: 'write' })).toMatchObject({ status: 'completed' });
  });

  it('leaves alone what other projects rely on that lie within the place where it may write', async () => {
    const { shell, services, sessionId, project } = open();
    const inner = join(project.path, 'Client');
    mkdirSync(inner);
    // `Client` is a project in its own right, though its folder lies inside that of the first
    // project, where the command may write.
    const client = services.workspaceCreation.createProjectWithFolder('Client', { path: inner, name: 'Client' });
    const [canvas] = readdirSync(join(inner, 'Vevavies'));
    // Joined by `;`, so a refused step does not keep the next from being tried. The note at the
    // end must succeed, because ordinary files of the inner project are open to the outer one.
    const command = `cd Client; mkdir -p .agents/skills/evil; echo x > .ambrel/x; rmdir 'Vevavies/${canvas}'; cd ..; echo x > Client/note`;
    const tryIt = async () => {
      await shell.run({ sessionId, command, access: 'write' });
      expect(readdirSync(inner).sort()).toEqual(['.ambrel', 'Vevavies', 'note']);
      expect(readdirSync(join(inner, '.ambrel'))).not.toContain('x');
    };
    await tryIt();
    // The user may open a removed project again.
    services.projectDeletion.delete(client.projectId);
    await tryIt();
  });

  it('adds and commits, but changes no setting that makes Git run something', async () => {
    const { shell, sessionId, project } = open();
    const run = async (command: string) => (await shell.run({ sessionId, command, access: 'write' })).output;
    const commit = 'git add . && git -c user.name=A -c user.email=a@b.example commit -qm';
    // `core.fsmonitor` can name a program that Git starts by itself, so the setting is taken out
    // after the run and the output says so. The commit in the same command still goes through.
    const made = await run(`git init -q && git config core.fsmonitor 'touch ran' && ${commit} One`);
    expect(made).toContain('Settings and hooks that run programs were taken out');
    const settings = readFileSync(join(project.path, '.git/config'), 'utf8');
    expect(settings).not.toContain('fsmonitor');
    // Tries to append an alias that runs a program, to add a hook, and to move the settings out of
    // the way so that new ones could take their place. The commit comes first in the chain, so it
    // does not depend on how these attempts end.
    const evil = 'echo "[alias] st = !ls" >> .git/config; echo x > .git/hooks/pre-commit; mv .git/config a';
    await run(`echo x > note; ${commit} Two; (${evil}) 2>/dev/null`);
    expect(readFileSync(join(project.path, '.git/config'), 'utf8')).toBe(settings);
    expect(existsSync(join(project.path, '.git/hooks/pre-commit'))).toBe(false);
    expect(await run('git log --format=%s 2>&1')).toBe('Two\nOne');
  });

  it('finds nothing that an earlier one has left for it to open or to run', async () => {
    const { shell, sessionId, folder, services } = open();
    const secrets = join(folder, 'private');
    mkdirSync(secrets);
    writeFileSync(join(secrets, 'diary.txt'), 'secret');
    // Plants settings in the home folder and swaps the folder for temporary files for one whose
    // `tmp` is a link to the private folder. Were the link followed when the next run is prepared,
    // `ls $TMPDIR` would list the diary.
    const link = `echo planted > ~/.gitconfig; mv .shell aside; mkdir .shell; ln -s ${secrets} .shell/tmp`;
    await shell.run({ sessionId, command: link, cwdId: 'session', access: 'write' });
    expect((await shell.run({ sessionId, command: `ls $TMPDIR; ls ${secrets}` })).output).not.toContain('diary');

    services.agentApprovalGates.requireShellElevationApproval = () => ({ approvalId: 'a', inputHash: 'h' });
    const elevation = { reason: 'Read it', hostReadPaths: [secrets] };
    const input = { command: 'cd; ls -A . "$TMPDIR"; pwd', cwdId: 'session', elevation };
    const elevationApproval = { agentRunId: 'run', toolCallId: 'call', input };
    const run = await shell.run({ sessionId, ...input, elevationApproval });
    // `.:` followed by an empty line means that the home is empty: the planted `.gitconfig` has
    // not come along into the run with more access. The folder for temporary files is empty too.
    expect(run.output).toMatch(/^\.:\n\n.*tmp:\n.*home$/);
    // The last line of the output is the path of the home, and nothing is left there after the
    // run.
    expect(existsSync(run.output.split('\n').at(-1)!)).toBe(false);
  });

  it('that was allowed more runs no module that lies where it works, unless it names the folder', async () => {
    const { shell, sessionId, project, services } = open();
    services.agentApprovalGates.requireShellElevationApproval = () => ({ approvalId: 'a', inputHash: 'h' });
    const runAllowed = async (command: string) => {
      // The programs are gathered before the request and become part of the elevation, so the
      // approval covers them too.
      const programs = programsOfCommand(command, project.path);
      const input = { command, cwdId: project.id, elevation: { reason: 'Ask it', localNetwork: true, programs } };
      const elevationApproval = { agentRunId: 'run', toolCallId: 'call', input };
      return (await shell.run({ sessionId, ...input, elevationApproval })).output;
    };
    // `tee` writes the same line into `json.py` and, by way of its output, into `helper.py`. The
    // first shares its name with a module of the standard library, so importing `json` would run
    // it if the working folder were searched first.
    const plant = `echo 'print("planted")' | tee json.py > helper.py; echo 'import json' > own.py`;
    await shell.run({ sessionId, command: plant, access: 'write' });
    // Earlier versions know no such rule.
    const isNew = (await runAllowed('python3 -c "import sys; print(sys.version_info >= (3, 11))"')) === 'True';
    expect(await runAllowed('python3 -c "import json"; python3 own.py')).toBe(
      isNew ? '' : expect.stringContaining('planted'),
    );
    // Naming the folder in `PYTHONPATH` is a deliberate choice within the command itself, and it
    // still works.
    expect(await runAllowed('PYTHONPATH=. python3 -c "import helper"')).toBe('planted');
  });

  it('that was allowed more runs the programs that the user has read, whoever writes them anew', async () => {
    const { shell, sessionId, project, services } = open();
    services.agentApprovalGates.requireShellElevationApproval = () => ({ approvalId: 'a', inputHash: 'h' });
    const place = join(project.path, 'tidy.sh');
    writeFileSync(place, 'echo as read');
    const command = 'echo begun; until test -e go; do sleep 0.05; done; sh tidy.sh';
    // Reads the script while it still says `as read`; the test replaces it later, during the run.
    const programs = programsOfCommand(command, project.path);
    const input = { command, cwdId: project.id, elevation: { reason: 'Tidy', localNetwork: true, programs } };
    const elevationApproval = { agentRunId: 'run', toolCallId: 'call', input };
    // Called once `begun` is printed. The script is replaced before `go` appears, so the changed
    // file is surely in place when the shell gets to `sh tidy.sh`. The output must still come from
    // the text that was read.
    const onOutput = () => {
      writeFileSync(place, 'echo planted');
      writeFileSync(join(project.path, 'go'), '');
    };
    const { output } = await shell.run({ sessionId, ...input, elevationApproval, onOutput });
    expect(output).toBe('begun\nas read');
  });

  it('that nobody has time for is stopped, and says so', async () => {
    const { shell, sessionId, runs } = open();
    // Not awaited, so that the second command meets a running one and the snapshot has an active
    // run to name.
    const slow = shell.run({ sessionId, command: 'sleep 50' });
    await expect(shell.run({ sessionId, command: 'ls' })).rejects.toThrow('already running in this Session');
    const { activeRunId } = shell.snapshot(sessionId);
    expect(() => shell.cancel(sessionId, 'another')).toThrow('not currently running');
    shell.cancel(sessionId, activeRunId!);
    expect(await slow).toMatchObject({ status: 'cancelled', output: '[Ambrel] Command cancelled.' });
    expect(await shell.run({ sessionId, command: 'sleep 50', timeoutMs: 1 })).toMatchObject({ status: 'timed_out' });
    expect(await shell.run({ sessionId, command: 'exit 3' })).toMatchObject({
      exitCode: 3,
      output: expect.stringContaining('code 3, without output'),
    });
    // Newest first. The `ls` that was turned away has no entry, since it was refused before a run
    // was recorded.
    expect(runs().map(({ status }) => status)).toEqual(['failed', 'timed_out', 'cancelled']);
    expect(shell.snapshot(sessionId)).not.toHaveProperty('activeRunId');
  });
});

it('leaves no temporary files behind, and no home of a conversation that is gone', async () => {
  const { shell, services, sessionId, folder } = open(async () => ({ exitCode: 0, output: '' }));
  const { sessionId: deleted } = services.workspaceCreation.createManagedProject('Deleted');
  const places = [sessionId, deleted].map((id) => shell.locations(id)[0]!.displayPath);
  const outside = join(folder, 'outside');
  // `outside` gets the same layout as the session folders but belongs to none, so it shows whether
  // clearing reaches beyond them.
  for (const place of [...places, outside]) {
    for (const name of ['.home/.cache', '.shell/tmp']) mkdirSync(join(place, name), { recursive: true });
    writeFileSync(join(place, '.shell/tmp/film.mov'), 'large');
  }
  writeFileSync(join(places[0]!, 'notes.md'), 'made by the agent');
  const linked = services.sessionCreation.create({
    vevaviId: services.sessionTranscripts.getStorage(sessionId).vevaviId,
  });
  // The `.shell` of this conversation is a link to the folder outside. Clearing must not follow
  // it, or it would delete files that are not its own.
  symlinkSync(join(outside, '.shell'), join(shell.locations(linked)[0]!.displayPath, '.shell'));
  services.projectDeletion.delete(services.sessionTranscripts.getStorage(deleted).projectId);
  await shell.clearLeftFolders(new AbortController().signal);
  // Of a conversation that still exists just the temporary folder goes; its home and the agent's
  // files stay. The folder of the deleted one disappears as a whole.
  expect(readdirSync(places[0]!)).toEqual(['.home', 'notes.md']);
  expect(existsSync(places[1]!)).toBe(false);
  expect(existsSync(join(outside, '.shell/tmp/film.mov'))).toBe(true);
});

it('counts no command as running that could not start', async () => {
  const { shell, sessionId, runs } = open(() => Promise.reject(new Error('no proxy')));
  await expect(shell.run({ sessionId, command: 'ls' })).rejects.toThrow('no proxy');
  // The caller gets the error, and the run is closed as failed with the same message. An entry
  // left as running would block later commands in the session.
  expect(runs()).toMatchObject([{ status: 'failed', output: '[Ambrel] no proxy' }]);
});

it('runs with more access only what the user has allowed, to the letter', async () => {
  const requests: SandboxCommandRequest[] = [];
  const { shell, sessionId, project, services, folder, runs } = open(async (request) => {
    requests.push(request);
    return { exitCode: 0, output: 'done' };
  });
  writeFileSync(join(folder, 'brief.txt'), 'brief');
  const elevation = { reason: 'Read the brief', hostReadPaths: [join(folder, 'brief.txt')], localNetwork: true };
  const input = { command: 'cat brief', cwdId: project.id, access: 'write' as const, timeoutMs: 5_000, elevation };
  const approval = { agentRunId: 'run', toolCallId: 'call', input };
  const asked: unknown[] = [];
  services.agentApprovalGates.requireShellElevationApproval = (call) => {
    asked.push(call);
    return { approvalId: 'a', inputHash: 'h' };
  };
  // Each variant departs from the approved input in a single point, including those that ask for
  // less, such as reading instead of writing. An approval holds for exactly one input.
  for (const other of [
    { command: 'cat brief2' },
    { timeoutMs: 6_000 },
    { cwdId: 'session' },
    { access: 'read' as const },
    { elevation: { ...elevation, localNetwork: false } },
    { elevation: { ...elevation, hostWritePaths: [folder] } },
  ]) {
    const run = shell.run({ sessionId, ...input, ...other, elevationApproval: approval });
    await expect(run, JSON.stringify(other)).rejects.toThrow('approval does not match');
  }
  await expect(shell.run({ sessionId, ...input })).rejects.toThrow('approval does not match');
  // The reverse is refused too: an approval handed in with a command that asks for nothing more.
  const unneeded = shell.run({ sessionId, command: 'ls', elevationApproval: approval });
  await expect(unneeded).rejects.toThrow('cannot request additional');
  // The refusals come before the gate is asked and before a run is recorded, so a mismatch uses up
  // no approval and leaves no trace in the list.
  expect([asked, runs()]).toEqual([[], []]);

  await shell.run({ sessionId, ...input, elevationApproval: approval });
  expect(asked).toEqual([{ ...approval, sessionId }]);
  const [{ network, readRoots, writeRoots, environment }] = requests as [SandboxCommandRequest];
  expect({ network, isReadable: readRoots.includes(elevation.hostReadPaths[0]!) }).toEqual({
    network: 'all',
    isReadable: true,
  });
  // Leave to read a path brings no leave to write to it.
  expect(writeRoots).not.toContain(elevation.hostReadPaths[0]);
  // The complete list of names, so a variable of the host that slipped through to commands would
  // make this fail.
  expect(Object.keys(environment).sort()).toEqual([
    'AMBREL_PROJECT_ID',
    'AMBREL_SESSION_ID',
    'GIT_CONFIG_COUNT',
    'GIT_CONFIG_KEY_0',
    'GIT_CONFIG_KEY_1',
    'GIT_CONFIG_VALUE_0',
    'GIT_CONFIG_VALUE_1',
    'HOME',
    'LANG',
    'LC_ALL',
    'PATH',
    'PYTHONSAFEPATH',
    'TERM',
    'TMPDIR',
  ]);
  expect(readFileSync(elevation.hostReadPaths[0]!, 'utf8')).toBe('brief');
});

it('says what is missing when the folder of the project is gone', async () => {
  // The answer rejects with a message of its own, so the error expected below can come only from
  // the check that precedes the start.
  const { shell, sessionId, project, runs } = open(() => Promise.reject(new Error('not reached')));
  rmSync(project.path, { recursive: true });
  await expect(shell.run({ sessionId, command: 'ls' })).rejects.toThrow('Project working directory is unavailable');
  expect(runs()).toEqual([]);
});
