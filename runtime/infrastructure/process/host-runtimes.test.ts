/*
 * Checks what `detectHostRuntimes` reports for made-up machines, and which tools that leaves. A
 * machine is a platform and the paths that exist on it. The look at the disk, the environment and
 * the trial of bubblewrap are passed in, so the cases need none of these programs.
 */
import { expect, it } from 'vitest';
import { detectHostRuntimes, toolsForHostShellCapability } from './host-runtimes.js';

const env = { ProgramFiles: 'C:\\Program Files', LOCALAPPDATA: 'C:\\Users\\me\\AppData\\Local' };
/**
 * The last candidate that `gitBashCandidates` makes of `env`, from `LOCALAPPDATA` with `Programs`
 * added. `ProgramFiles(x86)` is not set and drops out.
 */
const gitBash = 'C:\\Users\\me\\AppData\\Local\\Programs\\Git\\bin\\bash.exe';
const installedHelper = '/resources/windows-sandbox/ambrel-windows-sandbox-helper.exe';
const builtHelper = '/repo/.build/windows-sandbox-current/windows-sandbox/ambrel-windows-sandbox-helper.exe';

const everything = ['bash', 'shell_exec', 'ambrel_cli', 'read'];
const structured = ['ambrel_cli', 'read'];

// A shell has to be the last of its row's programs, as the last path is expected as the
// executable. Without a reason the shell must be available. Where the sandbox is missing, its
// reason goes before that of the shell: `win32` with only Git Bash expects `not installed`, not
// `AppContainer`.
it.each([
  ['darwin', ['/usr/bin/sandbox-exec', '/bin/zsh'], 'seatbelt', 'zsh', undefined, everything],
  ['darwin', ['/usr/bin/sandbox-exec'], 'seatbelt', 'unavailable', 'macOS zsh is unavailable', structured],
  ['darwin', ['/bin/zsh'], 'unavailable', 'unavailable', 'macOS Seatbelt is unavailable', ['read']],
  ['win32', [builtHelper, gitBash], 'windows-restricted-runner', 'git-bash', 'AppContainer', structured],
  ['win32', [installedHelper], 'windows-restricted-runner', 'unavailable', 'sandbox-compatible', structured],
  ['win32', [gitBash], 'unavailable', 'git-bash', 'not installed', structured],
  ['linux', ['/usr/bin/bwrap', '/bin/bash'], 'bubblewrap', 'bash', undefined, everything],
  ['linux', ['/usr/bin/bwrap'], 'unavailable', 'unavailable', 'bash is not installed', ['read']],
  [
    'linux',
    ['/usr/local/bin/bwrap', '/bin/bash'],
    'unavailable',
    'bash',
    'does not work here (no namespaces)',
    ['read'],
  ],
  ['linux', ['/bin/bash'], 'unavailable', 'bash', 'bubblewrap is not installed', ['read']],
  ['freebsd', ['/usr/bin/bwrap', '/bin/bash'], 'unavailable', 'bash', 'No verified Sandbox Runner', ['read']],
])('offers on %s with %j only what can be confined', (platform, programs, sandboxBackend, shell, reason, offered) => {
  const exists = (path: string) => programs.includes(path);
  // Undefined means that it works. The other path exists in its row and still gives no sandbox.
  const tryBubblewrap = (path: string) => (path === '/usr/bin/bwrap' ? undefined : 'no namespaces');
  const folders = { repoRoot: '/repo', resourcesPath: '/resources' };
  const host = detectHostRuntimes({ platform, exists, env, tryBubblewrap, ...folders });
  const runtime = host.shell();
  expect(host.sandbox()).toMatchObject({ platform, sandboxBackend, available: sandboxBackend !== 'unavailable' });
  expect(runtime).toMatchObject({ platform, sandboxBackend, shell, available: reason === undefined });
  expect(runtime.executable).toBe(shell === 'unavailable' ? undefined : programs.at(-1));
  if (reason) expect(runtime.unavailableReason).toContain(reason);
  else expect(runtime).not.toHaveProperty('unavailableReason');
  const tools = everything.map((name) => ({ name }));
  expect(toolsForHostShellCapability(tools, runtime).map(({ name }) => name)).toEqual(offered);
});

it('takes the named Windows helper or none, and sees what is installed meanwhile', () => {
  const programs = new Set([installedHelper]);
  const host = detectHostRuntimes({
    platform: 'win32',
    env: {},
    resourcesPath: '/resources',
    windowsSandboxHelperPath: '/copy/helper.exe',
    exists: (path) => programs.has(path),
  });
  // The helper in `resourcesPath` exists, but a named path replaces the search and is not merely
  // tried first.
  expect(host.sandbox().available).toBe(false);
  programs.add('/copy/helper.exe');
  // The same `host` gives a new answer, since it looks again at each call.
  expect(host.sandbox()).toMatchObject({ available: true, helperExecutable: '/copy/helper.exe' });
});
