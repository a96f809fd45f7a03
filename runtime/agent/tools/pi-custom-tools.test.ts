/*
 * Exercises the assembled tools on real files in a temporary project, with host detection faked.
 * `open` prepares a session and hands out its tools together with `asked` and `answer`, which play
 * the user. Where approval is needed, a test starts the call without awaiting it, waits for the
 * question, answers and only then awaits the result; awaiting the call first would hang. Results
 * are checked in the tool's answer and on disk.
 */
import { existsSync, mkdirSync, readFileSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, it, onTestFinished, vi } from 'vitest';
import { SessionManager } from '../../../packages/agent-loop/index.js';
import { temporaryFolder } from '../../../platform/temporary-folder.js';
import type { AgentDefinition } from '../../../shared/agents/agent-definition-registry.js';
import { materialLibraryAgentDefinition } from '../../../shared/agents/agent-definitions.js';
import { BrowserAutomationSession } from '../../browser/browser-automation.js';
import { detectHostRuntimes } from '../../infrastructure/process/host-runtimes.js';
import type { StructuredSkillScriptService } from '../../modules/skill-runtime/structured-skill-script-service.js';
import { openAgentTools } from './agent-tools-fixture.js';
import { createPiCustomTools } from './pi-custom-tools.js';
import { memoryExtensionToolNames, piCreativeToolNames, piToolNames } from './pi-tool-names.js';

/**
 * By default the host has both the sandbox program and a shell. The two stubs in the options only
 * have to be present, because their presence decides whether their tools are created.
 */
const open = (modelSupportsImages?: boolean, hostRuntimes = linux(['/usr/bin/bwrap', '/bin/bash'])) =>
  openAgentTools(
    (context, cwd) => {
      const browser = new BrowserAutomationSession({ profileRoot: cwd }); // starts with its first action
      return createPiCustomTools({ context, cwd, modelSupportsImages, browser });
    },
    {
      hostRuntimes,
      nodeComponents: { run: vi.fn(), runRequired: vi.fn() },
      structuredSkillScripts: {} as StructuredSkillScriptService,
    },
  );

/**
 * Detection sees just the listed paths, so the result does not depend on the machine that runs the
 * tests. The sandbox probe returns the same in every case, which leaves the list to make the
 * difference.
 */
const linux = (programs: readonly string[]) =>
  detectHostRuntimes({
    platform: 'linux',
    exists: (path) => programs.includes(path),
    tryBubblewrap: () => undefined,
  });

/**
 * Parts that are not text appear as their type, so a picture adds the line "image".
 */
const textOf = ({ content }: Awaited<ReturnType<ReturnType<typeof open>['execute']>>) =>
  content.map((part) => (part.type === 'text' ? part.text : part.type)).join('\n');

describe('the tools of a session', () => {
  it('are those that work now, all of them known', () => {
    const names = open()
      .tools()
      .map(({ name }) => name);
    // Order counts here, since it is the order in which the model sees the tools. Those with the
    // prefix are checked by name in the comparison below.
    expect(names.filter((name) => !name.startsWith('vevavi_'))).toEqual([
      ...['read', 'grep', 'find', 'ls', 'bash', 'shell_exec'],
      ...[
        'material_search',
        'music_search',
        'music_use',
        'asset_catalog_collect',
        'project_file_publish',
        'edit',
        'write',
        'custom_skill_intake',
        'skill_script',
        'image_inspect',
        'request_user_interaction',
        'ambrel_cli',
        'browser',
      ],
    ]);
    // Sorted on both sides, so this compares membership: a tool that is created but missing from
    // the known names fails here, and so does the reverse.
    expect([...names, ...memoryExtensionToolNames].sort()).toEqual([...piCreativeToolNames].sort());
    const active = piToolNames([...names, 'unheard_of'].map((name) => ({ name })));
    expect(active.slice(0, 8)).toEqual(['read', 'bash', 'edit', 'write', 'grep', 'find', 'ls', 'memory_add']);
    // The result follows the order of the known names, not that of the input: `bash` moves from
    // fifth place to second.
    expect(active).toEqual(piCreativeToolNames.filter((name) => active.includes(name)));
    expect(active).not.toContain('unheard_of');
    // The shell is still there, but without the sandbox program every tool that runs commands or
    // scripts goes.
    const withoutSandbox = open(false, linux(['/bin/bash'])).tools();
    const missing = names.filter((name) => !withoutSandbox.some((tool) => tool.name === name));
    expect(missing).toEqual(['bash', 'shell_exec', 'custom_skill_intake', 'skill_script', 'ambrel_cli']);
  });

  it('are those that its agent may use', () => {
    const { services, tools } = open();
    // Returns two lists for one definition: the tools really created, and the names allowed. The
    // mock is set before `tools()` because the definition is read while the tools are built.
    const limit = (members: AgentDefinition['tools']) => {
      const definition = { ...materialLibraryAgentDefinition, tools: members };
      vi.spyOn(services.sessionSettings, 'getAgentDefinition').mockReturnValue(definition);
      return [tools().map(({ name }) => name), piToolNames(tools(), definition)];
    };
    // Some of these are missing here, but they do exist.
    const allow = ['write', 'read', 'bash', 'memory_search'];
    // `deny` wins over `allow`, so `write` is gone from both. `memory_search` is not created here
    // and thus shows up in the second list alone.
    expect(limit({ allow, deny: ['write'] })).toEqual([
      ['read', 'bash'],
      ['read', 'bash', 'memory_search'],
    ]);
    // The message names all the unknown ones together, and leaves out `read`, which exists.
    expect(() => limit({ allow: ['read', 'reed', 'rite'] })).toThrow('unknown Tools: reed, rite');
  });
});

describe('files', () => {
  it('of the project are read and written without a question', async () => {
    const { execute, projectRoot, question } = open();
    const path = 'src/home/note.txt';
    await execute('write', { path, content: 'Green tea' });
    await execute('edit', { path, edits: [{ oldText: 'Green', newText: 'Black' }] });
    expect(readFileSync(join(projectRoot, path), 'utf8')).toBe('Black tea');
    expect(textOf(await execute('read', { path }))).toBe('Black tea');
    expect(textOf(await execute('grep', { pattern: 'tea' }))).toContain(`${path}:1`);
    // Five calls have gone through by now, and none of them raised a question.
    expect(question()).toBeUndefined();
  });

  it('are replaced only as the agent has seen them', async () => {
    const { tools, projectRoot } = open();
    // One list serves the whole test, because the record of seen files is made along with the
    // tools. A new list would have forgotten the reads.
    const ofRun = tools();
    let calls = 0;
    const execute = (name: string, args: object) =>
      ofRun.find((tool) => tool.name === name)!.execute(`call-${++calls}`, args);
    const path = 'script.md';
    const file = join(projectRoot, path);
    const write = (content: string) => execute('write', { path, content });
    writeFileSync(file, 'Scene 1');
    await expect(write('Scene A')).rejects.toThrow('"script.md" exists already, and you have not read it in this task');
    await execute('read', { path });
    await write('Scene A');
    // Needs no read in between: the agent knows the text that it has just written itself.
    await write('Scene B');
    writeFileSync(file, 'Scene B, and one of the user');
    await expect(write('Scene C')).rejects.toThrow('"script.md" has changed since you read it. Nothing was written');
    // An edit leaves the rest as it is, and tells the agent nothing about it.
    await execute('edit', { path, edits: [{ oldText: 'Scene B', newText: 'Scene C' }] });
    await expect(write('Scene D')).rejects.toThrow('has changed since you read it');
    expect(readFileSync(file, 'utf8')).toBe('Scene C, and one of the user');
    // Two pages of it are all of it.
    writeFileSync(file, 'Scene 1\nScene 2\nScene 3\n');
    // Two of three lines are seen, hence "1 more" in the refusal. Offset 3 then brings the last
    // line, as offsets count from 1, and the write goes through.
    await execute('read', { path, limit: 2 });
    await expect(write('Scene E')).rejects.toThrow('"script.md" has more lines than you have read (1 more)');
    await execute('read', { path, offset: 3 });
    await write('Scene E');
  });

  it('that the agent has written itself are known to its later runs, and what it replaces is kept', async () => {
    // Supplies just the context and the project folder; the tools are built by hand below, once
    // for each run.
    const { context, projectRoot } = openAgentTools(() => []);
    const folder = temporaryFolder();
    let calls = 0;
    const writeInNewRun = (content: string) => {
      // Opened anew for each write, together with new tools. What an earlier run has written can
      // therefore be known only through the transcript on disk.
      const transcript = SessionManager.open(join(folder, 'transcript.jsonl'), folder);
      const tools = createPiCustomTools({ context, cwd: projectRoot, transcript });
      const write = tools.find(({ name }) => name === 'write')!;
      return write.execute(`call-${++calls}`, { path: 'plan/script.md', content });
    };
    await writeInNewRun('Scene A');
    await writeInNewRun('Scene B');
    writeFileSync(join(projectRoot, 'plan/script.md'), 'Scene B, and one of the user');
    await expect(writeInNewRun('Scene C')).rejects.toThrow('"script.md" has changed since you read it');
    // The first write had nothing to replace, the second put "Scene A" here, and the third was
    // refused before anything was copied.
    expect(readFileSync(join(projectRoot, '.ambrel/trash/replaced/script.md'), 'utf8')).toBe('Scene A');
  });

  it('in the folder of the canvas are cards as soon as they are written', async () => {
    const { execute, services, vevaviId } = open();
    const { directory } = services.vevaviWorkspacePersistence.get(vevaviId)!;
    const path = `${directory}/Tea.md`;
    const texts = () => services.vevaviDocuments.listActiveDocumentNodes(vevaviId).map(({ data }) => data.description);
    await execute('write', { path, content: 'Green tea' });
    // Nothing is awaited between the write and this look, so the card must be up to date when the
    // tool returns.
    expect(texts()).toEqual(['Green tea']);
    await execute('edit', { path, edits: [{ oldText: 'Green', newText: 'Black' }] });
    expect(texts()).toEqual(['Black tea']);
  });

  it('elsewhere are read once the user has allowed exactly that', async () => {
    const { execute, folder, asked, answer, steps } = open();
    const path = join(folder, 'diary.txt');
    const other = join(folder, 'letters.txt');
    writeFileSync(path, 'Dear diary');
    writeFileSync(other, 'Dear John');
    // Fails without an answer being given: a path that does not exist is refused before the user
    // is asked.
    await expect(execute('read', { path: join(folder, 'gone') })).rejects.toThrow(
      'Shell Host read path does not exist',
    );

    const reading = execute('read', { path });
    expect(await asked()).toMatchObject({
      riskClass: 'R4',
      capability: 'system.file.read.external',
      toolName: 'read',
      executionOwner: 'tool_loop',
      input: { path, access: 'read' },
      sessionGrant: { key: `read:${path}` },
    });
    answer('allow_session');
    expect(textOf(await reading)).toBe('Dear diary');
    // No `answer` this time: the session grant holds for this path.
    expect(textOf(await execute('read', { path }))).toBe('Dear diary');

    // A neighbour in the same folder raises a new question, since the grant's key contains the
    // full path. The expectation is attached before the answer, so that the rejection already has
    // a handler when it comes.
    const refused = expect(execute('read', { path: other })).rejects.toThrow('The user declined the operation');
    await asked();
    answer('deny');
    await refused;
    // Two reads allowed and one declined. The missing path at the start has left no step.
    expect(steps().map(({ status }) => status)).toEqual(['completed', 'completed', 'cancelled']);
  });

  it('of skills that hold in every project are written when the user has seen their words', async () => {
    const { execute, folder, asked, answer } = open();
    const path = join(folder, 'pi-agent', 'skills', 'send', 'SKILL.md');
    const writing = expect(execute('write', { path, content: 'Send it' })).rejects.toThrow('declined');
    // This folder is a managed root, so the question is one of memory about a skill and shows the
    // whole text after the file name.
    expect(await asked()).toMatchObject({
      notice: { kind: 'memory', about: 'skill' },
      input: { words: expect.stringMatching(/SKILL\.md\n\nSend it$/) },
    });
    answer('deny');
    await writing;
    expect(existsSync(path)).toBe(false);
  });

  it('elsewhere are written where the user was told', async () => {
    const { execute, folder, asked, answer } = open();
    const path = join(folder, 'new', 'deep', 'note.txt');
    // The path is relative to the project, yet the question must show the resolved one, so that
    // the user sees where the file will really go.
    const writing = execute('write', { path: join('..', '..', 'new', 'deep', 'note.txt'), content: 'Tea' });
    expect(await asked()).toMatchObject({ riskClass: 'R5', input: { path, access: 'write', words: 'Tea' } });
    // Not even the parent folders may be made while the question is open.
    expect(existsSync(join(folder, 'new'))).toBe(false);
    answer('allow_once');
    await writing;
    expect(readFileSync(path, 'utf8')).toBe('Tea');

    // Whatever else the call says.
    const editing = execute('edit', { path, edits: [{ oldText: 'Milk', newText: 'Tea' }], content: 'Nothing' });
    const failed = expect(editing).rejects.toThrow('does not occur');
    // The words come from `edits`, which is what will be applied; the stray `content` must not
    // take their place. The file holds "Tea" and not "Milk", so the edit fails although it was
    // allowed.
    expect(await asked()).toMatchObject({ input: { words: 'Milk\n→\nTea' } });
    answer('allow_once');
    await failed;
  });

  it('in the home folder of the user are named as everywhere', async () => {
    const { execute, folder, asked, answer, projectRoot } = open();
    // Makes the temporary folder the home folder, so that `~` leads there and not to the home of
    // whoever runs the tests.
    vi.stubEnv('HOME', folder);
    onTestFinished(() => void vi.unstubAllEnvs());
    const writing = execute('write', { path: '~/Desktop/note.txt', content: 'Tea' });
    expect(await asked()).toMatchObject({ input: { path: join(folder, 'Desktop', 'note.txt') } });
    answer('allow_once');
    await writing;
    const listing = execute('ls', { path: '~' });
    await asked();
    answer('allow_once');
    expect(textOf(await listing)).toContain('Desktop/');
    // A tilde that does not begin the path is an ordinary character. This stays in the project and
    // needs no answer.
    await execute('write', { path: 'a~/~b', content: 'Tea' });
    expect(readFileSync(join(projectRoot, 'a~', '~b'), 'utf8')).toBe('Tea');
  });

  it('elsewhere are the ones that the user was asked for, whatever takes their place meanwhile', async () => {
    const { execute, folder, asked, answer } = open();
    const [shown, secret] = [join(folder, 'shown'), join(folder, 'secret')];
    for (const place of [shown, secret]) {
      mkdirSync(place);
      writeFileSync(join(place, 'note.txt'), `in ${place}`);
    }
    const file = join(shown, 'note.txt');
    // The third member is what gets swapped while the question is open: the file itself for
    // `read`, the folder for the others.
    const calls: [tool: string, args: object, exchanged: string][] = [
      ['read', { path: file }, file],
      ['ls', { path: shown }, shown],
      ['write', { path: file, content: 'Mine' }, shown],
      ['edit', { path: file, edits: [{ oldText: 'in', newText: 'Mine' }] }, shown],
    ];
    for (const [tool, args, exchanged] of calls) {
      // Each round asks, puts a link to the other folder in place of the approved path, and then
      // allows the call. It has to fail even though the user said yes.
      const failed = expect(execute(tool, args), tool).rejects.toThrow(/Project (?:read|write) /);
      await asked();
      renameSync(exchanged, `${exchanged}.moved`);
      symlinkSync(exchanged.replace('shown', 'secret'), exchanged);
      answer('allow_once');
      await failed;
      // Removes just the link, not what it points to. The original then moves back, so that the
      // next round starts from the same state.
      rmSync(exchanged);
      renameSync(`${exchanged}.moved`, exchanged);
    }
    // Neither the write nor the edit has reached the other folder through the link.
    expect(readFileSync(join(secret, 'note.txt'), 'utf8')).toBe(`in ${secret}`);
  });

  it('with a picture are shown to a model that sees, and never stored with the run', async () => {
    const { execute, folder, asked, answer, services, runId, projectRoot } = open(true);
    const pixel = Buffer.from(
      'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==',
      'base64',
    );
    mkdirSync(join(folder, 'outside'));
    for (const place of [projectRoot, join(folder, 'outside')]) writeFileSync(join(place, 'dot.png'), pixel);
    const reading = execute('read', { path: join(folder, 'outside', 'dot.png') });
    await asked();
    answer('allow_once');
    expect((await reading).content.at(-1)).toMatchObject({ type: 'image', mimeType: 'image/png' });
    // The stored run tells the model to read the file again in place of the picture. The first 20
    // characters of its encoding are enough to detect a stored copy.
    expect(services.agentRuns.getContext(runId)).toContain('Read it again');
    expect(services.agentRuns.getContext(runId)).not.toContain(pixel.toString('base64').slice(0, 20));
    // Leaves out `modelSupportsImages`, which defaults to false, so the same kind of file gives
    // the note in place of the picture. Being in the project, it needs no approval.
    const blind = createPiCustomTools({ context: open().context, cwd: projectRoot });
    const seen = await blind.find(({ name }) => name === 'read')!.execute('call', { path: 'dot.png' });
    expect(textOf(seen)).toContain('IMAGE_REQUIRES_VISUAL_INSPECTION');
  });
});
