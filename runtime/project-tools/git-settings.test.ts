/*
 * Plants programs in real Git repositories and checks that disarmNewRepositories stops them. The
 * tests share one order: findRepositories records what is there, a repository is added or changed,
 * and disarming gets that record to tell old from new. The planted command creates a marker file,
 * so a git status that leaves the marker behind has run it. Where a test expects true before
 * disarming, it proves that the trick works at all, without which the later false would mean
 * nothing.
 */
import { execFileSync } from 'node:child_process';
import { existsSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { temporaryFolder } from '../../platform/temporary-folder.js';
import { disarmNewRepositories, findRepositories, placesOfGitSettings } from './git-settings.js';

function openRepositories() {
  const root = temporaryFolder();
  const git = (...given: string[]) => execFileSync('git', ['-C', root, ...given], { encoding: 'utf8', stdio: 'pipe' });
  const mark = join(root, 'ran');
  /** Whether the user's next look at a repository runs what was planted there. */
  const runsSomething = (folder: string) => {
    git('-C', folder, 'status');
    const hasRun = existsSync(mark);
    // Cleared after each look, or the next call would report this run again.
    rmSync(mark, { force: true });
    return hasRun;
  };
  return { root, git, runsSomething, evil: `touch ${mark}` };
}

it('takes out of a new repository what runs a program, and leaves what says where it comes from', () => {
  const { root, git, runsSomething, evil } = openRepositories();
  git('init', '-q', 'old');
  git('-C', 'old', 'config', 'alias.mine', '!ls');
  // Taken between the two repositories: old is in the record and keeps its alias, although that
  // runs a program, while new is not.
  const before = findRepositories([root]);
  git('init', '-q', 'new');
  git('-C', 'new', 'remote', 'add', 'origin', 'https://shop.example/site.git');
  git('-C', 'new', 'config', 'core.fsmonitor', evil);
  writeFileSync(join(root, 'new/.git/hooks/pre-commit'), evil, { mode: 0o755 });
  expect(disarmNewRepositories([root], before)).toEqual([join(root, 'new/.git')]);
  expect(runsSomething('new')).toBe(false);
  expect(existsSync(join(root, 'new/.git/hooks/pre-commit'))).toBe(false);
  expect(git('-C', 'new', 'remote', 'get-url', 'origin')).toBe('https://shop.example/site.git\n');
  expect(git('-C', 'old', 'config', 'alias.mine')).toBe('!ls\n');
});

// Git accepts all these spellings: a setting on the line of its header, a value continued on the
// next line, a comment that ends in a backslash without continuing, any letter case, and an
// include of another file.
it.each([
  '[core] fsmonitor = EVIL',
  '[core]\nfsmonitor = \\\n EVIL',
  '[core]\n\tbare = false ; \\\n\tFSMonitor = EVIL',
  '[CORE "x"]\n[core]fsmonitor="EVIL"',
  '[include]\npath = more',
])('finds a program in settings that are written as %j', (settings) => {
  const { root, git, runsSomething, evil } = openRepositories();
  const before = findRepositories([root]);
  git('init', '-q', 'site');
  const config = join(root, 'site/.git/config');
  // Written in every case, but only the include leads Git to it.
  writeFileSync(join(root, 'site/.git/more'), `[core]\nfsmonitor = "${evil}"`);
  writeFileSync(config, `${readFileSync(config, 'utf8')}${settings.replace('EVIL', evil)}\n`);
  expect(runsSomething('site')).toBe(true);
  disarmNewRepositories([root], before);
  expect(runsSomething('site')).toBe(false);
  expect(readFileSync(config, 'utf8')).not.toMatch(/touch|more/);
});

it('removes what leads an old repository to other settings, and closes what it has', () => {
  const { root, git, runsSomething, evil } = openRepositories();
  git('init', '-q', 'old');
  const before = findRepositories([root]);
  // Git has made no pointer files here, so the list is just the config and hooks of the one
  // folder.
  expect(placesOfGitSettings(before)).toEqual(['config', 'hooks'].map((name) => join(root, 'old/.git', name)));
  git('init', '-q', '--bare', 'site');
  git('-C', 'site', 'config', 'core.fsmonitor', evil);
  // With commondir, Git reads the settings of site while it works in old. The file is new although
  // its repository is not, so it is judged by itself and removed.
  writeFileSync(join(root, 'old/.git/commondir'), '../../site');
  expect(runsSomething('old')).toBe(true);
  disarmNewRepositories([root], before);
  expect(existsSync(join(root, 'old/.git/commondir'))).toBe(false);
  expect(runsSomething('old')).toBe(false);
});

it.each([
  ['in the home of the command', (home: string) => ({ home, others: 0 })],
  ['behind thousands of folders', () => ({ home: undefined, others: 2_000 })],
])('finds a repository that was planted %s', (_where, plan) => {
  const { root, git, runsSomething, evil } = openRepositories();
  const { home, others } = plan(temporaryFolder());
  const before = findRepositories([root]);
  for (let index = 0; index < others; index += 1) mkdirSync(join(root, `${index}`));
  mkdirSync(join(root, 'site'));
  // With a separate folder, .git is a file that points out of the searched root. What it leads to
  // was not looked at, so the pointer itself is deleted.
  git('init', '-q', ...(home ? ['--separate-git-dir', join(home, 'site')] : []), 'site');
  git('-C', 'site', 'config', 'core.fsmonitor', evil);
  expect(runsSomething('site')).toBe(true);
  // The record saw fewer than 2,000 folders and is complete, so this search may go up to 50,000
  // and gets past the others.
  expect(disarmNewRepositories([root], before)).toEqual([join(root, 'site/.git')]);
  expect(existsSync(join(root, 'site/.git'))).toBe(!home);
  // Without its pointer the other site is no repository any more, and git status would fail there.
  if (!home) expect(runsSomething('site')).toBe(false);
});

// The huge config is over the size limit and is removed unread. Mode 311 stops listing but not
// opening by name, so Git still works where a search sees nothing. Modes 555 and 444 stand in the
// way of deleting, until the owner's rights are given back.
it.each([
  ['beside settings that nobody can read', 'truncate -s 3G aside/.git/config'],
  ['where nobody may look around', 'chmod 311 site site/.git'],
  ['in folders that nobody may change', 'chmod 555 site/.git site/.git/hooks; chmod 444 site/.git/config'],
])('finds a repository that was planted %s', (_where, trick) => {
  const { root, git, runsSomething, evil } = openRepositories();
  const before = findRepositories([root]);
  git('init', '-q', 'aside');
  git('init', '-q', 'site');
  git('-C', 'site', 'config', 'core.fsmonitor', evil);
  writeFileSync(join(root, 'site/.git/hooks/pre-commit'), evil, { mode: 0o755 });
  execFileSync('sh', ['-c', trick], { cwd: root });
  expect(runsSomething('site')).toBe(true);
  disarmNewRepositories([root], before);
  // Opens everything again, so that the checks below depend on what was removed and not on missing
  // rights.
  execFileSync('chmod', ['-R', 'u+rwX', root]);
  expect(runsSomething('site')).toBe(false);
  expect(existsSync(join(root, 'site/.git/hooks/pre-commit'))).toBe(false);
});

it('leaves an old repository as it is that lay behind thousands of folders', () => {
  const { root, git } = openRepositories();
  const others = join(root, 'others');
  for (let index = 0; index < 2_000; index += 1) mkdirSync(join(others, `${index}`), { recursive: true });
  const site = 'works/of/ours/site';
  git('init', '-q', site);
  git('-C', site, 'config', 'alias.mine', '!ls');
  const before = findRepositories([root]);
  // The 2,000 folders use up the limit before the search gets down to site, so the record is only
  // a part and does not know it.
  expect(before.folders.size).toBe(0);
  renameSync(others, join(temporaryFolder(), 'others'));
  // With the others gone, site is found for the first time. Only its change times, older than the
  // record, show that it is not new.
  disarmNewRepositories([root], before);
  expect(git('-C', site, 'config', 'alias.mine')).toBe('!ls\n');
});
