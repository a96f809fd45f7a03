import type { AgentActivity } from '../../../shared/contracts/agent-execution.js';
import type { AppSnapshot } from '../../../shared/contracts/application.js';
import type { AuthSnapshot } from '../../../shared/contracts/authentication.js';
import type { RuntimeCommandAnswer } from '../../../shared/contracts/desktop.js';
import type { PageCommand } from '../../../shared/contracts/runtime-commands.js';
import type { Store } from './use-slice.js';

/** What the main window knows of the workspace. Sets and maps are replaced, never changed. */
export interface WorkspaceState {
  /** None until the runtime has answered for the first time. */
  snapshot?: AppSnapshot;
  /** Epoch milliseconds of the last whole snapshot; its export tokens are as old. */
  snapshotReceivedAt: number;
  authSnapshot: AuthSnapshot;
  /** What the window says has gone wrong, in the user's language. */
  error: string | null;
  /** The command that failed last in each conversation, shown in its timeline while it stays open. */
  transientAgentFailures: ReadonlyMap<string, AgentActivity>;
  busySessionIds: ReadonlySet<string>;
  /** Conversations that finished while another one was open. */
  unreadCompletedSessionIds: ReadonlySet<string>;
}

/** The state, and what changes it. */
export interface WorkspaceReplica extends Store<WorkspaceState> {
  /** The open conversation, for callbacks that outlive a render. Whoever opens another one sets it at once. */
  readonly activeSessionId: { current: string | undefined };
  /** While another canvas or conversation is being opened: until it is. */
  readonly opening?: Promise<unknown>;
  setAuthSnapshot: Update<AuthSnapshot>;
  setError: Update<string | null>;
  setBusySessionIds: Update<ReadonlySet<string>>;
  setUnreadCompletedSessionIds: Update<ReadonlySet<string>>;
  invoke: InvokeCommand;
}

/** Where a failed command is shown, instead of as the window's error. */
export type FailureTarget =
  | { kind: 'agent-transcript'; sessionId: string }
  /** The card shows the run that the command has begun there. What fails before that is still the window's error. */
  | { kind: 'card'; nodeId: string }
  /** A refusal that is no fault: the caller says it calmly. All others are the window's error. */
  | { kind: 'refusal'; code: string; tell(message: string): void };

/** Never throws. Nothing as the answer means: it failed, and the user has been told. */
export type InvokeCommand = <Command extends PageCommand>(
  command: Command,
  options?: { failureTarget?: FailureTarget },
) => Promise<RuntimeCommandAnswer<Command> | undefined>;

export type Update<Value> = (next: Value | ((current: Value) => Value)) => void;
