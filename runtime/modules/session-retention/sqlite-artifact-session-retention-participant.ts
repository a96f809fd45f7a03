/*
 * Gives the coordinator a policy under which every artifact fact is kept. It takes no database,
 * having nothing to ask and nothing to delete.
 */
import { defineSessionRetentionPolicy, type WorkspaceSessionRetentionParticipant } from './session-retention.js';

/** Artifacts outlive their conversation and never hold up its deletion. */
export class SQLiteArtifactSessionRetentionParticipant implements WorkspaceSessionRetentionParticipant {
  readonly owner = 'artifact';
  readonly policy = defineSessionRetentionPolicy({
    owner: 'artifact',
    targetRetainedAuditFacts: ['artifact.version', 'artifact.manifest', 'artifact.verification'],
    ownerDeletedDerivedFacts: [],
  });

  hasActiveWork(): boolean {
    return false;
  }

  prepareForDeletion(): void {}
}
