/*
 * Models the four steps of an upgrade as an immutable list and holds the rules for changing and
 * checking it. A new plan starts from the pending list; updates and evidence then replace single
 * steps by id, and a later attempt passes the list through the resume function. The functions
 * return new lists and leave saving to the caller. The validator guards the way back from disk,
 * where the list is still unknown data.
 */
import { isRecord } from '../../shared/values/is-record.js';
import type { JsonRecord } from '../data-root/state-file-values.js';
import type { DesktopUpgradeState, UpgradeVersionVector } from './desktop-upgrade-state.js';

/**
 * The order is part of the stored format: validation compares each step with the id at the same
 * index. Adding, removing or moving an id makes records already on disk invalid.
 */
export const desktopUpgradeStepIds = [
  'inspect-compatibility',
  'backup-workspace',
  'prepare-storage-layout',
  'bootstrap-workspace-runtime',
] as const;
/**
 * The status type and the check of stored records both come from this list.
 */
const stepStatuses = ['pending', 'running', 'completed', 'skipped', 'failed'] as const;

export type DesktopUpgradeStepId = (typeof desktopUpgradeStepIds)[number];
export type DesktopUpgradeStepStatus = (typeof stepStatuses)[number];

export interface DesktopUpgradeStepEvidence {
  /**
   * The one piece of evidence that survives a resume.
   */
  migrationIds?: readonly string[];
  /** The last checkpoint. */
  cursor?: JsonRecord;
  /**
   * May hold a backupRelativePath, which is normalized when the record is read.
   */
  verification?: JsonRecord;
}

export interface DesktopUpgradeStep extends DesktopUpgradeStepEvidence {
  id: DesktopUpgradeStepId;
  status: DesktopUpgradeStepStatus;
  startedAt?: string;
  /**
   * Required in a stored record once the step is completed, skipped or failed.
   */
  completedAt?: string;
}

/** All four steps, in order. Never changed in place. */
export type DesktopUpgradeSteps = readonly DesktopUpgradeStep[];

/** The steps of a new plan. Whoever has made it has looked at the data already. */
export function pendingUpgradeSteps(
  timestamp: string,
  plan: {
    backupRequired: boolean;
    sourceVersions: UpgradeVersionVector;
    targetVersions: UpgradeVersionVector;
    storageMigrationIds: readonly string[];
  },
): DesktopUpgradeSteps {
  const { backupRequired, sourceVersions, targetVersions, storageMigrationIds } = plan;
  // Steps that are settled while planning get the same start and end, which also satisfies the
  // rule that an ended step has an end time.
  const done = { startedAt: timestamp, completedAt: timestamp };
  return [
    {
      id: 'inspect-compatibility',
      status: 'completed',
      ...done,
      verification: { sourceVersions, targetVersions },
    },
    backupRequired
      ? { id: 'backup-workspace', status: 'pending' }
      : {
          id: 'backup-workspace',
          status: 'skipped',
          ...done,
          cursor: { phase: 'not-required' },
          verification: { created: false },
        },
    { id: 'prepare-storage-layout', status: 'pending', migrationIds: storageMigrationIds },
    { id: 'bootstrap-workspace-runtime', status: 'pending' },
  ];
}

/** What is done stays done. Everything else starts again, without what an interrupted attempt noted. */
export function resumeUpgradeSteps(steps: DesktopUpgradeSteps, storageAlreadyCurrent: boolean): DesktopUpgradeSteps {
  return steps.map((step) => {
    const { id, status, migrationIds } = step;
    // The runtime step is absent here, so it runs again on each resume. A finished storage step
    // counts only if the storage is current now: completed with storageAlreadyCurrent false gives
    // pending.
    const isDone =
      id === 'inspect-compatibility' ||
      (id === 'backup-workspace' && (status === 'completed' || status === 'skipped')) ||
      (id === 'prepare-storage-layout' && status === 'completed' && storageAlreadyCurrent);
    // Built afresh instead of spread from the old step, so times, cursor and verification fall
    // away. The migration ids belong to the plan and are carried over.
    return isDone ? step : { id, status: 'pending', ...(migrationIds && { migrationIds }) };
  });
}

export function updateUpgradeStep(
  steps: DesktopUpgradeSteps,
  id: DesktopUpgradeStepId,
  status: DesktopUpgradeStepStatus,
  timestamp: string,
): DesktopUpgradeSteps {
  // The end time is taken out first, so a step that runs again does not keep the end of its
  // previous run. Cursor and verification stay in the rest.
  return changeStep(steps, id, ({ startedAt, completedAt: _, ...step }) => {
    if (status === 'pending') return { ...step, status };
    // A restart takes a new start time, whatever was there before.
    if (status === 'running') return { ...step, status, startedAt: timestamp };
    // A step that ends without having run, such as one going from pending to failed, has no start
    // time and gets the same timestamp for both.
    return { ...step, status, startedAt: startedAt ?? timestamp, completedAt: timestamp };
  });
}

export function recordUpgradeStepEvidence(
  steps: DesktopUpgradeSteps,
  id: DesktopUpgradeStepId,
  evidence: DesktopUpgradeStepEvidence,
): DesktopUpgradeSteps {
  // Replaces whole fields and does not merge inside them. A caller that wants to add to an
  // existing verification must spread the old one into the new.
  return changeStep(steps, id, (step) => ({ ...step, ...evidence }));
}

function changeStep(
  steps: DesktopUpgradeSteps,
  id: DesktopUpgradeStepId,
  change: (step: DesktopUpgradeStep) => DesktopUpgradeStep,
): DesktopUpgradeSteps {
  // Steps with another id are passed on as the same objects, so the order and length of the list
  // cannot change here.
  return steps.map((step) => (step.id === id ? change(step) : step));
}

/** Whether this is a list of steps that an upgrade of this status can have. */
export function validUpgradeSteps(
  steps: unknown,
  upgradeStatus: DesktopUpgradeState['status'],
): steps is DesktopUpgradeSteps {
  // The length is checked first, so that the index below stays within the list of ids.
  if (!Array.isArray(steps) || steps.length !== desktopUpgradeStepIds.length) return false;
  if (!steps.every((step, index) => isRecord(step) && isStep(step, desktopUpgradeStepIds[index]!))) return false;
  const statuses = steps.map(({ status }: DesktopUpgradeStep) => status);
  // A prepared upgrade may have steps in any mixture of statuses, since it can be interrupted at
  // any point.
  switch (upgradeStatus) {
    case 'completed':
      return statuses.every((status) => status === 'completed' || status === 'skipped');
    case 'failed':
      return statuses.includes('failed');
    case 'prepared':
      return true;
  }
}

function isStep(step: JsonRecord, id: DesktopUpgradeStepId): boolean {
  const { status, startedAt, completedAt, migrationIds, verification } = step;
  // Pending and running steps may lack an end time; the other three may not.
  const hasEnded = status === 'completed' || status === 'skipped' || status === 'failed';
  return (
    step.id === id &&
    stepStatuses.includes(status as DesktopUpgradeStepStatus) &&
    isOptionalText(startedAt) &&
    isOptionalText(completedAt) &&
    (!hasEnded || completedAt !== undefined) &&
    (migrationIds === undefined ||
      (Array.isArray(migrationIds) && migrationIds.every((item) => typeof item === 'string' && item !== ''))) &&
    (verification === undefined || isRecord(verification))
  );
}

/**
 * A null from the JSON is refused: the field must be left out or be a string.
 */
const isOptionalText = (value: unknown) => value === undefined || typeof value === 'string';
