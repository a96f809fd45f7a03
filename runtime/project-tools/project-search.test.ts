/*
 * Checks the project's `grep` and `glob` directly, without the tools around them. `open` writes
 * the files, gives them all the same age and makes a boundary with the project as its one root;
 * `search` and `list` then reduce the results to what a test compares. The equal ages matter
 * because results come with the latest change first, and files written one after another would
 * otherwise appear in an order of chance.
 */
import { readdirSync, utimesSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, it } from 'vitest';
import { englishCopy as copy, makeProjectFolder } from './project-folder-fixture.js';
import { ProjectReadBoundary, projectReadRoots } from './project-read-boundary.js';
import { glob, grep, type ProjectGrepInput } from './project-search.js';

/**
 * Counts back from a fixed moment, in seconds: 1 day gives 1,000,000,000 - 86,400 = 999,913,600. A
 * larger number means an older file, and 0 the newest.
 */
const setAge = (path: string, days: number) => utimesSync(path, 0, 1e9 - days * 86_400);

function open(files: Record<string, string | Uint8Array>) {
  const { projectRoot } = makeProjectFolder(files);
  // Of one age, unless a test says otherwise.
  for (const path of readdirSync(projectRoot, { recursive: true, encoding: 'utf8' }))
    setAge(join(projectRoot, path), 1);
  const boundary = new ProjectReadBoundary(projectReadRoots(projectRoot));
  return {
    projectRoot,
    boundary,
    async search(input: ProjectGrepInput) {
      const { content, details } = await grep(boundary, input, { copy });
      return { text: content.map((part) => (part.type === 'text' ? part.text : part.mimeType)).join(), details };
    },
    // Cuts off the project's path and the separator after it. Results stay relative to the project
    // even when `folder` lies deeper.
    list: async (pattern: string, limit?: number, folder = projectRoot) =>
      (await glob(boundary, { pattern, folder, ignore: [], limit })).map((path) => path.slice(projectRoot.length + 1)),
  };
}

describe('grep', () => {
  it('shows each match with the lines around it, even when these were shown before', async () => {
    // `\r\n`, a lone `\r` and `\n` each end a line, which makes six lines here.
    const { search } = open({ 'notes/a.md': 'one\r\ntwo x\rthree\nfour\nfive x\nend' });
    const lines = ['1- one', '2: two x', '3- three', '4- four', '3- three', '4- four', '5: five x', '6- end'];
    // The character after the line number also follows the file name: `notes/a.md:2: two x` for a
    // match, `notes/a.md-1- one` for context.
    expect(await search({ pattern: 'x$', context: 2 })).toEqual({
      text: lines.map((line) => `notes/a.md${line[1] === ':' ? ':' : '-'}${line}`).join('\n'),
      details: undefined,
    });
  });

  it.each<[ProjectGrepInput, string]>([
    [{ pattern: 'a.b', literal: true }, 'dots.txt:1: a.b'],
    [{ pattern: 'A\\.B', ignoreCase: true }, 'dots.txt:1: a.b'],
    [{ pattern: 'a.b', glob: '*.md' }, 'No matches found'],
    [{ pattern: 'a.b', path: 'dots.txt', glob: '*.md' }, 'dots.txt:1: a.b\ndots.txt:2: a+b'],
    [{ pattern: '^$' }, 'dots.txt:3: '],
    [{ pattern: 'needle' }, 'No matches found'],
  ])('searches %j', async (input, expected) => {
    // The final line break leaves an empty third line, which `^$` finds. The three files with
    // 'needle' are passed over: one holds a zero byte, the others lie in folders that a search
    // leaves out. A `glob` does not hold back a file that is itself named as `path`.
    const { search } = open({
      'dots.txt': 'a.b\na+b\n',
      'binary.bin': 'needle\0',
      'node_modules/package.txt': 'needle',
      '.git/config': 'needle',
    });
    expect((await search(input)).text).toBe(expected);
  });

  it('says which texts are too large to be searched with others, and searches them by name', async () => {
    const large = `${'a line of it\n'.repeat(400_000)}the needle`;
    const { search } = open({ 'large.txt': large, 'film.mp4': new Uint8Array(5 * 1024 * 1024), 'note.md': 'needle' });
    const { text, details } = await search({ pattern: 'needle' });
    expect(text).toMatch(/^note\.md:1: needle\n\n\[Not searched, .+: large\.txt\. /);
    expect(details).toEqual({ notSearched: 1 });
    expect((await search({ pattern: 'needle', path: 'large.txt' })).text).toBe('large.txt:400001: the needle');
  });

  it("finds no old texts and conversations of the application's own, unless it begins among them", async () => {
    // Naming them opens what is otherwise left out: the JSON file through a glob that spells out
    // its name, the old text through a `path` inside `.ambrel`. In the latter case the results are
    // relative to that path.
    const { search } = open({
      'Vevavies/Plan/Tea.md': 'green tea',
      'Vevavies/Plan/.ambrel-vevavi.json': '{"text":"green tea"}',
      '.ambrel/revisions/card/1/Tea.md': 'black tea',
      '.ambrel/sessions/one/transcript.jsonl': '{"pattern":"coffee"}',
    });
    expect((await search({ pattern: 'tea', glob: '*.md' })).text).toBe('Vevavies/Plan/Tea.md:1: green tea');
    expect((await search({ pattern: 'green' })).text).toBe('Vevavies/Plan/Tea.md:1: green tea');
    expect((await search({ pattern: 'green', glob: '**/.ambrel-vevavi.json' })).text).toContain('"text"');
    expect((await search({ pattern: 'coffee' })).text).toBe('No matches found');
    expect((await search({ pattern: 'tea', path: '.ambrel/revisions' })).text).toBe('card/1/Tea.md:1: black tea');
  });

  it('finds what stands behind the pictures of a page', async () => {
    // The picture's data alone has 5,000 characters. Were it kept, a cut at 2,000 characters would
    // remove the price behind it.
    const { search } = open({ 'shop.html': `<img src="data:image/png;base64,${'A'.repeat(5_000)}"><b>39 €</b>` });
    expect((await search({ pattern: '39' })).text).toBe(
      'shop.html:1: <img src="data:image/png;base64,[4 KB left out]"><b>39 €</b>',
    );
  });

  it('says what it has left out', async () => {
    // 2,500 characters, more than the 2,000 that are shown of a line.
    const long = 'long '.repeat(500);
    const { search } = open({ 'a.txt': `${long}\nhit\nhit`, 'b.txt': `hit\n${`hit ${long}\n`.repeat(100)}` });
    const limited = await search({ pattern: '^hit', limit: 2 });
    expect(limited).toEqual({
      text: 'a.txt:2: hit\na.txt:3: hit\n\n[2 matches limit reached. Some lines were truncated to 2000 characters]',
      details: { matchLimitReached: 2, linesTruncated: true },
    });
    // 2 matches in `a.txt` and 1 + 100 in `b.txt` make the 103 lines, well below the limit of
    // 1,000. It is their size that ends the output: 100 lines of 2,000 characters are about
    // 200,000 bytes.
    const cut = await search({ pattern: '^hit', limit: 1000 });
    expect(cut.text).toMatch(/\[Output byte limit reached\. Some lines were truncated to 2000 characters\]$/);
    expect(cut.details).toMatchObject({ truncation: { totalLines: 103 }, linesTruncated: true });
  });

  it('refuses input out of bounds', async () => {
    const { search } = open({});
    // The numbers lie just beyond the bounds: 513 characters where 512 are allowed, 21 lines of
    // context where 20 are. Each case is laid over a valid pattern, so that one value alone is
    // wrong.
    const refusals: [Partial<ProjectGrepInput>, string][] = [
      [{ pattern: '' }, 'Project grep pattern is invalid or too long'],
      [{ pattern: 'a'.repeat(513) }, 'Project grep pattern is invalid or too long'],
      [{ glob: 'a\0' }, 'Project grep glob is invalid or too long'],
      [{ context: 21 }, 'Project grep context must be an integer between 0 and 20'],
      [{ limit: 0 }, 'Project grep limit must be an integer between 1 and 1000'],
      [{ pattern: '(' }, 'Project grep pattern is not a valid regular expression'],
    ];
    for (const [input, message] of refusals) {
      await expect(search({ pattern: 'a', ...input })).rejects.toThrow(message);
    }
  });

  it('is given up with an expression that never ends, and the process goes on meanwhile', async () => {
    const { boundary } = open({ 'a.txt': `${'a'.repeat(100)}!` });
    // The `!` keeps `$` from matching after the letters, so the expression goes on to try other
    // ways of dividing 100 letters into groups, of which there are 2^99.
    const endless = { pattern: '(a+)+$' };
    await expect(grep(boundary, endless, { copy, maxSeconds: 0.5 })).rejects.toThrow('took longer than 0.5 seconds');

    const stop = new AbortController();
    let ticks = 0;
    // The timer can tick only while this thread is free. If the search ran here, the twentieth
    // tick, after some 200 ms, would not come and nothing would abort it.
    const ticking = setInterval(() => {
      ticks += 1;
      if (ticks === 20) stop.abort(new Error('Stopped by the user'));
    }, 10);
    await expect(grep(boundary, endless, { copy, signal: stop.signal })).rejects.toThrow('Stopped by the user');
    clearInterval(ticking);
  });
});

describe('glob', () => {
  it('lists files and folders, sorted, and never more than asked for', async () => {
    // With equal ages the names decide, regardless of case, so `B.txt` stands between `a.txt` and
    // `b/`. Hidden folders are listed, `node_modules` is not.
    const files = { 'b/c.txt': '', 'a.txt': '', 'B.txt': '', '.hidden/d.txt': '', 'b/node_modules/e.txt': '' };
    const { list, projectRoot } = open(files);
    expect(await list('**/*')).toEqual(['.hidden/', '.hidden/d.txt', 'a.txt', 'B.txt', 'b/', 'b/c.txt']);
    expect(await list('*.txt', 1000, join(projectRoot, 'b'))).toEqual(['b/c.txt']);
    // A pattern without a slash fits names at any depth. The `./` in the next one ties it to the
    // top folder.
    expect(await list('c.*')).toEqual(['b/c.txt']);
    expect(await list('./*.txt')).toEqual(['a.txt', 'B.txt']);
    expect(await list('**/*', 1)).toHaveLength(1);
  });

  it('gives what was changed last before all else', async () => {
    const { list, search, projectRoot } = open({ 'a.md': 'tea', 'b.md': 'tea', 'c.md': 'tea' });
    // `c.md` keeps its age of one day, which puts it between the two.
    setAge(join(projectRoot, 'b.md'), 0);
    setAge(join(projectRoot, 'a.md'), 2);
    expect(await list('*.md')).toEqual(['b.md', 'c.md', 'a.md']);
    // The limit is applied after sorting: the one result is the newest file, not the first by
    // name. `grep` takes the files in the same order.
    expect(await list('*.md', 1)).toEqual(['b.md']);
    expect((await search({ pattern: 'tea', limit: 1 })).text).toContain('b.md:1: tea');
  });

  it('refuses what it cannot look for', async () => {
    const { list, projectRoot } = open({ 'a.txt': '' });
    await expect(list('')).rejects.toThrow('Project file match pattern is invalid or too long');
    // `glob` allows up to 10,000 results, ten times as many as `grep`.
    await expect(list('*', 10_001)).rejects.toThrow('Project search limit must be an integer between 1 and 10000');
    await expect(list('*', 1, join(projectRoot, 'a.txt'))).rejects.toThrow(
      'Project file search root is not a directory',
    );
  });
});
