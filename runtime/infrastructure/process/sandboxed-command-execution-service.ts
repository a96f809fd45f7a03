import type { BrowserNetworkProxy, NetworkProxyEndpoint } from '../network/browser-network-proxy.js';
import { classifySandboxExecutionFailure, type SandboxExecutionFailure } from './classify-sandbox-failure.js';
import type {
  CommandNetworkOptions,
  SandboxCommandRequest,
  SandboxCommandResult,
  SandboxRunner,
  SandboxRunnerRequest,
} from './sandbox-runner.js';

export type { SandboxExecutionFailure } from './classify-sandbox-failure.js';
export type { SandboxCommandRequest, SandboxCommandResult } from './sandbox-runner.js';

export type PublicNetworkProxy = Pick<BrowserNetworkProxy, 'start' | 'serve' | 'close' | 'bytes'>;
export type SandboxedCommandOutcome = SandboxCommandResult & { failure?: SandboxExecutionFailure };

export interface SandboxedCommandExecutionDependencies {
  /** Asked with each command. Throws where nothing can confine one. */
  runner(request: Pick<SandboxCommandRequest, 'isOwnProgram'>): SandboxRunner;
  /** Each command with public access gets a proxy of its own, whose credentials end with the command. */
  createPublicNetworkProxy(options: CommandNetworkOptions): PublicNetworkProxy;
}

/** Runs every command that the runtime starts on the user's machine, for the agent or for parts of its own. */
export class SandboxedCommandExecutionService {
  readonly #runner: SandboxedCommandExecutionDependencies['runner'];
  readonly #createPublicNetworkProxy: SandboxedCommandExecutionDependencies['createPublicNetworkProxy'];

  constructor({ runner, createPublicNetworkProxy }: SandboxedCommandExecutionDependencies) {
    this.#runner = runner;
    this.#createPublicNetworkProxy = createPublicNetworkProxy;
  }

  /** Fails only when nothing has started. A command that fails is an outcome. */
  async run({
    network,
    admittedOrigins,
    trustedHost,
    ...command
  }: SandboxCommandRequest): Promise<SandboxedCommandOutcome> {
    const runner = this.#runner(command);
    const request = runner.backend === 'bubblewrap' ? command : await withWholeEnvironment(command);
    // That sandbox keeps commands from private networks by itself.
    const hasOwnFilter = runner.backend === 'windows-restricted-runner';
    if (network === 'all' && hasOwnFilter) {
      throw new Error('Windows AppContainer does not support approved local or private network access');
    }
    if (network === 'public' && !hasOwnFilter) {
      return runThroughProxy(runner, request, this.#createPublicNetworkProxy({ admittedOrigins, trustedHost }));
    }
    return runClassified(runner, { ...request, networkAccess: network !== 'none' });
  }
}

/** Where no program can wait in its sandbox, it starts when everything is known. */
async function withWholeEnvironment({
  laterEnvironment,
  ...command
}: Omit<SandboxCommandRequest, 'network' | keyof CommandNetworkOptions>) {
  return { ...command, environment: { ...command.environment, ...(await laterEnvironment) } };
}

async function runThroughProxy(
  runner: SandboxRunner,
  request: Omit<SandboxRunnerRequest, 'networkAccess'>,
  proxy: PublicNetworkProxy,
): Promise<SandboxedCommandOutcome> {
  try {
    const address = proxyAddress(await proxy.start());
    return await runClassified(runner, {
      ...request,
      environment: { ...request.environment, ...proxyEnvironment(address.href) },
      networkAccess: true,
      networkProxyPort: Number(address.port),
      proxiedBytes: () => proxy.bytes,
      serveProxy: (socket) => proxy.serve(socket),
    });
  } finally {
    await proxy.close();
  }
}

async function runClassified(runner: SandboxRunner, request: SandboxRunnerRequest): Promise<SandboxedCommandOutcome> {
  const result = await runner.run(request);
  const failure = classifySandboxExecutionFailure(result);
  return { ...result, ...(failure && { failure }) };
}

function proxyAddress({ server, username, password }: NetworkProxyEndpoint): URL {
  const address = URL.canParse(server) ? new URL(server) : undefined;
  if (address?.protocol !== 'http:' || address.hostname !== '127.0.0.1' || !address.port) {
    throw new Error('Command network proxy endpoint is invalid');
  }
  address.username = username;
  address.password = password;
  return address;
}

const proxyEnvironment = (address: string) => ({
  HTTP_PROXY: address,
  HTTPS_PROXY: address,
  http_proxy: address,
  https_proxy: address,
  NO_PROXY: '',
  no_proxy: '',
  NODE_USE_ENV_PROXY: '1',
});
