/** Who keeps records about conversations, in the order in which they are asked. */
export const workspaceSessionRetentionOwners = [
  'agent-execution',
  'artifact',
  'capability-security',
  'durable-task',
] as const;
export type WorkspaceSessionRetentionOwner = (typeof workspaceSessionRetentionOwners)[number];

export const workspaceSessionRetentionPolicyContractVersion = 2;

/** What becomes of an owner's records when their conversation is deleted. Facts are named `<owner>.<noun>`. */
export interface WorkspaceSessionRetentionPolicy {
  readonly contractVersion: number;
  readonly owner: string;
  readonly targetRetainedAuditFacts: readonly string[];
  readonly ownerDeletedDerivedFacts: readonly string[];
}

export interface WorkspaceSessionRetentionParticipant {
  readonly owner: WorkspaceSessionRetentionOwner;
  readonly policy: WorkspaceSessionRetentionPolicy;
  /** True stops the deletion. */
  hasActiveWork(sessionIds: readonly string[]): boolean;
  /** Deletes the derived facts, in the transaction that then deletes the sessions. */
  prepareForDeletion(sessionIds: readonly string[]): void;
}

/** A policy of the present version. */
export function defineSessionRetentionPolicy(
  policy: Omit<WorkspaceSessionRetentionPolicy, 'contractVersion'>,
): WorkspaceSessionRetentionPolicy {
  return freezeSessionRetentionPolicy({ ...policy, contractVersion: workspaceSessionRetentionPolicyContractVersion });
}

export function freezeSessionRetentionPolicy(policy: WorkspaceSessionRetentionPolicy): WorkspaceSessionRetentionPolicy {
  return Object.freeze({
    ...policy,
    targetRetainedAuditFacts: Object.freeze([...policy.targetRetainedAuditFacts]),
    ownerDeletedDerivedFacts: Object.freeze([...policy.ownerDeletedDerivedFacts]),
  });
}
