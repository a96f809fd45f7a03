import type { DesktopStorageLayout } from '../data-root/desktop-storage-layout.js';
import { asDesktopUpgradeError } from './desktop-upgrade-error.js';
import { type DesktopUpgradeState, writeState } from './desktop-upgrade-state.js';
import {
  type DesktopUpgradeStep,
  type DesktopUpgradeStepEvidence,
  type DesktopUpgradeStepId,
  type DesktopUpgradeStepStatus,
  recordUpgradeStepEvidence,
  updateUpgradeStep,
} from './desktop-upgrade-steps.js';

/** The upgrade as it stands. Each change is on disk before anybody builds on it. */
export class UpgradeProgress {
  readonly #layout: DesktopStorageLayout;
  readonly now: () => string;
  #state: DesktopUpgradeState;

  constructor(
    layout: DesktopStorageLayout,
    prepared: DesktopUpgradeState,
    now: () => string = () => new Date().toISOString(),
  ) {
    this.#layout = layout;
    this.now = now;
    this.#state = writeState(layout, prepared);
  }

  get state(): DesktopUpgradeState {
    return this.#state;
  }

  step(id: DesktopUpgradeStepId): DesktopUpgradeStep {
    return this.#state.steps.find((step) => step.id === id)!;
  }

  begin(id: DesktopUpgradeStepId, evidence?: DesktopUpgradeStepEvidence): DesktopUpgradeState {
    return this.#change(this.#withStep(id, 'running', evidence));
  }

  record(id: DesktopUpgradeStepId, evidence: DesktopUpgradeStepEvidence): DesktopUpgradeState {
    return this.#change({ steps: recordUpgradeStepEvidence(this.#state.steps, id, evidence) });
  }

  /** Notes the backup: from now on there is a way back. */
  recordBackup(backupRelativePath: string): DesktopUpgradeState {
    return this.#change({ backupRelativePath });
  }

  complete(id: DesktopUpgradeStepId, evidence: DesktopUpgradeStepEvidence): DesktopUpgradeState {
    return this.#change(this.#withStep(id, 'completed', evidence));
  }

  /** Ends the last step, and with it the whole upgrade. */
  finish(lastStep: DesktopUpgradeStepId, evidence: DesktopUpgradeStepEvidence): DesktopUpgradeState {
    return this.#change({
      ...this.#withStep(lastStep, 'completed', evidence),
      status: 'completed',
      completedAt: this.now(),
    });
  }

  /** Never throws, or a full disk would hide what failed. Without the note, the next start goes on as after a kill. */
  fail(id: DesktopUpgradeStepId, reason: unknown, evidence?: DesktopUpgradeStepEvidence): DesktopUpgradeState {
    this.#state = {
      ...this.#state,
      ...this.#withStep(id, 'failed', evidence),
      status: 'failed',
      completedAt: this.now(),
      failureCode: asDesktopUpgradeError(reason).code,
    };
    try {
      writeState(this.#layout, this.#state);
    } catch (error) {
      console.error('[Desktop Upgrade] the failure could not be noted', error);
    }
    return this.#state;
  }

  #withStep(id: DesktopUpgradeStepId, status: DesktopUpgradeStepStatus, evidence: DesktopUpgradeStepEvidence = {}) {
    const steps = updateUpgradeStep(this.#state.steps, id, status, this.now());
    return { steps: recordUpgradeStepEvidence(steps, id, evidence) };
  }

  #change(change: Partial<DesktopUpgradeState>): DesktopUpgradeState {
    this.#state = writeState(this.#layout, { ...this.#state, ...change });
    return this.#state;
  }
}
