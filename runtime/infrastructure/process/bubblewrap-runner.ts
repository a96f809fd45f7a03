import { execFile, spawn } from 'node:child_process';
import type { Server } from 'node:net';
import type { Writable } from 'node:stream';
import { canonicalPath } from '../../../platform/canonical-path.js';
import { CommandView } from './command-view.js';
import type { HeldFolders } from './held-folders.js';
import { openOwnProxyPortOption, openProxyPortScript } from './programs-in-the-sandbox.js';
import { commandEnvironment } from './runtime-bundle-environment.js';
import { captureSandboxProcess, killProcessGroup } from './sandbox-process-capture.js';
import type { SandboxCommandResult, SandboxRunner, SandboxRunnerRequest } from './sandbox-runner.js';
import { systemCallFilter } from './system-call-filter.js';
import { withoutNamespaces } from './try-bubblewrap.js';

/** Whatever the runtime has open must not reach a command, and some of it may come from whoever has started the runtime. */
const closeInheritedFiles = (from: number) =>
  `for f in /proc/self/fd/*; do f=\${f##*/}; ((f >= ${from})) && eval "exec $f>&-"; done`;
const startCommand = `${closeInheritedFiles(3)}; exec "$@"`;
/** A program of ours opens the port itself, and closes the channel to the runtime, which is the third file. */
const startOwnProgram = `${closeInheritedFiles(4)}; exec "$@"`;
/**
 * Compares places in the sandbox with those that the runtime holds open, from file 5 on. By the time that
 * bubblewrap has found them by their paths, others could have put links there.
 */
const proveFirst =
  'for ((n = $1, f = 5; n > 0; n--, f++)); do shift; [[ /proc/self/fd/$f -ef $1 ]] || { echo "$1 leads elsewhere than when it was allowed" >&2; exit 126; }; done; shift; ';
/** The port is open and answered before the command starts, and nothing is left in the sandbox that knows the runtime. */
const openPortFirst = `NODE_OPTIONS= "$1" -e "$2" || exit; shift 2; unset NODE_CHANNEL_FD NODE_CHANNEL_SERIALIZATION_MODE; ${startCommand}`;

/**
 * Runs commands on Linux, each with a view of the files, a network and process numbers of its own. All its processes end
 * with the command, with bubblewrap or with the runtime, whatever ends first.
 */
export class BubblewrapRunner implements SandboxRunner {
  readonly backend = 'bubblewrap';
  readonly #executable: string;
  readonly #heldFolders: HeldFolders;

  constructor(executable: string, heldFolders: HeldFolders) {
    this.#executable = executable;
    this.#heldFolders = heldFolders;
  }

  async run(request: SandboxRunnerRequest): Promise<SandboxCommandResult> {
    const { networkAccess, networkProxyPort, serveProxy, executable, laterEnvironment } = request;
    if (request.automationBundleIds.length > 0) {
      throw new Error('Only macOS lets a command control other applications');
    }
    const command = [executable, ...request.arguments];
    const usesProxy = networkProxyPort !== undefined && networkAccess;
    const opensPort = usesProxy && request.isOwnProgram;
    const env = commandEnvironment(request);
    if (opensPort) env.NODE_OPTIONS = `${env.NODE_OPTIONS} ${openOwnProxyPortOption(networkProxyPort)}`;
    // Without it, programs that write on pictures and films would have no letters of a language whose locale is missing.
    if (env.LC_ALL) env.FC_LANG = env.LC_ALL;
    for (const name of ['LANG', 'LC_ALL']) if (env[name]) env[name] = await installedLocale(env[name]);
    const sharesNetwork = networkAccess && !usesProxy;
    const filter = systemCallFilter({ sharesNetwork });
    const view = new CommandView(request, this.#heldFolders);
    const { provenPlaces } = view;
    const proof = provenPlaces.length > 0 ? [String(provenPlaces.length), ...provenPlaces.map(({ path }) => path)] : [];
    const start = (script: string) => [
      provenPlaces.length > 0 ? `${proveFirst}${script}` : script,
      'sandbox',
      ...proof,
    ];
    const sandbox = [
      ...['--unshare-all', '--cap-drop', 'ALL', '--die-with-parent'],
      ...withoutNamespaces(this.#executable),
      ...(filter ? ['--seccomp', '4'] : []),
      ...(sharesNetwork ? ['--share-net'] : []),
      ...view.arguments,
      ...['--chdir', canonicalPath(request.cwd), '--', '/bin/bash', '-c'],
      ...(usesProxy && !opensPort
        ? [...start(openPortFirst), process.execPath, openProxyPortScript(networkProxyPort), ...command]
        : [...start(opensPort ? startOwnProgram : startCommand), ...command]),
    ];
    let result: SandboxCommandResult;
    try {
      result = await captureSandboxProcess({
        ...request,
        start: () => {
          const child = spawn(this.#executable, sandbox, {
            env,
            stdio: [
              ...(['ignore', 'pipe', 'pipe', usesProxy ? 'ipc' : 'ignore', 'pipe'] as const),
              ...provenPlaces.map(({ descriptor }) => descriptor),
            ],
            detached: true,
          });
          (child.stdio[4] as Writable).on('error', () => {}).end(filter); // whoever reads it may have been stopped
          child.once('message', async (_, socket) => {
            try {
              await serveProxy?.(socket as Server);
              child.send((await laterEnvironment) ?? {}, () => {}); // it may have been stopped meanwhile
            } catch (error) {
              child.emit('error', error);
            }
          });
          return child;
        },
        // Nothing in the sandbox outlives bubblewrap, which takes the first signal for the last.
        end: (child) => killProcessGroup(child, 'SIGKILL'),
      });
    } finally {
      view.close();
    }
    const { movedResults } = view;
    return movedResults.length > 0 ? { ...result, movedResults } : result;
  }
}

const known = new Map<string, Promise<string>>();

/**
 * The locale, or `C.UTF-8` where it is not installed or knows only English letters. Commands would otherwise count the bytes
 * of a Chinese word, and shells and Perl complain in the output of each.
 */
function installedLocale(name: string): Promise<string> {
  const found = known.get(name) ?? findLocale(name);
  known.set(name, found);
  return found;
}

const findLocale = (name: string): Promise<string> =>
  new Promise((resolve) => {
    const env = { PATH: process.env.PATH, LC_ALL: name };
    execFile('locale', ['charmap'], { env }, (_failure, output, complaints) => {
      resolve(output.trim() === 'UTF-8' && !complaints ? name : 'C.UTF-8');
    });
  });
