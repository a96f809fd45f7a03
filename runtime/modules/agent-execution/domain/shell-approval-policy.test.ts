/*
 * Pins which shell commands may get a grant for a conversation and what such a grant covers. The
 * first group gives command texts to the prefix function and expects either the leading words or
 * nothing. The second builds whole requests from one base request and compares the resulting keys,
 * since equal keys mean the same grant.
 */
import { describe, expect, it } from 'vitest';
import { maxGrantLabelLength } from './grant-label.js';
import {
  type ShellApprovalRequest,
  shellApprovalCommandPrefix,
  shellApprovalSessionGrant,
} from './shell-approval-policy.js';

describe('a command that may be allowed for a conversation', () => {
  // The number of words kept depends on the program: `npm run` needs its script as a third word,
  // `pnpm add` stops at two, `dig` at one. `GIT` is looked up in lower case but keeps its spelling
  // in the prefix. Quoted or escaped blanks and semicolons stay inside a word.
  it.each([
    ['npm run build --watch', 'npm run build'],
    ['pnpm add left-pad', 'pnpm add'],
    ['npx prettier .', 'npx prettier'],
    ['/usr/bin/GIT fetch origin', '/usr/bin/GIT fetch'],
    ['gh pr view 12 --json title', 'gh pr view'],
    ['cargo  test\t--all', 'cargo test'],
    ['git clone --depth=1 -b main https://example.org/a.git', 'git clone'],
    ['curl -fsSL "https://example.org/a b"', 'curl -fsSL'],
    ['curl -sL --head https://example.org', 'curl -sL'],
    ['dig example.org', 'dig'],
    [String.raw`git clone 'it;s' "a \"b\"" c\ d ''`, 'git clone'],
  ])('%s: %s', (command, prefix) => {
    expect(shellApprovalCommandPrefix(command)).toBe(prefix);
  });

  // `CI=1 npm test unit` fails only for its assignment, as `npm test unit` alone would give three
  // words. Git options pass by a list of allowed ones, so the shortened `--upload-p` is refused
  // without being named anywhere.
  it.each([
    ...['', 'dig', 'npm run', 'npm run --silent', 'npm ci', 'npx -y prettier', 'rm -rf .', 'python3 a.py'],
    ...['git push', 'gh pr merge 12', 'gh constructor name', 'CI=1 npm test unit'],
    // These send, write or delete, although they begin like a download.
    ...[
      'curl -X DELETE https://example.org',
      'curl -sL -X DELETE https://example.org',
      'curl -sL https://example.org -T a',
    ],
    // More than one command, or words that only the shell knows.
    ...[
      'npm run a && rm b',
      'git fetch > a',
      'git fetch $HOME',
      'git fetch "`id`"',
      'git fetch\nrm a',
      'git clone *.git',
    ],
    ...["git fetch 'a", 'git fetch a\\', 'git fetch {a,b}'],
    // They run what an operand names, or what may stand there by the next time.
    ...['git clone --upload-pack=./evil .', 'git clone -c core.sshCommand=./evil a', 'git fetch --upload-p ./evil'],
    ...['./git fetch origin', 'bin/npm install', '/home/mei/Tea/git fetch', '/usr/../home/mei/Tea/git fetch'],
  ])('never: %s', (command) => {
    expect(shellApprovalCommandPrefix(command)).toBeUndefined();
  });
});

describe('the grant for a conversation', () => {
  const elevation = { localNetwork: true, hostReadPaths: ['/b', '/a'], hostWritePaths: [], automationBundleIds: [] };
  const request: ShellApprovalRequest = { command: 'git fetch origin', cwdId: 'session', elevation };
  // The `!` holds only for commands that get a grant; for others the result is undefined.
  const grant = (members: Partial<ShellApprovalRequest> = {}) => shellApprovalSessionGrant({ ...request, ...members })!;

  it('is the same for other operands and another order of the paths', () => {
    expect(grant()).toStrictEqual({
      // Standing grants are found by it.
      key: 'shell-prefix:808758bbb89ca0b0cbedff5a9b2450ea62a08a11ff81abb9c2e622c04048342f',
      label: 'Allow “git fetch” with the same permissions in this conversation',
    });
    expect(grant({ command: 'git fetch upstream' })).toEqual(grant());
    expect(grant({ elevation: { ...elevation, hostReadPaths: ['/a', '/b'] } })).toEqual(grant());
  });

  // One member differs from the base request in each case. The other Git lies in an accepted
  // folder, yet its full path is part of the prefix and so changes the key.
  it.each<[string, Partial<ShellApprovalRequest>]>([
    ['command', { command: 'git pull origin' }],
    ['folder', { cwdId: 'folder' }],
    ['permission', { elevation: { ...elevation, hostWritePaths: ['/a'] } }],
    ['program', { command: '/opt/git/bin/git fetch origin' }],
  ])('does not cover another %s', (_difference, members) => {
    expect(grant(members).key).not.toBe(grant().key);
  });

  it('has a label that can be stored, however long the command is', () => {
    // The script name alone has 200 characters and belongs to the prefix. Only the label is cut;
    // the key is hashed from the full words.
    expect(grant({ command: `npm run ${'long-'.repeat(40)}` }).label).toHaveLength(maxGrantLabelLength);
  });

  it('is not there for a command that must be asked for each time', () => {
    expect(shellApprovalSessionGrant({ ...request, command: 'git push' })).toBeUndefined();
  });
});
