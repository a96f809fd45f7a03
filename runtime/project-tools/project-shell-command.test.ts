/*
 * Pins down which shell commands are refused outright, that this check stays quick on hostile
 * input, and how a request for more access is normalized. The command check works on text alone,
 * so the tables below need no sandbox. The elevation tests look at real paths of the host such as
 * `/usr`, and feed a normalized request into the check for references to the home folder.
 */
import { describe, expect, it } from 'vitest';
import { validateProjectShellCommand } from './project-shell-command.js';
import { normalizeShellElevationRequest, validateElevatedShellHostPathReferences } from './project-shell-elevation.js';

const dangerous = [
  ...['sudo ls', 'ls && SUDO rm x', 'a;shutdown now', 'x | reboot', 'diskutil list'],
  ...[
    'rm -rf /',
    'rm  -fr   /',
    'RM -Rf / ',
    'rm -r --no-preserve-root /',
    'cd x && rm -vrf a / b',
    'rm --force /; ls',
  ],
  ...['dd if=x of=/dev/sda', ':(){ :|:& };:'],
];
/**
 * Near misses: a forbidden name counts only where a simple command begins, and a lone slash only
 * behind the `rm` of the same simple command. In `rm -rf a; ls /` the split at `;` keeps the two
 * apart.
 */
const harmless = [
  ...['echo sudo', 'cat reboot.txt', 'rm -rf /tmp/x', 'rm -rf ./build', 'rm -r /', 'rm -rf a; ls /', 'farm -rf x'],
  ...['dd if=/dev/zero of=disk.img', 'ls / ; rm -rf x'],
];

it.each(dangerous)('refuses %s', (command) => {
  expect(() => validateProjectShellCommand(command)).toThrow('Host safety protection');
});

it.each(harmless)('lets pass %s', (command) => {
  expect(validateProjectShellCommand(` ${command}\n`)).toBe(command.trim());
});

it('takes no longer over commands that are made to hang a check', () => {
  const limit = 12_000;
  const fill = (text: string) => text.repeat(Math.floor(limit / text.length));
  // Cut to exactly the permitted length, so the length check lets them through and the patterns
  // really have to work on them.
  const commands = ['rf', 'rm -rf ', '-r', 'dd ', ' /', ':() { :|: & '].map((text) =>
    `rm -${fill(text)}`.slice(0, limit),
  );
  const start = performance.now();
  for (const command of commands) {
    try {
      validateProjectShellCommand(command);
    } catch {
      // What it says of them does not matter here.
    }
  }
  expect(performance.now() - start).toBeLessThan(500);
  for (const command of ['', '  ', 'x'.repeat(limit + 1), 'a\0b']) {
    expect(() => validateProjectShellCommand(command)).toThrow('empty or too long');
  }
});

describe('more than other commands may do', () => {
  const reason = ' Read the brief ';
  it('is brought into one form, or refused', () => {
    expect(normalizeShellElevationRequest({ reason })).toBeUndefined();
    // Both spellings lead to the same folder, so one entry is left after resolving and removing
    // duplicates.
    const hostReadPaths = ['/usr/../usr', '/usr'];
    expect(normalizeShellElevationRequest({ reason, hostReadPaths, hostWritePaths: ['/usr/none/x'] })).toEqual({
      reason: 'Read the brief',
      localNetwork: false,
      hostReadPaths: ['/usr'],
      hostWritePaths: ['/usr/none/x'],
      automationBundleIds: [],
    });
    for (const [permissions, problem] of [
      [{ localNetwork: true, reason: '' }, 'clear reason'],
      [{ hostReadPaths: Array(9).fill('/usr') }, 'at most 8'],
      [{ hostReadPaths: '/usr' }, 'at most 8'],
      [{ hostReadPaths: ['usr'] }, 'valid absolute path'],
      [{ hostReadPaths: [1] }, 'valid absolute path'],
      [{ hostReadPaths: ['/none'] }, 'does not exist: /none'],
      [{ automationBundleIds: ['Finder'] }, 'exact bundle id'],
    ] as const) {
      expect(() => normalizeShellElevationRequest({ reason, ...permissions })).toThrow(problem);
    }
  });

  it('is named by the paths that the user sees, never through a home that means another one', () => {
    const elevation = normalizeShellElevationRequest({ reason, hostReadPaths: ['/usr'] })!;
    for (const command of ['cat ~/x', 'cat "$HOME/x"', 'a=$' + '{HOME}', 'cd ~']) {
      expect(() => validateElevatedShellHostPathReferences(command, elevation)).toThrow('canonical absolute paths');
      // With no host paths granted, the same command passes unchanged.
      expect(validateElevatedShellHostPathReferences(command, { ...elevation, hostReadPaths: [] })).toBe(command);
    }
    // A tilde within a word and a longer variable name are no references to the home folder.
    expect(validateElevatedShellHostPathReferences('cat a~/x $HOMES', elevation)).toBe('cat a~/x $HOMES');
  });
});
