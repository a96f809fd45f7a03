import type { Server } from 'node:net';
import type { SandboxBackend } from './host-runtimes.js';
import type { RuntimeBundleManifest } from './runtime-bundle-manifest.js';

export interface SandboxCommandRequest {
  /** Absolute. It gets its arguments as they are, never through a shell. */
  executable: string;
  /** The application brings it, for Node.js, and it does not run what others have written. */
  isOwnProgram?: true;
  arguments: readonly string[];
  cwd: string;
  /** Files and folders that the command may read. It sees installed programs besides, and nothing else. */
  readRoots: readonly string[];
  /**
   * What it may write, too. Callers name these places among `readRoots` as well. A folder that is named together with the one
   * around it stays in its place, and may be written although that one is closed.
   */
  writeRoots: readonly string[];
  /**
   * The user has allowed these of them, by real paths. The command runs only while they lead nowhere else: another one could put a
   * link there after the question.
   */
  allowedRoots?: readonly string[];
  /** Folders inside `writeRoots` that stay as they are, whether they exist or not. */
  closedRoots?: readonly string[];
  /** What stands at these places for the command, whatever others write there meanwhile. Only Linux can do that. */
  fixedFiles?: readonly { path: string; copy: string }[];
  /** `public`: the internet, but neither this machine nor private networks. `all` needs the user's word. */
  network: 'none' | 'public' | 'all';
  /** Local services that a `public` command may reach all the same, as `http://127.0.0.1:<port>`. */
  admittedOrigins?: readonly string[];
  /** The host of the online services, which the user's own proxy may find for a `public` command where nobody else can. */
  trustedHost?: string;
  /** Applications of macOS that it may control. */
  automationBundleIds: readonly string[];
  runtimeBundles: readonly RuntimeBundleManifest[];
  /** All of it: a command gets nothing of the runtime's own environment. Secrets belong here, never in arguments. */
  environment: Readonly<Record<string, string>>;
  /**
   * More of it, for which a program of ours with the network `public` waits in its sandbox. Its time begins only then. It ends
   * when this fails.
   */
  laterEnvironment?: Promise<Readonly<Record<string, string>>>;
  timeoutMs: number;
  /** True for an installation: its time begins anew while a `public` network brings it something, however slowly. */
  outlastsDownloads?: boolean;
  maxOutputBytes: number;
  /** True for a command whose files matter more than its words: it may print on, and the end of its output is kept. */
  keepsEndOfOutput?: boolean;
  signal?: AbortSignal;
  /** Gets all output so far, each time there is more. Must not throw. */
  onOutput?(output: string): void;
}

export type CommandNetworkOptions = Pick<SandboxCommandRequest, 'admittedOrigins' | 'trustedHost'>;

export interface SandboxRunnerRequest extends Omit<SandboxCommandRequest, 'network' | keyof CommandNetworkOptions> {
  networkAccess: boolean;
  /** The only port that the command may reach, on its own `127.0.0.1`. */
  networkProxyPort?: number;
  /** What that proxy has passed on so far. */
  proxiedBytes?(): number;
  /** Lets the proxy answer in a sandbox with a network of its own, where that port has to be opened first. */
  serveProxy?(socket: Server): Promise<void>;
}

/** A file or folder that a command has made where something else has appeared meanwhile. */
export interface MovedResult {
  wanted: string;
  path: string;
}

export interface SandboxCommandResult {
  /** Nothing when a signal has ended the process, or when it has never started. */
  exitCode: number | null;
  /** Standard output and standard error as they came. */
  output: string;
  /** True when there was more output before this. */
  isOutputShortened?: true;
  movedResults?: readonly MovedResult[];
  exitSignal?: string;
  /** Why we have stopped it; absent when it ended by itself. */
  terminationReason?: 'timed_out' | 'output_limit' | 'cancelled';
  spawnError?: Error;
}

/** Refuses a request only before anything has started; after that every end is a result. */
export interface SandboxRunner {
  readonly backend: SandboxBackend | 'node-permissions';
  run(request: SandboxRunnerRequest): Promise<SandboxCommandResult>;
}
