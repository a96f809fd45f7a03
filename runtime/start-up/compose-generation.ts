/*
 * Sets up the Ambrel CLI and the network for generated media, and makes the function that updates
 * the CLI. The service asks for credentials through callbacks when it needs them, so a change of
 * account takes effect without composing again. What it reports, a changed session or an observed
 * balance, goes out through the publisher. The update works on that same service: it ends by
 * handing over a new path through `setCliPath`.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { AmbrelCliService, shippedAmbrelCliVersion } from '../ambrel-cli/ambrel-cli-service.js';
import { updateAmbrelCliComponent } from '../ambrel-cli/update-ambrel-cli.js';
import type { RuntimeComponents } from '../components/runtime-component-updates.js';
import type { RuntimeAuthTokenClient } from '../host-link/runtime-auth-token-client.js';
import { createGeneratedMediaNetwork } from '../infrastructure/network/generated-media-network.js';
import { materializeWindowsAmbrelCliRuntime } from '../infrastructure/process/windows-ambrel-cli-runtime.js';
import type { RuntimeStatePublisher } from '../publication/runtime-state-publisher.js';
import type { StoreServices } from '../store/store-services.js';
import type { PaidGenerationParts } from '../tool-tasks/paid-generation-package.js';
import type { CommandParts } from './compose-project-shell.js';
import { unlessMissing } from './find-bundled-programs.js';
import type { RuntimeLaunchArguments } from './runtime-launch-arguments.js';

/** What turns words into pictures and films, with the account of whoever is signed in. */
export function composeGeneration(
  { repoRoot, scratchRoot, artifactRoot }: Pick<RuntimeLaunchArguments, 'repoRoot' | 'scratchRoot' | 'artifactRoot'>,
  services: StoreServices,
  {
    projectShell,
    commandExecution,
    hostRuntimes,
    authTokenClient,
    publisher,
  }: Pick<CommandParts, 'projectShell' | 'commandExecution' | 'hostRuntimes'> & {
    authTokenClient: RuntimeAuthTokenClient;
    publisher: Pick<RuntimeStatePublisher, 'notify' | 'publishAgentState'>;
  },
): PaidGenerationParts {
  // A release for Windows brings it with a Node.js that the sandbox can start, and runs a copy, which updates leave alone.
  const windowsCli = unlessMissing(() => materializeWindowsAmbrelCliRuntime({ repoRoot, artifactRoot }));
  // Path and Node.js belong together: a Windows copy supplies both, and without one the carried
  // CLI is used and no `nodeRuntime` is given.
  const ambrelCli = new AmbrelCliService({
    projectShell,
    sessionsRoot: join(scratchRoot, 'sessions'),
    cliPath: windowsCli?.cliPath ?? carriedCli(repoRoot),
    ...(windowsCli && { nodeRuntime: windowsCli.nodeRuntime }),
    getCredential: () => authTokenClient.getAmbrelCliCredential(),
    getCredentialAfterRejection: ({ accessToken }, signal) =>
      authTokenClient.getCredentialAfterRejection('ambrel-cli', accessToken, { ...(signal && { signal }) }),
    // The result is dropped, so the gate can hold a command back here only by throwing.
    requireApproval: (approval) => void services.agentApprovalGates.requirePiAmbrelCliApproval(approval),
    commandExecution,
    sandbox: hostRuntimes.sandbox,
  });
  return {
    ambrelCli,
    artifactRoot,
    mediaNetwork: createGeneratedMediaNetwork(
      async () => (await authTokenClient.getAmbrelApiCredential()).openApiBaseUrl,
    ),
    // Narrowed to the session, so that nothing else a caller might pass reaches the publisher.
    notifySnapshot: (sessionId) => publisher.publishAgentState(sessionId),
    onPowerBalanceObserved: (powerBalanceAmount) =>
      publisher.notify({ type: 'account.power-balance.observed', source: 'ambrel_cli', powerBalanceAmount }),
  };
}

/** Needs the Node.js that the application brings. */
export function createCliUpdate(
  { artifactRoot }: Pick<RuntimeLaunchArguments, 'artifactRoot'>,
  { skillRuntimes, nodeComponents }: Pick<CommandParts, 'skillRuntimes' | 'nodeComponents'>,
  ambrelCli: Pick<AmbrelCliService, 'setCliPath'>,
): RuntimeComponents['updateCli'] {
  // The conditions are checked when an update is asked for, not at the start. Windows without
  // `nodeComponents` gives `undefined`, meaning no update, while other systems without them get an
  // error.
  return async (signal) => {
    // Nothing would confine what it runs of a package there.
    if (process.platform === 'win32' && !nodeComponents) return undefined;
    // The two are absent together, yet both are tested because the code below uses each of them.
    if (!skillRuntimes || !nodeComponents)
      throw new Error('This build brings no Node.js to update the Ambrel CLI with');
    return updateAmbrelCliComponent({
      artifactRoot,
      shippedVersion: shippedAmbrelCliVersion,
      npmCli: skillRuntimes.node.npmCli,
      runner: nodeComponents,
      // Lets the running service take the new path without a restart.
      setCliPath: (cliPath) => ambrelCli.setCliPath(cliPath),
      ...(signal && { signal }),
    });
  };
}

/** The CLI lies in the resources of a release, or where a development build puts it. */
function carriedCli(repoRoot: string): string {
  // For `/app` these are `/app/resources/ambrel-cli/dist/index.js` and then
  // `/app/out/ambrel-cli/dist/index.js`, and the first that exists wins.
  const places = ['resources', 'out'].map((folder) => join(repoRoot, folder, 'ambrel-cli', 'dist', 'index.js'));
  // If neither exists, the path under `out` is returned anyway, so a missing CLI shows when it is
  // started and not here. The list is never empty, which the `!` relies on.
  return places.find((path) => existsSync(path)) ?? places.at(-1)!;
}
