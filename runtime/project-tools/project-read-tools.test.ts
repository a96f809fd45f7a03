/*
 * Runs `read`, `grep`, `find` and `ls` against real folders on disk, and checks both their answers
 * and the errors that reach the caller. `open` makes a project and a set of tools for it; tests
 * that need other options build further sets with `toolsWith` over the same folder. Beside the
 * project lies `outside`, whose `file.txt` holds the word 'secret'. Unless a test has allowed that
 * folder or given it an alias, an answer with this word means that a tool has left the project.
 */
import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import { describe, expect, it } from 'vitest';
import { callTool, englishCopy, keepSwapping, makeProjectFolder } from './project-folder-fixture.js';
import {
  createProjectReadToolDefinitions,
  ProjectExternalReadApprovalRequired,
  type ProjectReadToolOptions,
} from './project-read-tools.js';

function open(files: Record<string, string | Uint8Array> = {}, options: Partial<ProjectReadToolOptions> = {}) {
  const project = makeProjectFolder(files);
  const { projectRoot } = project;
  // Later spreads win: `more` replaces `options`, and both replace the defaults. A test can thus
  // even exchange `projectRoot` and keep the files.
  const toolsWith = (more: Partial<ProjectReadToolOptions>) =>
    createProjectReadToolDefinitions({
      projectRoot,
      modelSupportsImages: true,
      copy: englishCopy,
      ...options,
      ...more,
    });
  const tools = toolsWith({});
  return {
    ...project,
    toolsWith,
    call: (name: string, args: object, signal?: AbortSignal) => callTool(tools, name, args, signal),
  };
}

describe('what lies outside the project', () => {
  it('is asked for by its exact path, whether it exists or not', async () => {
    const { call, outside, projectRoot } = open();
    // Each pair holds the path as given and the path that the error must carry, with `..` already
    // resolved. The last one begins with the same letters as the project but is a sibling of it,
    // so comparing mere prefixes would let it through.
    const paths = [
      [join(outside, 'file.txt'), join(outside, 'file.txt')],
      [`${projectRoot}/../outside/file.txt`, join(outside, 'file.txt')],
      ['../nowhere', join(projectRoot, '..', 'nowhere')],
      [`${projectRoot}-2/file`, `${projectRoot}-2/file`],
    ];
    for (const [path, asked] of paths) {
      for (const name of ['read', 'grep', 'find', 'ls']) {
        // A call that succeeds would put its text here instead of an error, and fail the next
        // check.
        const error = await call(name, { path, pattern: 'a' }).catch((thrown) => thrown);
        expect(error).toBeInstanceOf(ProjectExternalReadApprovalRequired);
        expect(error).toMatchObject({ path: asked, message: 'External Project path is not authorized for reading' });
      }
    }
  });

  it('is not reached through links', async () => {
    const { call, outside, link, put } = open({ 'own/file.txt': 'own' });
    link('file', join(outside, 'file.txt'));
    link('folder', outside);
    // This link leads back into the project, and is refused all the same: a link below the root is
    // an obstacle wherever it points.
    link('own/up', '..');
    put('own/inner.txt');
    const refused = 'Project read path must not traverse a symbolic link';
    await expect(call('read', { path: 'file' })).rejects.toThrow(refused);
    await expect(call('read', { path: 'folder/file.txt' })).rejects.toThrow(refused);
    await expect(call('ls', { path: 'folder' })).rejects.toThrow(refused);
    await expect(call('grep', { path: 'own/up', pattern: 'own' })).rejects.toThrow(refused);

    // Named links are refused with an error, but a search that merely comes across them passes
    // over them silently. The listing below does not show the links themselves either.
    expect(await call('grep', { pattern: 'secret|own' })).toBe('own/file.txt:1: own');
    const found = await call('find', { pattern: '**/*' });
    expect(found.split('\n').sort()).toEqual(['own/', 'own/file.txt', 'own/inner.txt']);
  });

  it.each(['folder/**', '*/**', 'own/**/*', '{folder,own}/*'])('is not listed by the pattern %s', async (pattern) => {
    const { call, outside, link, projectRoot } = open({ 'own/file.txt': 'own' });
    link('folder', outside);
    // A walk that followed this link would wander through the whole disk.
    symlinkSync('/', join(projectRoot, 'own', 'disk'));
    // Each line must be `own/` or `own/file.txt`. A pattern that fits nothing but the link finds
    // no files.
    expect(await call('find', { pattern })).toMatch(/^(?:own\/(?:file.txt)?\n?)+$|^No files match/);
  });

  it.each(['../**', '**/../../**', '/**'])('is not searched through the pattern %s', async (glob) => {
    const { call } = open({ 'own.txt': 'own' });
    // The project's file does not hold the word, so a match could come only from a glob that
    // climbed out.
    expect(await call('grep', { pattern: 'secret', glob })).toBe('No matches found');
  });

  it('stays out of reach while a command swaps a folder for a link', async () => {
    const { call, outside, projectRoot } = open({ 'folder/file.txt': 'own' });
    await keepSwapping(join(projectRoot, 'folder'), outside);
    const answers = new Set<string>();
    // Whether a swap falls between the check of a path and its opening is a matter of chance,
    // hence the many attempts. Messages of failed reads are collected along with the texts.
    for (let count = 0; count < 3000; count += 1) {
      answers.add(await call('read', { path: 'folder/file.txt' }).catch((error) => error.message));
    }
    // Without one successful read, the absence of 'secret' would prove nothing.
    expect(answers).toContain('own');
    expect(answers).not.toContain('secret');
  });

  it('can be read once it is allowed, except for repositories and packages in it', async () => {
    const { toolsWith, outside } = open();
    // The capitals are deliberate: where a file system ignores case, this is the same folder as
    // `.git`, so protection must not depend on the spelling.
    mkdirSync(join(outside, '.GIT'));
    writeFileSync(join(outside, '.GIT', 'config'), 'token');
    const tools = toolsWith({ managedRoots: [outside] });
    expect(await callTool(tools, 'read', { path: join(outside, 'file.txt') })).toBe('secret');
    // The search leaves out the protected folder without a word, while reading a file in it by
    // name fails.
    expect(await callTool(tools, 'grep', { path: outside, pattern: 'secret|token' })).toBe('file.txt:1: secret');
    await expect(callTool(tools, 'read', { path: join(outside, '.GIT', 'config') })).rejects.toThrow(
      'Agent cannot directly read protected Managed Skill directories',
    );
  });
});

it('reads and searches texts in the encoding that their programs have written', async () => {
  // In 'latin1' each character becomes one byte, so the first file holds B2 E8, which is 茶 in GBK
  // and not valid UTF-8. The second is UTF-16 and starts with a byte order mark.
  const { call } = open({
    'chinese.txt': Buffer.from('\xb2\xe8: tea', 'latin1'),
    'windows.csv': Buffer.from('\uFEFFcaf\xe9;tea', 'utf16le'),
  });
  expect(await call('read', { path: 'chinese.txt' })).toBe('茶: tea');
  expect(await call('read', { path: 'windows.csv' })).toBe('café;tea');
  const found = await call('grep', { pattern: '茶|café' });
  expect(found.split('\n').sort()).toEqual(['chinese.txt:1: 茶: tea', 'windows.csv:1: café;tea']);
});

it('reads a project whose folder is itself reached through a link', async () => {
  const { toolsWith, projectRoot, outside } = open({ 'a.txt': 'text' });
  symlinkSync(projectRoot, join(outside, 'link'));
  const tools = toolsWith({ projectRoot: join(outside, 'link') });
  // The root keeps its path as configured and its real path, and a wanted path may begin with
  // either. Relative ones start from the real path. A link is accepted as the root itself, though
  // not below it.
  for (const path of ['a.txt', join(outside, 'link', 'a.txt'), join(projectRoot, 'a.txt')]) {
    expect(await callTool(tools, 'read', { path })).toBe('text');
  }
  expect(await callTool(tools, 'find', { pattern: '*' })).toBe('a.txt');
});

describe('read', () => {
  it('says what is wrong with a path', async () => {
    const { call, put } = open({ 'folder/file.txt': 'text' });
    // One byte more than the limit of 32 * 1024 * 1024 = 33,554,432.
    put('large.bin', new Uint8Array(32 * 1024 * 1024 + 1));
    await expect(call('read', { path: 'missing' })).rejects.toThrow('Project read path does not exist');
    await expect(call('read', { path: 'folder/file.txt/deeper' })).rejects.toThrow('Project read path does not exist');
    await expect(call('read', { path: 'a\0b' })).rejects.toThrow('Project read path is invalid');
    await expect(call('read', { path: 'folder' })).rejects.toThrow('Project read target is not a regular file');
    await expect(call('ls', { path: 'folder/file.txt' })).rejects.toThrow('is no folder');
    await expect(call('read', { path: 'large.bin' })).rejects.toThrow(
      'Project file exceeds the 33554432-byte read limit',
    );
  });

  it('shows an image by what it holds, or tells a model that cannot see', async () => {
    const gif = Buffer.from('GIF89a and more');
    // The name says nothing about the kind: a GIF is called `.txt` here. A WebP signature takes 12
    // bytes and this file has 11, so it is read as text.
    const { call, toolsWith } = open({ 'image.txt': gif, 'short.webp': 'RIFF....WEB' });
    expect(await call('read', { path: 'image.txt' })).toContain('[image/gif]');
    expect(await call('read', { path: 'short.webp' })).toBe('RIFF....WEB');
    const blind = toolsWith({ modelSupportsImages: false, nonVisionImageNote: 'Ask for a description' });
    expect(await callTool(blind, 'read', { path: 'image.txt' })).toContain('Ask for a description');
  });

  it('shows a photo as large as models take it, and without what the phone has noted', async () => {
    const photo = sharp({ create: { width: 3_000, height: 1_500, channels: 3, background: 'teal' } });
    // Orientation 6 means a quarter turn, so the picture of 3,000 by 1,500 is seen as 1,500 by
    // 3,000. Scaled to a height of 1,600, it is 800 wide.
    const taken = photo.withExif({ IFD0: { Artist: 'Mei Lin' } }).withMetadata({ orientation: 6 });
    const { toolsWith } = open({ 'sea.jpg': await taken.jpeg().toBuffer() });
    const read = toolsWith({ modelSupportsImages: true }).find(({ name }) => name === 'read')!;
    const { content } = await read.execute('call', { path: 'sea.jpg' });
    const [, image] = content as { data: string; mimeType: string }[];
    const bytes = Buffer.from(image!.data, 'base64');
    expect(await sharp(bytes).metadata()).toMatchObject({ format: 'jpeg', width: 800, height: 1_600 });
    expect([image!.mimeType, bytes.includes('Mei Lin')]).toEqual(['image/jpeg', false]);
  });

  it('expands the short names of skill folders and says so', async () => {
    // Both names exist as files in the project. The alias takes precedence over the first, whose
    // own text 'odd name' is not returned; the second has no alias and is read literally.
    const { toolsWith, outside } = open({ 'PKG:file.txt': 'odd name', 'OTHER:file.txt': 'no alias' });
    const tools = toolsWith({ managedRoots: [outside], pathAliases: { PKG: outside } });
    const text = await callTool(tools, 'read', { path: 'PKG:file.txt' });
    expect(text).toMatch(/^HOST_SKILL_PATH_ALIAS_RESOLVED\n/);
    expect(text).toContain(`alias PKG:file.txt to ${join(outside, 'file.txt')}.`);
    expect(text).toMatch(/secret$/);
    expect(await callTool(tools, 'read', { path: 'OTHER:file.txt' })).toBe('no alias');
    for (const [path, message] of [
      ['PKG:', 'Skill path alias target is invalid: PKG:'],
      ['PKG:/etc/passwd', 'Skill path alias target is invalid: PKG:/etc/passwd'],
      ['PKG:../project/a', 'Skill path alias escapes its root: PKG:../project/a'],
    ]) {
      await expect(callTool(tools, 'read', { path })).rejects.toThrow(message);
    }
    // Names of aliases are checked when the tools are made, so this throws at once rather than
    // rejecting a read.
    expect(() => toolsWith({ pathAliases: { pkg: outside } })).toThrow('Skill path alias is invalid: pkg');
  });
});

it('ends a search of files with the call that asked for it', async () => {
  // The signal is aborted before the call begins, and its reason must come back as the error.
  const { call } = open({ 'a.txt': '' });
  const stopped = AbortSignal.abort(new Error('Stopped by the user'));
  await expect(call('find', { pattern: '**' }, stopped)).rejects.toThrow('Stopped by the user');
});
