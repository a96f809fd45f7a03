/*
 * Checks on a real folder what may be written to a project and what has to be refused. Every test
 * gets a folder from `open`, then goes one of two ways: straight to a `ProjectWriteBoundary`, or
 * through the `edit` and `write` tools, which find the right boundary for a path themselves. Only
 * the tools know about `commit`, managed folders and short names; a boundary call always concerns
 * the disk. Refusals are compared by their words, and mostly followed by a look at the disk, since
 * a refused write must also leave no file or folder behind.
 */
import {
  chmodSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { describe, expect, it, vi } from 'vitest';
import { callTool, keepSwapping, makeProjectFolder } from './project-folder-fixture.js';
import {
  type CommitProjectFile,
  createProjectWriteToolDefinitions,
  ProjectExternalWriteApprovalRequired,
  ProjectWriteBoundary,
  type ProjectWriteToolOptions,
} from './project-write-tools.js';

/**
 * `commit` goes to each set of tools made here, also to those of `toolsWith`, but never to
 * `boundary`. A test that passes one can therefore still read or write directly beside the tools.
 */
function open(files: Record<string, string> = {}, commit?: CommitProjectFile) {
  const project = makeProjectFolder(files);
  const { projectRoot } = project;
  const toolsWith = (options: Partial<ProjectWriteToolOptions>) =>
    createProjectWriteToolDefinitions({ projectRoot, ...options }, commit);
  const tools = toolsWith({});
  return {
    ...project,
    toolsWith,
    boundary: new ProjectWriteBoundary({ projectRoot }),
    text: (path: string) => readFileSync(join(projectRoot, path), 'utf8'),
    write: (path: string, content = 'new', signal?: AbortSignal) => callTool(tools, 'write', { path, content }, signal),
    edit: (path: string, oldText: string, newText: string, signal?: AbortSignal) =>
      callTool(tools, 'edit', { path, edits: [{ oldText, newText }] }, signal),
  };
}

/**
 * Belongs to the content `hello` of the first test, as its `byteSize` of 5 does: all three change
 * together.
 */
const helloHash = '2cf24dba5fb0a30e26e83b2ac5b9e29e1b161e5c1fa7425e73043362938b9824';

describe('a write', () => {
  it('makes the folders that are missing and keeps the rights of a file that is there', async () => {
    const { boundary, projectRoot, put, text } = open();
    // The result names the place and not the spelling: `x/..` cancels out, so `a/./x/../b/c.txt`
    // comes back as `a/b/c.txt`.
    const result = { path: 'a/b/c.txt', byteSize: 5, contentHash: helloHash };
    expect(await boundary.writeAtomic('a/./x/../b/c.txt', 'hello')).toEqual(result);
    expect(text('a/b/c.txt')).toBe('hello');
    // The mask drops the bits for the kind of file. Folders that a write makes are open to their
    // owner alone.
    expect(statSync(join(projectRoot, 'a')).mode & 0o777).toBe(0o700);

    put('run.sh', 'old');
    // A new file starts from 0o666, which has no right to execute, so 0o740 can only have been
    // taken over from the old file. The usual umask of 022 takes nothing away from it either.
    chmodSync(join(projectRoot, 'run.sh'), 0o740);
    await boundary.writeAtomic(join(projectRoot, 'run.sh'), '');
    expect(text('run.sh')).toBe('');
    expect(statSync(join(projectRoot, 'run.sh')).mode & 0o777).toBe(0o740);
  });

  it('leaves nothing of itself behind when it fails, nor of one whose process was killed', async () => {
    const { boundary, projectRoot, put } = open();
    const stop = new AbortController();
    // Not awaited yet, so that the abort below meets a write that has already been started.
    const stopped = boundary.writeAtomic('a/b/c.txt', 'new', { signal: stop.signal });
    stop.abort(new Error('Stopped by the user'));
    await expect(stopped).rejects.toThrow('Stopped by the user');
    // An empty list means that `a` and `a/b` are gone too, and not just the temporary file.
    expect(readdirSync(projectRoot)).toEqual([]);

    // Has the form that `replaceProjectFile` gives its temporary files for `note.md`. This process
    // never made it, so it is missing from `temporaryNames` and counts as left over.
    const left = '.note.md.ambrel-tmp-6f1c1f0e-5a0e-4d0b-9c55-0a7a3a4f3f11';
    put(left, 'half a no');
    // Only the write of `note.md` clears the old copy away, because the prefix contains the name
    // of the target. Two writes at once in one folder must not remove each other's temporary
    // files.
    await Promise.all([boundary.writeAtomic('note.md', 'one'), boundary.writeAtomic('other.md', 'two')]);
    expect(readdirSync(projectRoot).sort()).toEqual(['note.md', 'other.md']);
  });

  it('takes names and contents up to what a file can have', async () => {
    const { boundary, text } = open();
    // Each `名` takes 3 bytes in UTF-8, so the name has 84 × 3 + 3 = 255 bytes, the most that a
    // name can have. The temporary name would be too long if it held all of it; cut to 200 bytes
    // and with 49 added, it stays within 249.
    const name = `${'名'.repeat(84)}.md`;
    await boundary.writeAtomic(name, 'long name');
    expect(text(name)).toBe('long name');
    // The limit counts bytes, not characters: 8388609 times `é` at 2 bytes each makes 16777218,
    // two more than allowed.
    await expect(boundary.writeAtomic('a.txt', 'é'.repeat(8 * 1024 * 1024 + 1))).rejects.toThrow(
      'Project write content exceeds the 16777216-byte limit',
    );
  });

  it('does not replace what it has not seen', async () => {
    const { boundary, put, text } = open({ 'a.txt': 'old' });
    // Nobody aborts this signal. It serves as a hook into the middle of the write: its second
    // check puts `theirs` in place, after the target was looked at and before the rename.
    const { signal } = new AbortController();
    // Asked at the beginning, and again when everything is ready to take the place of the file.
    vi.spyOn(signal, 'throwIfAborted')
      .mockReturnValueOnce()
      .mockImplementationOnce(() => put('a.txt', 'theirs'));
    await expect(boundary.writeAtomic('a.txt', 'ours', { signal })).rejects.toThrow(
      'Project write target changed before commit; overwrite was rejected',
    );
    expect(text('a.txt')).toBe('theirs');
  });

  it('is done already when the file holds its content, and never done over a later change', async () => {
    const { boundary, put, text } = open({ 'a.txt': 'ours' });
    // Both `ours` and `theirs` are put into the file later than this moment. The first write
    // passes nevertheless, because the content is already there; the second finds something else
    // and must not replace it.
    const replay = { allowIdenticalReplay: true, unchangedSince: Date.now() - 1000 };
    // A replacement is a new file that is moved over the old one and would bring another inode.
    // The same number afterwards shows that nothing was written.
    const before = statSync(join(boundary.projectRoot, 'a.txt')).ino;
    await boundary.writeAtomic('a.txt', 'ours', replay);
    expect(statSync(join(boundary.projectRoot, 'a.txt')).ino).toBe(before);
    put('a.txt', 'theirs');
    await expect(boundary.writeAtomic('a.txt', 'ours', replay)).rejects.toThrow('overwrite was rejected');
    expect(text('a.txt')).toBe('theirs');
  });
});

describe('an edit', () => {
  it('changes the file that it has read', async () => {
    const { edit, text } = open({ 'a.txt': 'one two' });
    await edit('a.txt', 'two', 'three');
    expect(text('a.txt')).toBe('one three');
  });

  it('hands over what it has read with what it wants to write', async () => {
    // Does nothing with the request, so whatever reaches the disk in this test would have gone
    // past `commit`.
    const commit = vi.fn<CommitProjectFile>(async () => {});
    const { boundary, edit, write, text } = open({ 'src/a.txt': 'one two' }, commit);
    const { signal } = new AbortController();
    // Read ahead of the edit. As nothing changes the file in between, the edit must come upon the
    // same identity and pass it on.
    const { identity } = await boundary.readForEdit('src/a.txt');
    await edit('./src/a.txt', 'two', 'three', signal);
    await write('b.txt', 'new', signal);
    // Paths arrive without the leading `./`, and `content` is the whole file, not the replaced
    // part. Only the edit carries an identity, since a plain write has read nothing that it could
    // be compared with.
    expect(commit.mock.calls).toEqual([
      [
        {
          toolCallId: 'call',
          kind: 'edit',
          path: 'src/a.txt',
          content: 'one three',
          expectedIdentity: identity,
          signal,
        },
      ],
      [{ toolCallId: 'call', kind: 'write', path: 'b.txt', content: 'new', signal }],
    ]);
    expect(text('src/a.txt')).toBe('one two');
  });

  it('is refused when somebody else has changed the file since', async () => {
    const { boundary, projectRoot, put, text } = open({ 'a.txt': 'one' });
    const { identity: expectedIdentity } = await boundary.readForEdit('a.txt');
    // As long as the old content, so the size alone would not give the change away.
    put('a.txt', 'two');
    const edit = (path: string) => boundary.writeAtomic(path, 'ours', { expectedIdentity, allowIdenticalReplay: true });
    const refused = 'Project edit file changed after reading; overwrite was rejected';
    await expect(edit('a.txt')).rejects.toThrow(refused);
    // The file that was read cannot be in a folder that does not exist. The refusal has to come
    // before that folder is made.
    await expect(edit('gone/a.txt')).rejects.toThrow(refused);
    expect(text('a.txt')).toBe('two');
    expect(existsSync(join(projectRoot, 'gone'))).toBe(false);
    // As after a crash between the change and the note of it.
    put('a.txt', 'ours');
    // The identity is still out of date, but the file holds exactly what the edit wants to write,
    // so the repeated call succeeds.
    await edit('a.txt');
  });

  it('says why a file cannot be edited', async () => {
    const { edit, projectRoot, put } = open({ 'folder/a.txt': '' });
    // One byte over the limit. Zero bytes are valid UTF-8, so only the size can be the reason for
    // the refusal.
    writeFileSync(join(projectRoot, 'large.txt'), Buffer.alloc(16 * 1024 * 1024 + 1));
    // Ends in the single byte E9, which in UTF-8 has to be followed by two more. The edit asks
    // only for `caf`, which is readable, and is refused all the same: the whole file would be
    // written back.
    put('latin1.txt', Buffer.from('caf\xe9', 'latin1'));
    await expect(edit('missing.txt', 'a', 'b')).rejects.toThrow('Project write path does not exist');
    await expect(edit('folder', 'a', 'b')).rejects.toThrow('Project write target is not a regular file');
    await expect(edit('folder/a.txt/b', 'a', 'b')).rejects.toThrow('Project write path parent is not a directory');
    await expect(edit('latin1.txt', 'caf', 'b')).rejects.toThrow('not UTF-8');
    await expect(edit('large.txt', 'a', 'b')).rejects.toThrow(
      'Project edit file must be a regular file no larger than 16777216 bytes',
    );
  });
});

describe('what lies outside the project', () => {
  it('is written only after the user was asked', async () => {
    const { boundary, write, edit, outside, projectRoot } = open();
    expect(() => boundary.canonicalTarget('../outside/file.txt')).toThrow(ProjectExternalWriteApprovalRequired);
    // The error carries the resolved path, so that whoever asks the user can name the real place
    // and not `../outside/file.txt`.
    const asked = { code: 'AMBREL_EXTERNAL_WRITE_APPROVAL_REQUIRED', path: join(outside, 'file.txt') };
    await expect(edit('../outside/file.txt', 'secret', 'x')).rejects.toMatchObject(asked);
    await expect(write(join(outside, 'file.txt'))).rejects.toThrow(ProjectExternalWriteApprovalRequired);
    // The project folder itself is no target for a file, and counts as outside.
    await expect(boundary.writeAtomic(projectRoot, '')).rejects.toThrow('Project write path escapes its boundary');
    await expect(boundary.writeAtomic('a\0', '')).rejects.toThrow('Project write path is invalid or too long');
    expect(readFileSync(join(outside, 'file.txt'), 'utf8')).toBe('secret');
  });

  it("is never the application's own data, whoever is asked", async () => {
    const { projectRoot, put, toolsWith, write, text } = open({ 'data/state/workspace.sqlite': 'projects' });
    put('data/state/storage-layout-v5.json');
    put('data/projects/Film/a.txt');
    put('data/artifacts/custom-skills/draw/SKILL.md');
    const closed = 'Agent cannot write to the data of the application itself';
    // All three lie inside the project folder, which is no excuse. `data/projects` is closed as
    // well, as long as the path names no project below it.
    for (const path of ['data/state/workspace.sqlite', 'data/new/file.txt', 'data/projects/file.txt']) {
      await expect(write(path)).rejects.toThrow(closed);
    }
    // A project among the data, a place outside the project, and one that the user has allowed.
    const path = join(projectRoot, 'data/state/workspace.sqlite');
    const state = join(projectRoot, 'data/state');
    const elsewhere = { projectRoot: join(projectRoot, 'data/projects/Film') };
    // For the project `Film` the path lies outside, yet the answer must be the final refusal and
    // not a request for approval. `allowProtectedPaths` does not open this place either.
    for (const options of [{ projectRoot: state }, elsewhere, { projectRoot: state, allowProtectedPaths: true }]) {
      await expect(callTool(toolsWith(options), 'write', { path, content: '' })).rejects.toThrow(closed);
    }
    expect(text('data/state/workspace.sqlite')).toBe('projects');

    await callTool(toolsWith(elsewhere), 'write', { path: 'a.txt', content: 'new' });
    expect(text('data/projects/Film/a.txt')).toBe('new');
    const skills = join(projectRoot, 'data/artifacts/custom-skills');
    const skill = { path: join(skills, 'draw/SKILL.md'), content: 'Draw' };
    // The skills lie outside `Film` but inside a managed root, so the tool takes a boundary made
    // for that root with `isApplicationFolder`.
    await callTool(toolsWith({ ...elsewhere, managedRoots: [skills] }), 'write', skill);
    expect(text('data/artifacts/custom-skills/draw/SKILL.md')).toBe('Draw');
    // The folder of a conversation that belongs to no project.
    const session = join(projectRoot, 'data/agent/session');
    // The folder is both project and managed root. The managed root wins, which also creates the
    // folder before the write, as it does not exist yet.
    const ownFolder = toolsWith({ projectRoot: session, managedRoots: [session] });
    await callTool(ownFolder, 'write', { path: 'list.md', content: 'Tea' });
    expect(text('data/agent/session/list.md')).toBe('Tea');
  });

  it('is not reached through links', async () => {
    const { write, edit, link, outside } = open();
    link('file', join(outside, 'file.txt'));
    link('folder', outside);
    link('nowhere', join(outside, 'new.txt'));
    const refused = 'Project write path must not traverse a symbolic link';
    await expect(edit('file', 'secret', 'x')).rejects.toThrow(refused);
    // Covers a link as the target, as a parent, above a folder still to be made, and one to a file
    // that does not exist, which would be created by following it.
    for (const path of ['file', 'folder/new.txt', 'folder/new/a.txt', 'nowhere']) {
      await expect(write(path)).rejects.toThrow(refused);
    }
    expect(readdirSync(outside)).toEqual(['file.txt']);
  });

  it('stays untouched while a command swaps a folder for a link', async () => {
    const { boundary, outside, projectRoot } = open({ 'folder/file.txt': 'own' });
    await keepSwapping(join(projectRoot, 'folder'), outside);
    let written = 0;
    for (let count = 0; count < 500; count += 1) {
      // A new folder name each time makes every round create a folder as well as a file while the
      // swapping goes on. Failures are expected here.
      const result = await boundary.writeAtomic(`folder/${count}/a.txt`, 'new').catch(() => undefined);
      if (result) written += 1;
      // `file.txt` exists on both sides, so a write that followed the link would replace `secret`.
      await boundary.writeAtomic('folder/file.txt', 'new').catch(() => {});
    }
    // If every write had failed, the untouched folder outside would prove nothing.
    expect(written).toBeGreaterThan(0);
    expect(readdirSync(outside)).toEqual(['file.txt']);
    expect(readFileSync(join(outside, 'file.txt'), 'utf8')).toBe('secret');
  });
});

describe('a protected place', () => {
  it.each([
    '.git/config',
    'src/.ambrel/x',
    'Vevavies/Board/.ambrel-vevavi.json',
    '.Agents/Skills/s/SKILL.md',
    '.pi/skills/s/SKILL.md',
    'node_modules/pkg/index.js',
    '.ſsh/config',
    '.g\u200cit/hooks/post-commit',
    'Library/Application Support/Google/Chrome/Default/Cookies',
    '.git. /hooks/a',
    '.agents/skills::$INDEX_ALLOCATION/s/SKILL.md',
    'Vevavies/Desktop.ini',
    'Invoice.pdf.lnk',
  ])('is not written: %s', async (path) => {
    const { boundary, toolsWith, text, projectRoot } = open();
    const refused = 'Agent cannot directly write to protected Project directories';
    await expect(boundary.writeAtomic(path, '')).rejects.toThrow(refused);
    expect(readdirSync(projectRoot)).toEqual([]);
    await callTool(toolsWith({ allowProtectedPaths: true }), 'write', { path, content: 'allowed' });
    expect(text(path)).toBe('allowed');
  });

  it('is no project folder either', async () => {
    const { projectRoot, put } = open();
    put('Library/Keychains/inner/a.txt', '');
    // The root can be constructed; the refusal comes with the write. It concerns the path of the
    // root itself, since `a.txt` alone matches nothing.
    const keychains = new ProjectWriteBoundary({ projectRoot: join(projectRoot, 'Library/Keychains/inner') });
    await expect(keychains.writeAtomic('a.txt', 'b')).rejects.toThrow('Project write root is a sensitive Host path');
  });

  // Near misses: folders match as whole names, so neither `.github` nor `a.git` is `.git`, and
  // `safari-guide.md` is not `safari`. An ending such as `.url` needs its dot and has to stand
  // last.
  it.each([
    '.github/workflows/a.yml',
    'agents/skills/a.md',
    'a.git/config',
    'library/safari-guide.md',
    'url',
    'a.url.md',
  ])('has a name of its own: %s is written', async (path) => {
    const { write, text } = open();
    await write(path);
    expect(text(path)).toBe('new');
  });
});

describe('the project folder', () => {
  it('may be named by a link, until this leads elsewhere', async () => {
    const { projectRoot, outside, text } = open();
    const link = join(outside, 'link');
    symlinkSync(projectRoot, link);
    const boundary = new ProjectWriteBoundary({ projectRoot: link });
    expect(await boundary.writeAtomic(join(link, 'a.txt'), 'new')).toMatchObject({ path: 'a.txt' });
    expect(text('a.txt')).toBe('new');
    const missing = new ProjectWriteBoundary({ projectRoot: join(projectRoot, 'later') });
    await expect(missing.writeAtomic('a.txt', '')).rejects.toThrow('Project write root does not exist');
    // The boundary was made when there was nothing at this path. A link that turns up there later
    // must not become its root.
    symlinkSync(outside, join(projectRoot, 'later'));
    await expect(missing.writeAtomic('a.txt', '')).rejects.toThrow('Project write root is not a regular directory');
  });
});

it('writes to folders of skills at once, and hands over everything else', async () => {
  const commit = vi.fn<CommitProjectFile>(async () => {});
  const { toolsWith, outside } = open({}, commit);
  mkdirSync(join(outside, 'skill'));
  // Two roots, the first of which does not exist: it must not get in the way of the second.
  const tools = toolsWith({ managedRoots: [join(outside, 'missing'), join(outside, 'skill')] });
  await callTool(tools, 'write', { path: join(outside, 'skill', 'SKILL.md'), content: 'skill' });
  expect(readFileSync(join(outside, 'skill', 'SKILL.md'), 'utf8')).toBe('skill');
  expect(commit).not.toHaveBeenCalled();
  // Relative, so it means a folder in the project that merely has the same name, and goes to
  // `commit`.
  await callTool(tools, 'write', { path: 'skill/SKILL.md', content: '' });
  expect(commit).toHaveBeenCalledOnce();
});

it('follows the short names of skill folders, and refuses those that are only for reading', async () => {
  const { toolsWith, projectRoot, outside } = open();
  const custom = join(outside, 'custom-skills');
  // `CUSTOM` leads to a managed root and `PROJECT` into the project, so both can be written. `PKG`
  // expands to a place in neither.
  const pathAliases = { CUSTOM: custom, PROJECT: join(projectRoot, 'skills'), PKG: outside };
  const tools = toolsWith({ managedRoots: [custom], pathAliases });
  for (const path of ['CUSTOM:tea/SKILL.md', 'PROJECT:tea/SKILL.md']) {
    await callTool(tools, 'write', { path, content: 'old' });
    // Each file ends up holding its own short name, which shows below that none was taken for the
    // other.
    await callTool(tools, 'edit', { path, edits: [{ oldText: 'old', newText: path }] });
  }
  expect(readFileSync(join(custom, 'tea/SKILL.md'), 'utf8')).toBe('CUSTOM:tea/SKILL.md');
  expect(readFileSync(join(projectRoot, 'skills/tea/SKILL.md'), 'utf8')).toBe('PROJECT:tea/SKILL.md');
  const packaged = callTool(tools, 'write', { path: 'PKG:tea/SKILL.md', content: 'new' });
  await expect(packaged).rejects.toThrow('PKG:tea/SKILL.md can only be read');
  // A short name taken for an ordinary path would have left a folder such as `CUSTOM:tea` here.
  expect(readdirSync(projectRoot)).toEqual(['skills']);
});
