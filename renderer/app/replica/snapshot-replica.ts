/*
 * Holds the state as one immutable object that events and answers replace, and a second reference
 * to the one that views may read; publishing moves the second up to the first and tells the
 * listeners. Whole snapshots arrive as pushed events, as the answer to `bootstrap` or from a
 * refresh after a gap, and the last two are merged with what is already shown. Commands enter at
 * `invoke`, where those for the canvas may wait for an opening, and a failure is then led to the
 * transcript, to whoever expects that refusal, to the card or to the window. `start` has to run
 * before any event is heard.
 */
import { agentMessagingBlocked } from '../../../shared/agents/account-capabilities.js';
import type { AppSnapshot } from '../../../shared/contracts/application.js';
import type { AuthSnapshot } from '../../../shared/contracts/authentication.js';
import type { AmbrelDesktop, RuntimeCommandAnswer } from '../../../shared/contracts/desktop.js';
import type { PageCommand } from '../../../shared/contracts/runtime-commands.js';
import type { RuntimeEvent } from '../../../shared/contracts/runtime-messages.js';
import { presentAgentError } from '../../../shared/failures/present-agent-error.js';
import type { ErrorMessage } from '../errors/use-error-message.js';
import { applyRuntimeEvent, SnapshotRefresh } from './apply-runtime-event.js';
import { commandDiagnostics, transientCommandFailureActivity } from './command-diagnostics.js';
import { invokeRuntimeCommand } from './invoke-runtime-command.js';
import { Listeners } from './listeners.js';
import { mergeBootstrapSnapshot } from './merge-bootstrap-snapshot.js';
import { noteAnswer } from './order-times.js';
import { hearPageSteps } from './page-steps.js';
import {
  addUnreadSession,
  hasFailedAnew,
  newlyCompletedSessionIds,
  reconcileBusySessions,
  removeSetMember,
  wasInterrupted,
  withStoppedRuns,
} from './session-sets.js';
import { telemetryFailureCategory, trackTelemetry } from './track-telemetry.js';
import type { FailureTarget, InvokeCommand, Update, WorkspaceReplica, WorkspaceState } from './workspace-state.js';

interface SnapshotReplicaDependencies {
  /**
   * Used for events and the account only. Commands find the bridge for themselves in
   * `invokeRuntimeCommand`, so passing one here is not enough to send any.
   */
  bridge?: AmbrelDesktop;
  errorMessage: ErrorMessage;
  now(): number;
}

/**
 * What may be set from outside. The snapshot and the transient failures change only within the
 * class.
 */
type Settable = 'authSnapshot' | 'error' | 'busySessionIds' | 'unreadCompletedSessionIds';

/**
 * The main window's replica of the runtime's state, outside React: events are applied in order as they come, and views
 * hear of them once a frame. Before a command resolves everything that preceded its answer is published, so that callers
 * can go on with what the answer names.
 */
export class SnapshotReplica implements WorkspaceReplica {
  /**
   * Lies outside the published state and changes at once, without telling anyone. A caller may set
   * it ahead of the snapshot; a whole snapshot or a failed command overrules that.
   */
  readonly activeSessionId: { current: string | undefined } = { current: undefined };
  /**
   * These run before the constructor has set `#state`. That works because each only makes a
   * function that reads the state when it is called.
   */
  readonly setAuthSnapshot = this.#setter('authSnapshot');
  readonly setError = this.#setter('error');
  readonly setBusySessionIds = this.#setter('busySessionIds');
  readonly setUnreadCompletedSessionIds = this.#setter('unreadCompletedSessionIds');
  readonly #dependencies: SnapshotReplicaDependencies;
  readonly #listeners = new Listeners();
  readonly #refresh: SnapshotRefresh;
  /** The newest state; `published` is what the views have. */
  #state: WorkspaceState;
  /**
   * The same object as `#state` when nothing waits to be shown; `#publish` relies on that
   * identity.
   */
  #published: WorkspaceState;
  #frame: number | undefined;
  /**
   * From the last time sessions were settled. Empty at first, so what is already completed in the
   * first snapshot does not count as unread.
   */
  #sessionStatuses: ReadonlyMap<string, string> = new Map();
  #opening: Promise<unknown> | undefined;
  #invocations = 0;
  #failures = 0;

  constructor(dependencies: SnapshotReplicaDependencies) {
    this.#dependencies = dependencies;
    this.#refresh = new SnapshotRefresh({
      // Merges with the state at the time of the answer, not of the request, so activity that came
      // in between is kept.
      onSnapshot: (snapshot) => this.#takeWhole(mergeBootstrapSnapshot(this.#state.snapshot, snapshot)),
      onFailure: (error, fallbackKey) => this.#setNow({ error: dependencies.errorMessage(error, fallbackKey) }),
    });
    this.#state = {
      snapshotReceivedAt: 0,
      authSnapshot: { status: 'signed_out' },
      error: null,
      transientAgentFailures: new Map(),
      busySessionIds: new Set(),
      unreadCompletedSessionIds: new Set(),
    };
    this.#published = this.#state;
  }

  readonly getState = (): WorkspaceState => this.#published;

  get opening(): Promise<unknown> | undefined {
    return this.#opening;
  }

  /**
   * Has to stand below `#listeners`, as fields are set in the order in which they are written.
   */
  readonly subscribe = this.#listeners.subscribe;

  /** Answers how to end it. */
  start(): () => void {
    const { bridge, errorMessage } = this.#dependencies;
    if (!bridge) {
      this.#setNow({ error: errorMessage(undefined, 'runtime.error.bridgeMissing', { report: false }) });
      return () => {};
    }
    const ends = [
      this.#followAccount(bridge),
      // Subscribed before the request leaves, so that no event after it is missed.
      bridge.subscribe((event) => this.#receive(event)),
      // The buttons of undo and redo are drawn from both.
      hearPageSteps(this.#listeners.tell),
    ];
    // Needs no handler for a rejection: `#send` catches the failed command and shows it as an
    // error.
    void this.invoke({ type: 'bootstrap' });
    return () => {
      for (const end of ends) end();
      // Otherwise a frame that is still due would tell the views after the end.
      if (this.#frame !== undefined) cancelAnimationFrame(this.#frame);
      this.#frame = undefined;
    };
  }

  #followAccount(bridge: AmbrelDesktop): () => void {
    // Whether the first read may still be taken. A push ends that, and so does the end of the
    // subscription.
    let current = true;
    const take = (authSnapshot: AuthSnapshot) => {
      // A push beats the first read, which may be older.
      current = false;
      this.#setNow({ authSnapshot });
    };
    const unsubscribe = bridge.subscribeAuth(take);
    bridge.getAuthSnapshot().then(
      (authSnapshot) => {
        if (current) take(authSnapshot);
      },
      () => {}, // The next push tells.
    );
    // Out of points, the user tops up in the browser and comes back.
    const onFocus = () => {
      if (agentMessagingBlocked(this.#state.authSnapshot.account)) bridge.refreshAccount().catch(() => {});
    };
    window.addEventListener('focus', onFocus);
    return () => {
      current = false;
      unsubscribe();
      window.removeEventListener('focus', onFocus);
    };
  }

  #receive(event: RuntimeEvent): void {
    const { snapshot, gap } = applyRuntimeEvent(this.#state.snapshot, event);
    // What is passed on is the key of the message to show if the refresh fails. Requests that come
    // close together share one fresh snapshot.
    if (gap) this.#refresh.request(gap);
    if (event.type === 'snapshot.changed' && snapshot) this.#takeWhole(snapshot);
    else if (snapshot) this.#take(snapshot);
  }

  #takeWhole(snapshot: AppSnapshot): void {
    // Set before `#take` copies the state, so the time and the snapshot it belongs to are
    // published together.
    this.#state = { ...this.#state, snapshotReceivedAt: this.#dependencies.now() };
    // Done even if the snapshot names the same conversation as the last one, which corrects an id
    // that was set ahead. `#take` alone leaves such an id standing until another conversation is
    // active.
    this.activeSessionId.current = snapshot.activeSessionId;
    this.#take(snapshot);
  }

  #take(snapshot: AppSnapshot): void {
    const previous = this.#state.snapshot;
    // An event that changed nothing costs no frame and no drawing.
    if (snapshot === previous) return;
    if (snapshot.activeSessionId !== previous?.activeSessionId) {
      this.activeSessionId.current = snapshot.activeSessionId;
    }
    this.#state = { ...this.#state, snapshot };
    // Only the first change asks for a frame; later ones before it are shown along with it.
    this.#frame ??= requestAnimationFrame(() => this.#publish());
  }

  #publish(): void {
    // When a command or a setter publishes directly, everything that waited goes out with it, and
    // the frame has nothing left to do.
    if (this.#frame !== undefined) cancelAnimationFrame(this.#frame);
    this.#frame = undefined;
    if (this.#state === this.#published) return;
    // Has to come before `#published` moves on, because it compares the new snapshot with the one
    // that the views still have.
    if (this.#state.snapshot !== this.#published.snapshot) this.#settleSessions();
    this.#published = this.#state;
    this.#listeners.tell();
  }

  /** Brings what the window keeps about conversations into line with a new snapshot. */
  #settleSessions(): void {
    const { snapshot } = this.#state;
    if (!snapshot) return;
    const { sessions, activeSession, activeSessionId } = snapshot;
    let { unreadCompletedSessionIds, transientAgentFailures } = this.#state;
    const { activeSessionId: previousId, activeSession: previous } = this.#published.snapshot ?? {};
    // Opening a conversation makes it read, and leaving one drops its failure entry.
    if (activeSessionId && activeSessionId !== previousId) {
      unreadCompletedSessionIds = removeSetMember(unreadCompletedSessionIds, activeSessionId);
      if (previousId) transientAgentFailures = withoutKey(transientAgentFailures, previousId);
    }
    // It has not failed: it waits for the user, and says so.
    if (activeSession && wasInterrupted(previous?.runs, activeSession.runs)) {
      transientAgentFailures = withoutKey(transientAgentFailures, activeSession.id);
    }
    // Compares with the statuses of the last time, so they may only be replaced afterwards:
    // running before and completed now makes an unread mark, completed both times does not.
    for (const id of newlyCompletedSessionIds(this.#sessionStatuses, sessions, activeSessionId)) {
      unreadCompletedSessionIds = addUnreadSession(unreadCompletedSessionIds, id, activeSessionId);
    }
    this.#sessionStatuses = new Map(sessions.map(({ id, status }) => [id, status]));
    // The open conversation takes the place of its summary, because only it carries the runs by
    // which it is judged busy.
    const listed = activeSession ? [...sessions.filter(({ id }) => id !== activeSession.id), activeSession] : sessions;
    const busySessionIds = reconcileBusySessions(this.#state.busySessionIds, listed);
    this.#state = { ...this.#state, unreadCompletedSessionIds, transientAgentFailures, busySessionIds };
  }

  readonly invoke: InvokeCommand = (command, options) => {
    // Noted before the command leaves, so the time is that of the user's yes and the question no
    // longer counts as open while the answer is under way.
    noteAnswer(command);
    // Read before this command may become the opening itself: `vevavi.setActive` first waits for
    // the one before it, then is the one that later commands wait for.
    const opening = this.#opening;
    const answer =
      opening && command.type.startsWith('vevavi.')
        ? this.#sendAfter(opening, command, options?.failureTarget)
        : this.#send(command, options?.failureTarget);
    if (openers.has(command.type)) {
      this.#opening = answer;
      // Also runs after a failure, which resolves with undefined. The check leaves a later opening
      // alone that has taken its place meanwhile.
      void answer.then(() => {
        if (this.#opening === answer) this.#opening = undefined;
      });
    }
    return answer;
  };

  /**
   * The host refuses what names a conversation before it has been shown. A change of the canvas means the one that is open
   * there by then, and where another canvas is open, the one that was left.
   */
  async #sendAfter<Command extends PageCommand>(
    opening: Promise<unknown>,
    command: Command,
    failureTarget?: FailureTarget,
  ): Promise<RuntimeCommandAnswer<Command> | undefined> {
    // Taken before the wait, as it was when the user acted; afterwards it could not be told which
    // conversation they had in view.
    const { activeSessionId: shownId, activeVevaviId } = this.#state.snapshot ?? {};
    await opening;
    const { snapshot } = this.#state;
    const isLeft = 'sessionId' in command && command.sessionId === shownId;
    const isSameVevavi = snapshot?.activeVevaviId === activeVevaviId;
    // If the opening failed, the same conversation is still active and the command goes out under
    // the name it came with.
    const named = isLeft && isSameVevavi ? { ...command, sessionId: snapshot?.activeSessionId } : command;
    return this.#send(named, failureTarget);
  }

  async #send<Command extends PageCommand>(
    command: Command,
    failureTarget?: FailureTarget,
  ): Promise<RuntimeCommandAnswer<Command> | undefined> {
    this.#invocations += 1;
    const invocationId = this.#invocations;
    // Kept so that a failure can tell a run that failed during this command from one that had
    // failed before.
    const { snapshot: before } = this.#state;
    const startedAt = performance.now();
    const elapsedMs = () => Math.round(performance.now() - startedAt);
    // Old errors go as soon as something new is tried, but in the transcripts only that of the
    // conversation the command is for.
    this.#setNow({
      error: null,
      ...(failureTarget?.kind === 'agent-transcript' && {
        transientAgentFailures: withoutKey(this.#state.transientAgentFailures, failureTarget.sessionId),
      }),
    });
    let answer: RuntimeCommandAnswer<Command>;
    try {
      answer = await invokeRuntimeCommand(command);
    } catch (error) {
      // The caller gets undefined instead of a rejection, since the failure has been dealt with
      // here.
      this.#takeFailure({ error, command, invocationId, elapsedMs: elapsedMs(), before }, failureTarget);
      return undefined;
    }
    trackTelemetry('runtime.command.complete', { command_type: command.type, duration_ms: elapsedMs() });
    if (command.type === 'bootstrap') {
      // A pushed snapshot and events after it may have come before this answer; the merge keeps
      // their activity.
      this.#takeWhole(mergeBootstrapSnapshot(this.#state.snapshot, answer as AppSnapshot));
    }
    this.#publish();
    return answer;
  }

  #takeFailure(
    failed: {
      error: unknown;
      command: PageCommand;
      invocationId: number;
      elapsedMs: number;
      before?: AppSnapshot;
    },
    failureTarget?: FailureTarget,
  ): void {
    // The error and the old snapshot stay out of the diagnostics, which get the command, its
    // number, its duration and the present snapshot.
    const { error, before, ...invocation } = failed;
    const { snapshot } = this.#state;
    trackTelemetry('runtime.command.fail', {
      command_type: failed.command.type,
      duration_ms: failed.elapsedMs,
      failure_category: telemetryFailureCategory(error),
    });
    // Made for each failure, even one that the window will not show, because the log event and the
    // diagnostics are handed over with it.
    const message = this.#dependencies.errorMessage(error, 'runtime.error.operationFailed', {
      logEvent: 'renderer.runtime-command-failed',
      diagnosticDetails: commandDiagnostics({ ...invocation, snapshot }),
    });
    // Whoever set it ahead of a command that opens a conversation was wrong.
    this.activeSessionId.current = snapshot?.activeSessionId;
    const { category, detail } = presentAgentError(error);
    const hasCrashed = detail?.code === 'agent_runtime_exited';
    // Shows running tasks as queued until the refresh says what is true. It is published with the
    // change below.
    if (hasCrashed) this.#state = { ...this.#state, snapshot: withStoppedRuns(snapshot) };
    const isOfAgent = failureTarget?.kind === 'agent-transcript';
    // When the runtime has crashed, nobody else starts it again or tells what has become of the task. It may be paid for.
    if (hasCrashed || isOfAgent) this.#refresh.request('runtime.error.agentActivityRefresh');
    if (isOfAgent) {
      // Publishing settles the sessions too, so if the crash has just turned a running task to
      // queued, this entry is removed again before the views see it.
      this.#setNow(this.#transientFailure(error, failureTarget.sessionId));
      return;
    }
    if (failureTarget?.kind === 'refusal' && failureTarget.code === detail?.code) {
      // The target shows the message itself, and the window's error stays empty, as it was cleared
      // when the command was sent.
      failureTarget.tell(message);
      return;
    }
    const isShownAtCard =
      failureTarget?.kind === 'card' && hasFailedAnew(failureTarget.nodeId, { before, now: snapshot });
    // Who says no or stops something knows that nothing comes of it.
    this.#setNow({ error: category === 'cancelled' || isShownAtCard ? null : message });
  }

  #transientFailure(error: unknown, sessionId: string): Pick<WorkspaceState, 'transientAgentFailures'> {
    this.#failures += 1;
    const now = new Date(this.#dependencies.now()).toISOString();
    const entry = transientCommandFailureActivity(error, this.#failures, now);
    // At most one entry for each conversation, the newest. The map is copied, as the published
    // state may still hold the old one.
    return { transientAgentFailures: new Map(this.#state.transientAgentFailures).set(sessionId, entry) };
  }

  #setter<Key extends Settable>(key: Key): Update<WorkspaceState[Key]> {
    return (next) => {
      // Works from the newest state, not the published one, so several updates in a row build on
      // each other.
      const value = typeof next === 'function' ? next(this.#state[key]) : next;
      this.#setNow({ [key]: value });
    };
  }

  #setNow(change: Partial<WorkspaceState>): void {
    // Values are compared by identity. If none differs, the state object stays the same, but
    // events that wait for a frame are still published now.
    const changed = Object.entries(change).some(([key, value]) => this.#state[key as keyof WorkspaceState] !== value);
    if (changed) this.#state = { ...this.#state, ...change };
    this.#publish();
  }
}

/** The commands after which another canvas or conversation is open. */
const openers: ReadonlySet<PageCommand['type']> = new Set([
  'session.create',
  'session.setActive',
  'vevavi.create',
  'vevavi.setActive',
]);

function withoutKey<Value>(map: ReadonlyMap<string, Value>, key: string): ReadonlyMap<string, Value> {
  // Answers the same map when the key is missing, so that clearing nothing does not count as a
  // change.
  return map.has(key) ? new Map([...map].filter(([other]) => other !== key)) : map;
}
