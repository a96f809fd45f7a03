/*
 * Tests how skills, settings, extensions and credentials are loaded, mostly from files that `save`
 * writes into a fresh temporary folder. Many cases place something awkward there, such as a pipe,
 * a link that leads back up, an oversized file or a broken head, and expect the sound neighbours
 * to be found all the same. The tests of extensions import real modules from that folder.
 * `ModelRuntime` needs no files: a store in memory and a provider that records the keys it is
 * given take their place.
 */
import { execFileSync, spawn } from 'node:child_process';
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, onTestFinished } from 'vitest';
import {
  AssistantMessageStream,
  type CredentialStore,
  LoopSettings,
  loadSkills,
  ModelRuntime,
  ResourceLoader,
  type StoredCredential,
} from './index.js';
import { testModel } from './testing/test-agent.js';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'resources-'));
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

function save(path: string, content: string): void {
  mkdirSync(dirname(join(folder, path)), { recursive: true });
  writeFileSync(join(folder, path), content);
}

/** Whoever reads it gets the content, once. Without this writer a reader would wait for ever. */
function savePipe(path: string, content: string): void {
  mkdirSync(dirname(join(folder, path)), { recursive: true });
  execFileSync('mkfifo', [join(folder, path)]);
  // Path and content are passed as `$0` and `$1`, so the shell does not interpret them. Opening a
  // pipe for writing blocks until somebody reads, which is why this runs in a process of its own.
  const writer = spawn('sh', ['-c', 'exec printf %s "$1" > "$0"', join(folder, path), content], { stdio: 'ignore' });
  // Where the code under test rightly never opens the pipe, the writer would otherwise wait on
  // after the test.
  onTestFinished(() => void writer.kill());
}

describe('loadSkills', () => {
  // `more` goes straight before the closing dashes, so it has to bring its own line break.
  const skill = (name: string, more = ''): string =>
    `---\nname: ${name}\ndescription: Does ${name}\n${more}---\n# ${name}\n`;
  const load = (...skillPaths: string[]) =>
    loadSkills({ cwd: folder, agentDir: join(folder, 'agent'), skillPaths, includeDefaults: false });

  it('finds skills at any depth, and skips broken ones', () => {
    // A byte order mark at the start and Windows line breaks must not hide the head.
    save(
      'skills/media/draw/SKILL.md',
      `\uFEFF${skill('draw', 'disable-model-invocation: true\n').replaceAll('\n', '\r\n')}`,
    );
    // Lies beneath a folder that is a skill itself, and is not expected as a second one.
    save('skills/media/draw/examples/SKILL.md', skill('inner'));
    save('skills/write/SKILL.md', skill('write'));
    save('skills/broken/SKILL.md', '---\nname: [\n---\n');
    save('skills/nameless/SKILL.md', '---\ndescription: x\n---\n');
    save('skills/.hidden/SKILL.md', skill('hidden'));
    // The link leads from `skills/media/loop` back to `skills`, so a walk that follows links
    // blindly would go round in circles.
    symlinkSync('..', join(folder, 'skills', 'media', 'loop'));
    // `missing` does not exist: such a path adds nothing and does not make the call fail.
    expect(load('skills', 'missing')).toEqual([
      {
        name: 'draw',
        description: 'Does draw',
        filePath: join(folder, 'skills/media/draw/SKILL.md'),
        baseDir: join(folder, 'skills/media/draw'),
        disableModelInvocation: true,
      },
      expect.objectContaining({ name: 'write', disableModelInvocation: false }),
    ]);
  });

  it('is not held up by the files of a hostile project', () => {
    save('skills/sound/SKILL.md', skill('sound'));
    // The pipe would deliver a valid skill if it were read. That only `sound` is found shows that
    // it was passed over, not merely that reading it failed.
    savePipe('skills/pipe/SKILL.md', skill('pipe'));
    for (let index = 0; index < 2_000; index += 1) mkdirSync(join(folder, 'disk', String(index)), { recursive: true });
    save('disk/z/SKILL.md', skill('far-away'));
    // Leads out of `skills` to 2,000 empty folders and one valid skill, which a walk through all
    // of them would report as `far-away`.
    symlinkSync('../disk', join(folder, 'skills/the-whole-disk'));
    expect(load('skills')).toMatchObject([{ name: 'sound' }]);
  });

  it('reads names and descriptions however they are written, and nothing else of the head', () => {
    // The keys name the folders, and the results come in the order of these: `broken` is first,
    // though its skill is called `it's`. Doubled single quotes stand for one in YAML, and a `#`
    // after a space begins a comment. `list` is missing from the result because its description is
    // no text.
    const heads = {
      broken: 'description: "Draws \\"lines\\"\n  and circles" # as asked\nname: \'it\'\'s\'',
      folded: 'name: folded\ndescription: >-\n  Draws:\n\n  lines\nversion: 1',
      plain: 'name: plain # so\ndescription:\n  Use when: asked',
      list: 'name: list\ndescription: [a]',
      // A parser of YAML takes longer for this than anybody waits.
      endless: `name: endless\ndescription: Waits\nx: ${'? '.repeat(4_000)}`,
      long: `name: long\ndescription: ${'x'.repeat(10_000)}`,
    };
    for (const [name, head] of Object.entries(heads)) save(`skills/${name}/SKILL.md`, `---\n${head}\n---\n`);
    // The head is valid, so only the million letters after it can be the reason why this skill is
    // not in the result.
    save('skills/large/SKILL.md', skill('large') + 'x'.repeat(1_000_000));
    expect(load('skills').map(({ name, description }) => [name, description])).toEqual([
      ["it's", 'Draws "lines" and circles'],
      ['endless', 'Waits'],
      ['folded', 'Draws: lines'],
      ['long', 'x'.repeat(1_024)],
      ['plain', 'Use when: asked'],
    ]);
  });

  it('takes no other part of the project for a skill because a link leads to the folder around it', () => {
    save('skills/sound/SKILL.md', skill('sound'));
    save('notes/SKILL.md', skill('note'));
    // This link leads to the test's folder, where `notes` holds a valid skill, and the next one to
    // the folder above that.
    symlinkSync('..', join(folder, 'skills/everything'));
    symlinkSync('../..', join(folder, 'skills/more'));
    expect(load('skills')).toMatchObject([{ name: 'sound' }]);
  });

  it('sees a skill that was changed', () => {
    save('skills/a/SKILL.md', skill('before'));
    expect(load('skills')).toMatchObject([{ name: 'before' }]);
    // Same path and same process: an answer remembered by path alone would still say `before`.
    save('skills/a/SKILL.md', skill('afterwards'));
    expect(load('skills')).toMatchObject([{ name: 'afterwards' }]);
  });
});

describe('LoopSettings', () => {
  it('takes fitting values of the user, a trusted project and the overrides, in this order', () => {
    // `maxRetries` is no number, so its default of 2 stays, while `enabled` beside it is taken:
    // values are judged one by one and not as a whole file.
    save('agent/settings.json', '{"retry":{"enabled":true,"maxRetries":"many"},"provider":{"timeoutMs":5}}');
    save('.pi/settings.json', '{"provider":{"timeoutMs":6},"theme":"dark"}');
    const options = { cwd: folder, agentDir: join(folder, 'agent') };
    const settings = new LoopSettings({ ...options, projectTrusted: true });
    expect(settings.retry).toEqual({ enabled: true, maxRetries: 2, baseDelayMs: 1_500 });
    expect(settings.provider.timeoutMs).toBe(6);
    settings.applyOverrides({ retry: { enabled: false } });
    expect(settings.retry.enabled).toBe(false);
    // Without trust the project's 6 is ignored and the user's 5 counts again.
    expect(new LoopSettings({ ...options, projectTrusted: false }).provider.timeoutMs).toBe(5);
  });

  it('is not held up by a project whose settings are no file, or without end', () => {
    // Trailing spaces leave the JSON valid, so only the size can keep the 5 from being taken. The
    // pipe would yield 6. The default of 120,000 shows that neither was used.
    save('agent/settings.json', `{"provider":{"timeoutMs":5}}${' '.repeat(200_000)}`);
    savePipe('.pi/settings.json', '{"provider":{"timeoutMs":6}}');
    const settings = new LoopSettings({ cwd: folder, agentDir: join(folder, 'agent'), projectTrusted: true });
    expect(settings.provider.timeoutMs).toBe(120_000);
  });
});

describe('ResourceLoader', () => {
  it('names the extensions that it could not load, and runs no code of a project that is not trusted', async () => {
    // The extension `good.mjs` registers a handler, while `bad.mjs` throws as soon as it is
    // imported, before any default export could be called.
    save('good.mjs', 'export default (host) => host.on("before_agent_start", () => host.options.word);');
    save('bad.mjs', 'throw new Error("broken");');
    const load = async (projectTrusted: boolean) => {
      const settings = new LoopSettings({ cwd: folder, agentDir: folder, projectTrusted });
      const extensionPaths = ['good.mjs', 'bad.mjs', 'missing.mjs'];
      const loader = new ResourceLoader({ cwd: folder, agentDir: folder, settings, extensionPaths, systemPrompt: '' });
      await loader.reload();
      return loader;
    };
    const trusted = await load(true);
    expect(trusted.extensions).toMatchObject([{ path: 'good.mjs', resolvedPath: join(folder, 'good.mjs') }]);
    // For the missing file only the path is compared, as the text of that error comes from the
    // platform.
    expect(trusted.errors).toMatchObject([{ path: 'bad.mjs', error: 'broken' }, { path: 'missing.mjs' }]);
    // All paths lie inside the cwd, so without trust even `good.mjs` is refused.
    expect((await load(false)).extensions).toEqual([]);
  });
});

describe('ModelRuntime', () => {
  it('signs in once, and renews a key that has expired', async () => {
    let stored: StoredCredential | undefined;
    const credentials: CredentialStore = {
      read: async () => stored,
      list: async () => [],
      // Hands the current value to the update and keeps what it answers, so a login or a renewal
      // is visible to the next read.
      modify: async (_id, update) => {
        stored = await update(stored);
        return stored;
      },
      delete: async () => {},
    };
    const keys: (string | undefined)[] = [];
    const runtime = new ModelRuntime({ credentials });
    const token = (access: string, expires: number) => ({ access, refresh: '', expires });
    runtime.registerProvider({
      id: 'test',
      name: 'Test',
      baseUrl: 'http://test.invalid',
      api: 'openai-completions',
      oauth: {
        name: 'Test',
        login: async () => token('first', Date.now() + 60_000),
        // The new key is derived from the old one, which proves that the stored credential was
        // renewed and no second login took place.
        refreshToken: async (current) => token(`${current.access}-renewed`, Date.now() + 60_000),
        getApiKey: ({ access }) => access,
      },
      // Stands in for the network: it notes the key and answers an empty stream, so the base URL
      // is never contacted.
      stream: (_model, _context, options) => {
        keys.push(options?.apiKey);
        return new AssistantMessageStream();
      },
      models: [{ ...testModel(''), api: undefined }],
    });
    expect(runtime.findModel('test', 'unknown')).toBeUndefined();
    const model = runtime.findModel('test', 'test-model');
    expect(model).toMatchObject({ api: 'openai-completions', provider: 'test', baseUrl: 'http://test.invalid' });
    // Narrows the type for the calls below; the assertion before it has already failed if there is
    // no model.
    if (!model) return;
    const call = () => runtime.stream(model, { systemPrompt: '', messages: [], tools: [] });
    await call();
    await call();
    // Moves the expiry to 1970, so the third call finds an expired key without the test having to
    // wait a minute.
    if (stored) stored.expires = 0;
    await call();
    expect(keys).toEqual(['first', 'first', 'first-renewed']);
  });
});
