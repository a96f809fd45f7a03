import { existsSync, mkdirSync, realpathSync, statSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { isNativePathInside } from '../../platform/native-path.js';
import type { AssetAccessDescriptor } from '../../shared/contracts/assets.js';
import type { RuntimeCredential } from '../host-link/runtime-auth-token-client.js';
import { type HostRuntimes, runsOwnPrograms } from '../infrastructure/process/host-runtimes.js';
import { preflightRuntimeBundles } from '../infrastructure/process/runtime-bundle-manifest.js';
import type {
  SandboxedCommandExecutionService,
  SandboxedCommandOutcome,
} from '../infrastructure/process/sandboxed-command-execution-service.js';
import { DomainError } from '../kernel/domain-error.js';
import type { ToolInputApproval } from '../modules/agent-execution/application/agent-approval-gates.js';
import { canonicalProjectRoot } from '../project-folder/project-paths.js';
import type { ProjectShellService } from '../project-tools/project-shell.js';
import { ambrelCliApprovalEffectInput, assertAmbrelCliApproval, usualExecuteTimeoutMs } from './ambrel-cli-approval.js';
import {
  checkAmbrelCliArguments,
  isPrompt,
  materializeManagedAssetArgs,
  withDefaultSafeGenerate,
} from './ambrel-cli-arguments.js';
import { ambrelCliLimits } from './ambrel-cli-limits.js';
import { type AmbrelCliMode, isLocalInspection } from './ambrel-cli-routing.js';
import { ambrelCliRuntimeBundleManifest, resolveNodeRuntime } from './ambrel-cli-runtime-bundle.js';
import { ambrelCliRuntimeErrorDetail } from './ambrel-cli-runtime-error-detail.js';
import { copyToSend } from './copy-to-send.js';
import { type AmbrelCliParsedOutput, parseAmbrelCliOutput, saysNeverPlaced } from './parse-ambrel-cli-output.js';
import { type ProgramCommand, WaitingProgram } from './waiting-program.js';

export const shippedAmbrelCliVersion = '0.2.21';

/** What the user is asked about before it may cost something. */
export interface AmbrelCliCall {
  sessionId: string;
  mode: AmbrelCliMode;
  /** The arguments without the name of the program. */
  args: readonly string[];
  /** One of the folders of the conversation; its own unless given. */
  cwdId?: string;
  /** What `{{asset:0}}` and so on stand for. */
  managedAssets?: readonly AssetAccessDescriptor[];
  timeoutMs?: number;
}

export interface AmbrelCliRunInput extends AmbrelCliCall {
  signal?: AbortSignal;
  /** Orders with the same key are one order to the service, and it can be asked for by it. */
  idempotencyKey?: string;
  /** The account whose order it is. Nothing runs while somebody else is signed in. */
  accountId?: string;
  /** Right before the program hears of its order: whatever fails earlier has ordered nothing. */
  onStart?(): void;
  /** Called as soon as the program says under which id it has ordered something, long before it ends. */
  onOrdered?(executionId: string): void;
  /** Needed for whatever may cost something. */
  approval?: Omit<ToolInputApproval, 'sessionId'>;
}

export interface AmbrelCliRunResult extends AmbrelCliParsedOutput {
  mode: AmbrelCliMode;
  cwdLabel: string;
  status: 'completed' | 'failed' | 'timed_out' | 'output_limit' | 'cancelled';
  exitCode?: number;
  /** The output without credentials and without places of files. */
  output: string;
}

/** No process has run, so nothing can have been ordered. */
export class AmbrelCliProcessStartError extends Error {
  override readonly name = 'AmbrelCliProcessStartError';

  constructor(cause: unknown) {
    super(
      'Ambrel CLI process could not start before Provider submission because a required local file is unavailable (ENOENT)',
      { cause },
    );
  }
}

export interface AmbrelCliServiceDependencies {
  projectShell: Pick<ProjectShellService, 'locations'>;
  /** Holds a home for each conversation. */
  sessionsRoot: string;
  /** The program that the application carries. */
  cliPath: string;
  /** The Node.js that runs it; that of the environment or of this process unless given. */
  nodeRuntime?: string;
  getCredential?: () => Promise<RuntimeCredential | undefined>;
  /** Another one than that which the service has refused: it may have been renewed while the program was at work. */
  getCredentialAfterRejection?: (refused: RuntimeCredential, signal?: AbortSignal) => Promise<RuntimeCredential>;
  /** Throws unless the user has approved exactly this input. */
  requireApproval(approval: ToolInputApproval): void;
  commandExecution: Pick<SandboxedCommandExecutionService, 'run'>;
  sandbox: HostRuntimes['sandbox'];
}

const usualInspectTimeoutMs = 30_000;
const overflowNote = '\n[Ambrel] CLI output exceeded 256 KiB; command stopped.';

/**
 * Runs the Ambrel CLI in the sandbox, or kept to its files by Node.js. What its answer means for the user and the bill
 * is the callers' to say.
 */
export class AmbrelCliService {
  readonly #deps: AmbrelCliServiceDependencies;
  readonly #nodeRuntime: string;
  readonly #runs = new Map<string, Set<AbortController>>();
  /** The programs that wait for the user's yes, some of them still on their way into the sandbox, and for which call. */
  readonly #waiting = new Map<Promise<WaitingProgram | undefined>, AmbrelCliCall>();
  #cliPath: string;

  constructor(deps: AmbrelCliServiceDependencies) {
    this.#deps = deps;
    this.#cliPath = deps.cliPath;
    this.#nodeRuntime = realpathSync(deps.nodeRuntime ?? resolveNodeRuntime());
    mkdirSync(deps.sessionsRoot, { recursive: true });
  }

  getCliPath(): string {
    return this.#cliPath;
  }

  /** Sets the program for later runs; those under way go on with the one that they were started with. */
  setCliPath(cliPath: string): void {
    if (!existsSync(cliPath)) throw new Error('Updated Ambrel CLI entry file is unavailable');
    this.#cliPath = cliPath;
  }

  /** Whether there was something to stop. */
  cancel(sessionId: string): boolean {
    const runs = this.#runs.get(sessionId);
    for (const run of runs ?? []) run.abort(new Error('Ambrel CLI was cancelled'));
    return runs !== undefined;
  }

  /**
   * Starts the program for a call about which the user is still asked, so that the order leaves at once after the yes. Gives
   * what ends it again, unless it was ordered.
   */
  prepare(call: Omit<AmbrelCliCall, 'managedAssets'>, findAssets: () => AssetAccessDescriptor[]): () => void {
    const prepare = async () => {
      const { command } = await this.#commandOf(
        { ...call, managedAssets: findAssets() },
        await this.#credentialFor(call),
      );
      return new WaitingProgram(this.#deps.commandExecution, command);
    };
    const preparing = prepare().catch(() => undefined); // whoever runs the call hears why that cannot be
    this.#waiting.set(preparing, call);
    return () => {
      if (this.#waiting.delete(preparing)) void preparing.then((program) => program?.end());
    };
  }

  /** Throws only before a process has run. However that ends is a result. */
  async run(input: AmbrelCliRunInput): Promise<AmbrelCliRunResult> {
    checkAmbrelCliArguments(input.args, input.mode);
    if (input.mode === 'execute') this.#requireApproved(input);
    const credential = await this.#credentialFor(input);
    refuseOtherAccount(input, credential);
    const result = await this.#runAs(input, credential);
    const renewed = await this.#renewedAfter(result, input, credential);
    return renewed ? this.#runAs(input, renewed) : result;
  }

  async #runAs(input: AmbrelCliRunInput, credential: RuntimeCredential | undefined): Promise<AmbrelCliRunResult> {
    const { mode, args } = input;
    if (credential) console.info('[Agent Runtime] Ambrel CLI request target', { mode, ...targetOf(args, credential) });

    const { command, assets, cwdLabel } = await this.#commandOf(input, credential);
    const { output: said, exitCode, terminationReason } = await this.#order(command, input, credential);
    const output = redact(terminationReason === 'output_limit' ? said + overflowNote : said, {
      accessToken: credential?.accessToken,
      assets,
      locators: locatorsOf(input),
    });
    const result: AmbrelCliRunResult = {
      mode,
      cwdLabel,
      status: terminationReason ?? (exitCode === 0 ? 'completed' : 'failed'),
      ...(exitCode !== null && { exitCode }),
      output,
      ...parseAmbrelCliOutput(output),
    };
    if (credential) warnUnlessOrdinary(result, targetOf(args, credential));
    return result;
  }

  /** Has the program carry out the call, for which it may have been waiting. Throws when it could not be started. */
  async #order(
    command: ProgramCommand,
    input: AmbrelCliRunInput,
    credential: RuntimeCredential | undefined,
  ): Promise<SandboxedCommandOutcome> {
    const waiting = input.mode === 'execute' ? await this.#takeWaiting(input, command) : undefined;
    const program = waiting ?? new WaitingProgram(this.#deps.commandExecution, command);
    try {
      input.onStart?.();
    } catch (error) {
      program.end();
      throw error;
    }
    const outcome = await this.#whileCancellable(input, (signal) =>
      program.order({
        environment: {
          ...(credential && {
            AMBREL_API_KEY: `Bearer ${credential.accessToken}`,
            AMBREL_BASE_URL: credential.openApiBaseUrl,
          }),
          ...(input.idempotencyKey && { AMBREL_IDEMPOTENCY_KEY: input.idempotencyKey }),
        },
        signal,
        ...(input.onOrdered && { onOutput: tellOrder(input.onOrdered) }),
      }),
    );
    const { spawnError } = outcome;
    if (!spawnError) return outcome;
    const isFileMissing = (spawnError as NodeJS.ErrnoException).code === 'ENOENT';
    throw isFileMissing ? new AmbrelCliProcessStartError(spawnError) : spawnError;
  }

  async #credentialFor({ args }: AmbrelCliCall): Promise<RuntimeCredential | undefined> {
    if (isLocalInspection(args)) return undefined;
    const credential = await this.#deps.getCredential?.();
    if (!credential) throw new Error('Sign in to Ambrel first');
    return credential;
  }

  /** What the service has refused for its credential alone was neither told nor ordered. */
  async #renewedAfter(
    result: AmbrelCliRunResult,
    input: AmbrelCliRunInput,
    refused: RuntimeCredential | undefined,
  ): Promise<RuntimeCredential | undefined> {
    const { getCredentialAfterRejection } = this.#deps;
    if (!refused || ambrelCliRuntimeErrorDetail(result)?.code !== 'ambrel_auth_required') return undefined;
    // Only the question after an order was refused. To run the program again would place the order twice.
    if (input.idempotencyKey && result.executionId) return undefined;
    try {
      const renewed = await getCredentialAfterRejection?.(refused, input.signal);
      refuseOtherAccount(input, renewed);
      return renewed;
    } catch (error) {
      // A question can be asked again later. Of an order it is certain now that it was refused.
      if (input.mode === 'inspect') throw error;
      return undefined;
    }
  }

  async #takeWaiting(call: AmbrelCliCall, command: ProgramCommand): Promise<WaitingProgram | undefined> {
    for (const [preparing, { sessionId, args }] of this.#waiting) {
      // Another one may still be reading a film.
      if (sessionId !== call.sessionId || !isDeepStrictEqual(args, call.args)) continue;
      const program = await preparing;
      if (program?.isReadyFor(command) && this.#waiting.delete(preparing)) return program;
    }
    return undefined;
  }

  /** The program with all that it may see, and nothing of who orders. */
  async #commandOf(input: AmbrelCliCall, credential: RuntimeCredential | undefined) {
    const { sessionId, mode, args } = input;
    if (!existsSync(this.#cliPath)) throw new Error(`Ambrel CLI ${shippedAmbrelCliVersion} is not installed`);
    // The sandbox shows real folders, not the links that lead there.
    const cliPath = followsLinks ? realpathSync(this.#cliPath) : this.#cliPath;
    const copies = join(this.#deps.sessionsRoot, sessionId, 'sent');
    checkAssets(input);
    const assets: string[] = [];
    for (const { runtimeLocator, contentHash } of input.managedAssets ?? []) {
      assets.push(await copyToSend(runtimeLocator, copies, contentHash));
    }
    const resolvedArgs = materializeManagedAssetArgs(
      withDefaultSafeGenerate(args, mode),
      assets.length,
      (index) => assets[index]!,
    );
    checkAmbrelCliArguments(resolvedArgs, mode);
    const { label: cwdLabel, path: folder } = this.#workingDirectory(input);
    const home = join(this.#deps.sessionsRoot, sessionId, 'home');
    const temporary = join(this.#deps.sessionsRoot, sessionId, 'tmp');
    for (const place of [home, temporary]) mkdirSync(place, { recursive: true });
    const sandbox = this.#deps.sandbox();
    if (!runsOwnPrograms(sandbox)) {
      const { unavailableReason = 'The current platform has no trusted Sandbox Runner' } = sandbox;
      throw new Error(`${unavailableReason}; Ambrel CLI execution was denied`);
    }
    const { files, sentArgs } = await copyNamedFiles(resolvedArgs, { folder, copies, assets });

    const command: ProgramCommand = {
      executable: this.#nodeRuntime,
      isOwnProgram: true,
      arguments: [...nodeOptions, cliPath, ...sentArgs],
      // It sends data away, so of the folder it sees copies alone of the files that the call names.
      cwd: temporary,
      readRoots: [home, temporary, ...files, ...assets],
      writeRoots: [home, temporary],
      network: 'public',
      admittedOrigins: credential ? localOrigins(credential.openApiBaseUrl) : [],
      ...(credential && { trustedHost: new URL(credential.openApiBaseUrl).hostname }),
      automationBundleIds: [],
      runtimeBundles: preflightRuntimeBundles({
        manifests: [ambrelCliRuntimeBundleManifest(this.#nodeRuntime, cliPath)],
      }),
      environment: environmentOf(home, temporary),
      timeoutMs: timeoutOf(input),
      maxOutputBytes: ambrelCliLimits.maxOutputBytes,
    };
    return { command, assets, cwdLabel };
  }

  #requireApproved({ sessionId, args, cwdId, managedAssets = [], timeoutMs, approval }: AmbrelCliRunInput): void {
    if (!approval) throw new Error('Ambrel paid execution requires durable user approval');
    const assetVersionIds = managedAssets.map(({ assetRef }) => assetRef.versionId);
    assertAmbrelCliApproval(approval.input, ambrelCliApprovalEffectInput({ args, cwdId, assetVersionIds, timeoutMs }));
    this.#deps.requireApproval({ ...approval, sessionId });
  }

  #workingDirectory({ sessionId, cwdId }: AmbrelCliCall): { label: string; path: string } {
    const wanted = !cwdId || cwdId === sessionId ? 'session' : cwdId;
    const location = this.#deps.projectShell.locations(sessionId).find(({ id }) => id === wanted);
    if (!location) throw new Error('Ambrel CLI working directory is outside the current Project');
    const { label, kind, displayPath } = location;
    return { label, path: kind === 'session' ? displayPath : canonicalProjectRoot(displayPath) };
  }

  async #whileCancellable<T>(
    { sessionId, signal }: AmbrelCliRunInput,
    work: (signal: AbortSignal) => Promise<T>,
  ): Promise<T> {
    const run = new AbortController();
    const runs = this.#runs.get(sessionId) ?? new Set();
    this.#runs.set(sessionId, runs.add(run));
    try {
      return await work(signal ? AbortSignal.any([signal, run.signal]) : run.signal);
    } finally {
      runs.delete(run);
      if (runs.size === 0) this.#runs.delete(sessionId);
    }
  }
}

/** Once, and only from a line that has come whole. What fails is tried again: the result names the order, too. */
function tellOrder(onOrdered: (executionId: string) => void): (output: string) => void {
  let isTold = false;
  return (output) => {
    if (isTold) return;
    const { executionId } = parseAmbrelCliOutput(output.slice(0, output.lastIndexOf('\n') + 1));
    if (!executionId) return;
    try {
      onOrdered(executionId);
      isTold = true;
    } catch (error) {
      console.warn('[Agent Runtime] An order could not be noted while it runs', error);
    }
  };
}

/** Whether links are followed: on Windows the runtime and the program lie in a folder of links that must not be. */
const followsLinks = process.platform !== 'win32';
const nodeOptions = followsLinks ? [] : ['--preserve-symlinks', '--preserve-symlinks-main'];

function timeoutOf({ mode, timeoutMs }: AmbrelCliCall): number {
  const wanted = timeoutMs || (mode === 'execute' ? usualExecuteTimeoutMs : usualInspectTimeoutMs);
  return Math.min(Math.max(wanted, 1_000), ambrelCliLimits.maxTimeoutMs);
}

/** The service would answer that there is no such order, or charge the wrong person. */
function refuseOtherAccount({ accountId }: AmbrelCliRunInput, credential: RuntimeCredential | undefined): void {
  const signedIn = credential?.accountId;
  if (!accountId || !signedIn || accountId === signedIn) return;
  throw new DomainError('ambrel_auth_required', 'This was ordered with another account; sign in with that one again');
}

function checkAssets({ sessionId, mode, managedAssets = [] }: AmbrelCliCall): void {
  const { maxManagedAssets } = ambrelCliLimits;
  if (managedAssets.length > maxManagedAssets) {
    throw new Error(`Ambrel CLI accepts at most ${maxManagedAssets} managed assets`);
  }
  if (mode === 'inspect' && managedAssets.length > 0) {
    throw new Error('Ambrel CLI inspect does not accept managed asset input');
  }
  if (managedAssets.some((asset) => asset.sessionId !== sessionId || asset.assetRef.shape !== 'file')) {
    throw new Error('Ambrel CLI managed asset authorization does not match the current Session');
  }
}

/** Copies the files of the working directory that the call names, and gives the program the copies in their place. */
async function copyNamedFiles(
  args: readonly string[],
  { folder, copies, assets }: { folder: string; copies: string; assets: readonly string[] },
): Promise<{ files: string[]; sentArgs: string[] }> {
  const files: string[] = [];
  const sentArgs: string[] = [];
  for (const [index, arg] of args.entries()) {
    const [option] = /^(?:--[\w-]+=)?/.exec(arg)!;
    const path = resolve(folder, arg.slice(option.length));
    const isNamed = !assets.includes(arg) && !isPrompt(args, index) && isFileIn(folder, path);
    if (isNamed) files.push(await copyToSend(path, copies));
    sentArgs.push(isNamed ? option + files.at(-1) : arg);
  }
  return { files, sentArgs };
}

function isFileIn(folder: string, path: string): boolean {
  return (
    isNativePathInside(folder, path, { allowRoot: false }) &&
    isFile(path) &&
    isNativePathInside(folder, realpathSync(path))
  );
}

function isFile(path: string): boolean {
  try {
    return statSync(path).isFile();
  } catch {
    // Most arguments are no names of files, and a long prompt could not even be one.
    return false;
  }
}

/** Services on this machine, which the sandbox would keep from the program. */
function localOrigins(baseUrl: string): string[] {
  const { protocol, hostname, origin } = new URL(baseUrl);
  return protocol === 'http:' && hostname === '127.0.0.1' ? [origin] : [];
}

function environmentOf(home: string, temporary: string): Record<string, string> {
  const { PATH = '/usr/bin:/bin:/usr/sbin:/sbin', LANG = 'en_US.UTF-8', LC_ALL = LANG } = process.env;
  return {
    HOME: home,
    TMPDIR: temporary,
    PATH,
    LANG,
    LC_ALL,
    TERM: 'xterm-256color',
  };
}

/** Says for the log where a request goes, and nothing of what it says. */
function targetOf(args: readonly string[], { openApiBaseUrl }: RuntimeCredential) {
  if (!URL.canParse(openApiBaseUrl)) return { command: args[0], target: { host: '[invalid-url]' } };
  const { protocol, host, pathname: path } = new URL(openApiBaseUrl);
  return { command: args[0], target: { protocol, host, path } };
}

function warnUnlessOrdinary(result: AmbrelCliRunResult, target: ReturnType<typeof targetOf>): void {
  const { status, exitCode, executionId, providerStatus, apiError } = result;
  if (status === 'completed' ? !apiError : saysNeverPlaced(apiError)) return;
  console.warn('[Agent Runtime] Ambrel CLI response diagnostic', {
    status,
    exitCode,
    ...target,
    executionId,
    providerStatus,
    apiError: apiError && { code: apiError.code, status: apiError.status, retryable: apiError.retryable },
  });
}

const locatorsOf = ({ managedAssets = [] }: AmbrelCliRunInput) =>
  managedAssets.map(({ runtimeLocator }) => runtimeLocator);

function redact(
  output: string,
  { accessToken, assets, locators }: { accessToken?: string; assets: string[]; locators: string[] },
): string {
  const withoutToken = accessToken
    ? output.replaceAll(accessToken, '[REDACTED]').replaceAll('Bearer [REDACTED]', '[REDACTED]')
    : output;
  return assets.reduce((text, path, index) => {
    const escaped = (name: string) => JSON.stringify(name).slice(1, -1);
    const names = [path, escaped(path), locators[index]!, escaped(locators[index]!)];
    return names.reduce((redacted, name) => redacted.replaceAll(name, `[MANAGED_ASSET_${index}]`), text);
  }, withoutToken);
}
