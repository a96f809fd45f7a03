/*
 * Deletes messages that match one fixed condition and makes sure that none is left. Counting and
 * deleting use the same condition, so the count taken before can be compared with the number of
 * deleted rows, and a count of zero afterwards confirms the step.
 */
import type { SQLiteConnection } from '../connection.js';
import type { MigrationFindings } from '../migration-engine/step-types.js';
import { confirmStep } from './step-verification.js';

/** Notices and greetings that earlier releases wrote into conversations and that are no longer shown. */
const isNoise = `(
  role = 'system' AND kind = 'event' AND (
    content LIKE 'Synced to the Project working directory:%' OR content LIKE '已同步到 Project 工作目录：%'
  )
) OR (
  role = 'assistant' AND kind = 'message' AND content IN (
    'This is a new conversation on this canvas. Reference canvas content directly, or describe what you want to do.',
    '这是当前画布中的一个新对话。可直接引用画布内容或描述你的目标。'
  )
)`;

export function inspectWorkspaceConversationNoiseV7(database: SQLiteConnection): number {
  // The condition is two groups joined by OR. To combine it with a further AND, put it in
  // parentheses, or the addition would bind to the second group only.
  return database.prepare<[], number>(`SELECT count(*) FROM messages WHERE ${isNoise}`).pluck().get()!;
}

export function retireWorkspaceConversationNoiseV7(database: SQLiteConnection): MigrationFindings {
  const sourceMessages = inspectWorkspaceConversationNoiseV7(database);
  const retiredMessages = database.prepare(`DELETE FROM messages WHERE ${isNoise}`).run().changes;
  // SQLite leaves rows removed by triggers or cascades out of this number, so it can be compared
  // with the count directly.
  if (retiredMessages !== sourceMessages) {
    throw new Error('Workspace Conversation Noise V7 conservation verification failed');
  }
  return Object.freeze({ sourceMessages, retiredMessages, ...verifyWorkspaceConversationNoiseV7(database) });
}

export function verifyWorkspaceConversationNoiseV7(database: SQLiteConnection): MigrationFindings {
  const obsoleteMessages = inspectWorkspaceConversationNoiseV7(database);
  return confirmStep(database, {
    title: 'Workspace Conversation Noise V7',
    findings: { schemaVersion: 7, obsoleteMessages },
    inForce: obsoleteMessages === 0,
  });
}
