/*
 * Turns a request into a profile and starts the command under `sandbox-exec` with it. Missing
 * folders on the way to closed places are made before the start and let go of when the run ends or
 * fails. The runner keeps nothing of a single run; what runs share is the `HeldFolders` it was
 * given.
 */
import { spawn } from 'node:child_process';
import { existsSync, lstatSync } from 'node:fs';
import { canonicalPath } from '../../../platform/canonical-path.js';
import { closedPlaces, ReplaceableLinkError, realPathOfRoots, wayToClosedPlace } from './closed-places.js';
import type { HeldFolders } from './held-folders.js';
import { compileMacSeatbeltProfile, macSeatbeltSystemReadRoots } from './mac-seatbelt-profile.js';
import { commandEnvironment } from './runtime-bundle-environment.js';
import { captureSandboxProcess, killProcessGroup } from './sandbox-process-capture.js';
import type { SandboxCommandResult, SandboxRunner, SandboxRunnerRequest } from './sandbox-runner.js';

/** Runs commands under the sandbox of macOS, each with a profile of its own. */
export class MacSeatbeltRunner implements SandboxRunner {
  readonly backend = 'seatbelt';
  readonly #heldFolders: HeldFolders;
  readonly #sandboxExecutable: string;

  constructor(heldFolders: HeldFolders, sandboxExecutable = '/usr/bin/sandbox-exec') {
    this.#heldFolders = heldFolders;
    this.#sandboxExecutable = sandboxExecutable;
  }

  async run(request: SandboxRunnerRequest): Promise<SandboxCommandResult> {
    const { readRoots, runtimeBundles, executable, cwd } = request;
    const env = commandEnvironment(request);
    const bundleRoots = runtimeBundles.flatMap(({ readOnlyRoots }) => readOnlyRoots);
    // Seatbelt compares resolved paths: `/tmp` leads to `/private/tmp` on macOS, and a rule for
    // `/tmp` would not fit the files in it.
    const realPath = realPathOfRoots(request);
    const writeRoots = request.writeRoots.map(realPath);
    const closed = closedPlaces(request);
    // Throws for an invalid proxy port, at a time when no folder is held yet.
    const profile = compileMacSeatbeltProfile({
      readRoots: [...readRoots, ...bundleRoots].map(realPath),
      writeRoots,
      // A link, and what it leads to.
      closedRoots: closed.flatMap((path) => [path, canonicalPath(path)]),
      systemReadRoots: macSeatbeltSystemReadRoots(env.PATH).map(canonicalPath),
      networkAccess: request.networkAccess,
      networkProxyPort: request.networkProxyPort,
      automationBundleIds: request.automationBundleIds,
    });
    const endings: (() => void)[] = [];
    try {
      const held = closed.flatMap((path) => wayToClosedPlace(path, writeRoots));
      // Noted one by one: if a later folder fails, those before it are still let go of.
      for (const folder of held) endings.push(this.#hold(folder));
      // Without `await` the folders would be let go of while the command still runs.
      return await captureSandboxProcess({
        ...request,
        // `detached` gives the command a process group of its own, so that what it starts can be
        // ended with it.
        start: () =>
          spawn(this.#sandboxExecutable, ['-p', profile, executable, ...request.arguments], {
            cwd,
            env,
            stdio: ['ignore', 'pipe', 'pipe'],
            detached: true,
          }),
        end: killProcessGroup,
      });
    } finally {
      // Backwards, as only an empty folder can be removed: `a/b` has to go before `a`.
      for (const end of endings.reverse()) end();
    }
  }

  /**
   * The profile names folders to the letter, and drives do not: where `.agents` is missing, a command could make `.AGENTS`.
   * Once it is there, both are the same folder.
   */
  #hold(folder: string): () => void {
    // `existsSync` follows a link and `lstatSync` does not, so an entry that only the second finds
    // leads nowhere. `mkdirSync` would fail on it.
    const isDeadLink = !existsSync(folder) && lstatSync(folder, { throwIfNoEntry: false });
    if (isDeadLink) throw new ReplaceableLinkError(folder);
    return this.#heldFolders.hold(folder);
  }
}
