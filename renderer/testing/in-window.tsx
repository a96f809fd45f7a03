/*
 * Lets a test draw one part of the main window without the rest of the application. A test makes a
 * `HeldReplica` from a snapshot and hands it to `InWindow`, which offers it through both contexts,
 * together with a view store and a library. When the test calls `change` or one of the setters,
 * the replica takes on a new state and tells its subscribers. The library made here is fixed and
 * tells nobody of anything.
 */
import type { ReactNode } from 'react';
import type { AppSnapshot } from '../../shared/contracts/application.js';
import { WorkspaceReplicaContext } from '../app/replica/use-workspace.js';
import type { Update, WorkspaceReplica, WorkspaceState } from '../app/replica/workspace-state.js';
import type { MaterialLibrary, MaterialLibraryState } from '../vevavi/context/material-library.js';
import type { VevaviViewState, VevaviViewStore } from '../vevavi/context/vevavi-view.js';
import { type WindowParts, WindowPartsContext } from '../vevavi/context/window-parts.js';
import { vevaviViewStore } from '../vevavi/workspace/vevavi-view-store.js';
import { initialViewState } from '../vevavi/workspace/view-state.js';

/** A replica that holds what a test gives it, and sends nothing. */
export class HeldReplica implements WorkspaceReplica {
  /**
   * An object with a `current` field, filled once from the first snapshot. A later `change` of the
   * snapshot leaves it as it is, so a test that switches conversations sets `current` itself.
   */
  readonly activeSessionId: WorkspaceReplica['activeSessionId'];
  private state: WorkspaceState;
  private readonly listeners = new Set<() => void>();

  constructor(snapshot: AppSnapshot, state: Partial<WorkspaceState> = {}) {
    // Starts signed out, with no error and nothing busy or unread. `state` comes last and
    // overrides any of it.
    this.state = {
      snapshot,
      snapshotReceivedAt: 0,
      authSnapshot: { status: 'signed_out' },
      error: null,
      transientAgentFailures: new Map(),
      busySessionIds: new Set(),
      unreadCompletedSessionIds: new Set(),
      ...state,
    };
    this.activeSessionId = { current: snapshot.activeSessionId };
  }

  /**
   * These two are arrow functions in fields, so they keep their `this` when they are handed on
   * alone.
   */
  readonly getState = () => this.state;
  readonly subscribe = (listener: () => void) => {
    this.listeners.add(listener);
    return () => void this.listeners.delete(listener);
  };

  change(change: Partial<WorkspaceState>): void {
    // A new object each time, so that a subscriber who compares states by identity sees the
    // change.
    this.state = { ...this.state, ...change };
    // Walks over a copy, because a listener may subscribe or unsubscribe while it is being called.
    for (const listener of [...this.listeners]) listener();
  }

  /**
   * Not readonly, so a test can put its own function here to watch or answer commands.
   */
  invoke: WorkspaceReplica['invoke'] = async () => undefined;
  /**
   * Fields are filled before the body of the constructor runs. That works because `setter` reads
   * `state` only when the returned function is called.
   */
  readonly setAuthSnapshot = this.setter('authSnapshot');
  readonly setError = this.setter('error');
  readonly setBusySessionIds = this.setter('busySessionIds');
  readonly setUnreadCompletedSessionIds = this.setter('unreadCompletedSessionIds');

  private setter<Key extends keyof WorkspaceState>(key: Key): Update<WorkspaceState[Key]> {
    // Takes a value, or a function that gets the present value and returns the next, as the state
    // setters of React do.
    return (next) => this.change({ [key]: typeof next === 'function' ? next(this.state[key]) : next });
  }
}

export function heldView(state: Partial<VevaviViewState> = {}): VevaviViewStore {
  return vevaviViewStore({ ...initialViewState, ...state });
}

export function heldLibrary(change: Partial<MaterialLibraryState> = {}): MaterialLibrary {
  const closed = { libraryOpen: false, readFailed: false, selectedItems: [], importingCount: 0 };
  const state: MaterialLibraryState = { ...closed, agentSessionIds: new Set(), ...change };
  // Only these two methods exist behind the cast, so a part that calls another one needs a library
  // of its own. `getState` returns the same object each time.
  return { getState: () => state, subscribe: () => () => {} } as Partial<MaterialLibrary> as MaterialLibrary;
}

/**
 * Made once, so parts drawn without a library of their own get the same one at every rendering.
 */
const closedLibrary = heldLibrary();

/** Draws a part of the main window alone. What it does not ask for need not be there. */
export function InWindow({
  replica,
  view = heldView(),
  parts,
  children,
}: {
  replica: WorkspaceReplica;
  view?: VevaviViewStore;
  parts?: Partial<WindowParts>;
  children: ReactNode;
}): ReactNode {
  // `parts` may replace the library and the actions. `replica` and `view` come after it, so they
  // agree with what the outer context and the props hold.
  return (
    <WorkspaceReplicaContext value={replica}>
      <WindowPartsContext value={{ library: closedLibrary, actions: {}, ...parts, replica, view } as WindowParts}>
        {children}
      </WindowPartsContext>
    </WorkspaceReplicaContext>
  );
}
