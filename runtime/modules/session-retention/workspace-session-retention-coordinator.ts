/*
 * Checks the participants once, when it is built, and then puts each question to them in the fixed
 * order of owners. A deletion first looks for active work in all of them and only then lets them
 * delete, so a refusal leaves their records as they were.
 */
import {
  freezeSessionRetentionPolicy,
  type WorkspaceSessionRetentionParticipant,
  type WorkspaceSessionRetentionPolicy,
  workspaceSessionRetentionOwners,
  workspaceSessionRetentionPolicyContractVersion,
} from './session-retention.js';

/** Asks every owner of records about conversations before these are deleted. Opens no transaction of its own. */
export class WorkspaceSessionRetentionCoordinator {
  readonly #participants: readonly WorkspaceSessionRetentionParticipant[];
  readonly #policies: readonly WorkspaceSessionRetentionPolicy[];

  constructor(participants: readonly WorkspaceSessionRetentionParticipant[]) {
    // Comes first, because the checks below rely on each owner being there exactly once.
    this.#participants = inOwnerOrder(participants);
    for (const participant of this.#participants) checkPolicy(participant);
    const facts = this.#participants.flatMap(({ policy }) => factsOf(policy));
    if (new Set(facts).size < facts.length) throw new Error('Duplicate Session retention fact owner');
    // Frozen copies, so a participant that later changes its own policy does not change what is
    // described here.
    this.#policies = Object.freeze(this.#participants.map(({ policy }) => freezeSessionRetentionPolicy(policy)));
  }

  describePolicies(): readonly WorkspaceSessionRetentionPolicy[] {
    return this.#policies;
  }

  hasActiveWork(sessionIds: readonly string[]): boolean {
    return sessionIds.length > 0 && this.#participants.some((participant) => participant.hasActiveWork(sessionIds));
  }

  prepareForDeletion(sessionIds: readonly string[]): void {
    if (sessionIds.length === 0) return;
    // Asked again, although callers have: work may have begun before their transaction did.
    if (this.hasActiveWork(sessionIds)) throw new Error('Session retention check found active work');
    for (const participant of this.#participants) participant.prepareForDeletion(sessionIds);
  }
}

function inOwnerOrder(
  participants: readonly WorkspaceSessionRetentionParticipant[],
): WorkspaceSessionRetentionParticipant[] {
  const byOwner = new Map(participants.map((participant) => [participant.owner, participant]));
  // The map holds one entry for each owner, so fewer entries than participants means that an owner
  // came twice.
  if (byOwner.size < participants.length) throw new Error('Duplicate Session retention owner registration');
  const missing = workspaceSessionRetentionOwners.filter((owner) => !byOwner.has(owner));
  if (missing.length > 0) throw new Error(`Session retention owner is not registered: ${missing.join(', ')}`);
  return workspaceSessionRetentionOwners.map((owner) => byOwner.get(owner)!);
}

function checkPolicy({ owner, policy }: WorkspaceSessionRetentionParticipant): void {
  if (policy.contractVersion !== workspaceSessionRetentionPolicyContractVersion) {
    throw new Error(`Session retention policy version is incompatible: ${owner}`);
  }
  if (policy.owner !== owner) throw new Error(`Session retention policy owner mismatch: ${owner}`);
  // The dot belongs to the test: for `artifact`, `artifact.version` passes and
  // `agent-execution.run` does not.
  if (!factsOf(policy).every((fact) => fact.startsWith(`${owner}.`))) {
    throw new Error(`Session retention fact owner mismatch: ${owner}`);
  }
}

function factsOf(policy: WorkspaceSessionRetentionPolicy): string[] {
  return [...policy.targetRetainedAuditFacts, ...policy.ownerDeletedDerivedFacts];
}
