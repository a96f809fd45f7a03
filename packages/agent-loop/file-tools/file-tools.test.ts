/*
 * Runs the file tools through `execute` against real files in a temporary folder made anew for
 * each test, or against replaced operations where a refusal, a recorded call or a flood of output
 * is needed. `save` puts a file into that folder, and `run` flattens a tool's answer to one
 * string, so that expectations compare plain text or the message of a rejection. Tools on that
 * folder are built inside the tests, since `folder` has no value before `beforeEach` has run.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import {
  type AgentTool,
  type BashOperations,
  createBashToolDefinition,
  createEditToolDefinition,
  createFindToolDefinition,
  createLsToolDefinition,
  createReadToolDefinition,
  createWriteToolDefinition,
  truncateHead,
} from '../index.js';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'file-tools-'));
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

const save = (name: string, content: string | Buffer): void => writeFileSync(join(folder, name), content);
/**
 * Hands the arguments straight to `execute`, so nothing here checks them against the tool's
 * `parameters`. An image part becomes its type in angle brackets, which tells a shown image from a
 * text about one.
 */
const run = async (tool: AgentTool, args: unknown): Promise<string> => {
  const { content } = await tool.execute('call', args);
  return content.map((part) => (part.type === 'text' ? part.text : `<${part.mimeType}>`)).join('\n');
};

describe('read', () => {
  it('gives a text page by page', async () => {
    // 2,000 of these lines come to about 19 KB, well below the 50 KB of one answer, so the page
    // ends by its line count and the next offset is 2001. The `\r\n` must come out as `\n`.
    save('long.txt', Array.from({ length: 5_000 }, (_, index) => `line ${index + 1}`).join('\r\n'));
    const read = createReadToolDefinition(folder);
    expect(await run(read, { path: 'long.txt' })).toMatch(/^line 1\nline 2\n[\s\S]*go on with offset 2001\]$/);
    // The last two lines reach the end of the file, so no note follows them.
    expect(await run(read, { path: 'long.txt', offset: 4_999 })).toBe('line 4999\nline 5000');
    await expect(run(read, { path: 'long.txt', offset: 5_001 })).rejects.toThrow('only 5000 lines');
    // One line of 120,000 bytes: the cut falls at byte 51,200, which is a character's start
    // because `ä` takes two bytes, and 25,600 of them remain.
    save('one-line.txt', 'ä'.repeat(60_000));
    expect(await run(read, { path: 'one-line.txt' })).toMatch(/^ä+\n\n\[Line 1 is too long/);
    // The zero byte makes the local `decodeText` answer nothing.
    save('program', Buffer.from([1, 0, 2]));
    await expect(run(read, { path: 'program' })).rejects.toThrow('no text file');
  });

  it('gives the words of a page without the pictures in it', async () => {
    // 13 characters 10,000 times are 130,000 of base64, or 97.5 KB of content at three bytes for
    // four characters, rounded up to the 98 expected below.
    const picture = 'iVBORw0KGgo+/'.repeat(10_000);
    save('page.html', `<h1>Tea</h1>\n<img src="data:image/png;base64,${picture}">\n<p>4 euros</p>\n`);
    const lines: unknown[] = [];
    const read = createReadToolDefinition(folder, {
      operations: {
        access: async () => {},
        readFile: async (path) => readFileSync(path),
        detectImageMimeType: async () => undefined,
        decodeText: (bytes) => Buffer.from(bytes).toString(),
        // Local files have no `noteShown`, so the operations are replaced to record what it hears.
        noteShown: (_path, _bytes, shown) => lines.push(shown),
      },
    });
    const shown = await run(read, { path: 'page.html' });
    expect(shown).toMatch(
      /^<h1>Tea<\/h1>\n<img src="data:image\/png;base64,\[98 KB left out\]">\n<p>4 euros<\/p>\n\n\[Embedded/,
    );
    // The picture's text holds no line break, so leaving it out moves no line: the numbers are
    // those of the file itself.
    expect(lines).toEqual([{ first: 1, last: 3, count: 3 }]);
    // Writing the shown text back would put the placeholder where the picture was, which `write`
    // has to refuse.
    const write = run(createWriteToolDefinition(folder), { path: 'page.html', content: shown });
    await expect(write).rejects.toThrow('lose the embedded files');
  });

  it('shows images by their content, or the note for a model that cannot see', async () => {
    // The names mislead on purpose: the first bytes decide, so a `.txt` can be a GIF and a `.png`
    // a BMP.
    save('picture.txt', Buffer.from('GIF89a...'));
    save('old.png', Buffer.from('BM......'));
    expect(await run(createReadToolDefinition(folder), { path: 'picture.txt' })).toContain('<image/gif>');
    expect(await run(createReadToolDefinition(folder), { path: 'old.png' })).toContain('models take no image/bmp');
    const blind = createReadToolDefinition(folder, { nonVisionImageNote: 'Ask somebody who sees' });
    expect(await run(blind, { path: 'picture.txt' })).toBe('Image file [image/gif]\nAsk somebody who sees');
  });
});

describe('edit', () => {
  const edit = (path: string, ...edits: [string, string][]): Promise<string> =>
    run(createEditToolDefinition(folder), {
      path,
      edits: edits.map(([oldText, newText]) => ({ oldText, newText })),
    });

  it('keeps the byte-order mark, the line ends and everything around an edit', async () => {
    save('windows.txt', '\uFEFFone\r\ntwo\r\nthree\nfour\r\n');
    // The first edit asks for `\n` where the file has `\r\n`, and its new lines must take on
    // `\r\n`, while the lone `\n` after `three` stays. The edits come in reverse order of their
    // places, and `$&` must land literally, not as the replacement pattern that `String.replace`
    // knows.
    await edit('windows.txt', ['two\nthree', '2\n3\n3½'], ['one', '$&']);
    expect(readFileSync(join(folder, 'windows.txt'), 'utf8')).toBe('\uFEFF$&\r\n2\r\n3\r\n3½\nfour\r\n');
  });

  it.each([
    { reason: 'text that is missing', edits: [['x', 'y']], message: 'does not occur' },
    { reason: 'text that occurs twice, overlapping', edits: [['aa', 'b']], message: 'more than once' },
    {
      reason: 'edits that overlap',
      edits: [
        ['aaa b', '1'],
        ['b c', '2'],
      ],
      message: 'overlaps',
    },
    { reason: 'no change', edits: [['b', 'b']], message: 'change nothing' },
  ] as { reason: string; edits: [string, string][]; message: string }[])(
    'refuses $reason',
    async ({ edits, message }) => {
      // `aa` starts at 0 and again at 1, which a search that skips past its first match would
      // miss. `aaa b` and `b c` are unique but share the `b` at 4.
      save('text.txt', 'aaa b c');
      await expect(edit('text.txt', ...edits)).rejects.toThrow(message);
      expect(readFileSync(join(folder, 'text.txt'), 'utf8')).toBe('aaa b c');
    },
  );

  it('refuses text in another encoding', async () => {
    // In UTF-8 the byte e9 opens a sequence of three, and here the text ends after it, so strict
    // decoding fails.
    const latin = Buffer.from('caf\xe9', 'latin1');
    save('latin.txt', latin);
    await expect(edit('latin.txt', ['caf', 'tea'])).rejects.toThrow('not UTF-8');
    expect(readFileSync(join(folder, 'latin.txt'))).toEqual(latin);
  });
});

describe('find, ls and write', () => {
  it('write with folders, list and find', async () => {
    const write = createWriteToolDefinition(folder);
    for (const path of ['a/b/deep.md', 'a/top.md', 'a/node_modules/x.md']) await run(write, { path, content: 'é' });
    // `stat` follows the link and fails; the entry must still be listed, without a slash.
    symlinkSync('/nowhere', join(folder, 'a', 'broken'));
    expect(await run(createLsToolDefinition(folder), { path: 'a' })).toBe('b/\nbroken\nnode_modules/\ntop.md');
    expect(await run(createFindToolDefinition(folder), { pattern: '**/*.md' })).toBe('a/b/deep.md\na/top.md');
    // Two files match, and reaching the limit of one is enough for the note.
    expect(await run(createFindToolDefinition(folder), { pattern: '**/*.md', limit: 1 })).toContain('may be more');
    await expect(run(createLsToolDefinition(folder), { path: 'a/top.md' })).rejects.toThrow('no folder');
  });

  it.each(['../*', '/etc/*', '.{.,x}/*', '{/etc,x}/*', 'a/../../*'])('refuses to look for %s', async (pattern) => {
    // The search folder has to exist, since `find` checks that before it looks at the pattern.
    mkdirSync(join(folder, 'a'));
    await expect(run(createFindToolDefinition(join(folder, 'a')), { pattern })).rejects.toThrow('leads out');
  });

  // Forty pairs take just 200 characters but stand for 2^40 combinations, so the length limit
  // alone would let them through.
  it.each([
    { pattern: '{a,b}'.repeat(40), message: 'more than 1000 combinations' },
    { pattern: 'a'.repeat(2_000), message: 'too long: 2000 characters, 1024 at most' },
  ])('refuses a pattern that takes long to resolve: $message', async ({ pattern, message }) => {
    await expect(run(createFindToolDefinition(folder), { pattern })).rejects.toThrow(message);
  });
});

describe('replaced operations', () => {
  // `toBe` compares identity: a tool that wrapped the error or replaced it with its own message
  // would fail here.
  it('are the only way to files, and their errors come out unchanged', async () => {
    const refusal = new Error('Ask the user first');
    const refuse = async () => {
      throw refusal;
    };
    const tools = [
      createReadToolDefinition('/p', {
        operations: { access: refuse, readFile: refuse, detectImageMimeType: refuse, decodeText: String },
      }),
      createFindToolDefinition('/p', { operations: { exists: refuse, glob: refuse } }),
      createLsToolDefinition('/p', { operations: { exists: refuse, stat: refuse, readdir: refuse } }),
      createEditToolDefinition('/p', { operations: { access: refuse, readFile: refuse, writeFile: refuse } }),
      createWriteToolDefinition('/p', { operations: { mkdir: refuse, writeFile: refuse } }),
      createBashToolDefinition('/p', { operations: { exec: refuse } }),
    ];
    // One set of arguments serves all six tools; each picks the members it knows.
    const args = { path: 'x', pattern: '*', content: '', command: 'true', edits: [{ oldText: 'a', newText: 'b' }] };
    for (const tool of tools) await expect(tool.execute('call', args)).rejects.toBe(refusal);
  });

  it('run commands, whose output keeps its end', async () => {
    const exec: BashOperations['exec'] = async (command, cwd, { timeout, onData }) => {
      // Writes about 329 KB, far more than one answer holds. Command, folder and timeout are in
      // each line to show that they arrive.
      for (let index = 0; index < 20_000; index += 1) onData(Buffer.from(`${index} ${command} ${cwd} ${timeout}\n`));
      return { exitCode: command === 'fail' ? 3 : 0 };
    };
    const bash = createBashToolDefinition('/p', { operations: { exec } });
    const output = await run(bash, { command: 'count', timeout: 5 });
    expect(output).toMatch(/^\[\d+ bytes before this are left out\]\n[\s\S]*19999 count \/p 5$/);
    // The kept end is at most 51,200 bytes; the rest leaves room for the note in front.
    expect(output.length).toBeLessThan(52_000);
    // A failing command rejects, yet its message must still carry the end of the output, with the
    // exit code last.
    await expect(run(bash, { command: 'fail' })).rejects.toThrow(/19999 fail[\s\S]*exit code 3$/);
  });
});

describe('truncateHead', () => {
  it.each([
    { text: 'one\ntwo', options: {}, kept: 'one\ntwo', lines: undefined },
    { text: 'one\ntwo\nthree', options: { maxLines: 2 }, kept: 'one\ntwo', lines: 2 },
    { text: 'one\ntwo\nthree', options: { maxBytes: 9 }, kept: 'one\ntwo', lines: 2 },
    { text: 'éé\ntwo', options: { maxBytes: 3 }, kept: 'é', lines: 1 },
  ])('keeps "$kept" of "$text"', ({ text, options, kept, lines }) => {
    // With 9 bytes, `one\ntwo` ends at 7 and fits while `three` would end at 13. With 3 bytes not
    // even the first line fits, and the cut moves back from the middle of the second `é` to byte
    // 2.
    const result = truncateHead(text, options);
    expect(result.text).toBe(kept);
    expect(result.truncation?.outputLines).toBe(lines);
  });
});
