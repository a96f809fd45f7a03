/*
 * Renames the call column of the journal and then carries each observation over: it fills the gaps
 * of an existing record, inserts a new one or puts the row into quarantine. The decisions come
 * from settledObservations one at a time, and each is carried out before the next is made, so a
 * later observation of the same generation can merge into a record created just before. The
 * rebuild has to come first, because new records are inserted under the new column name.
 */
import { sha256Hex } from '../../../../../platform/sha256-hex.js';
import type { SQLiteConnection } from '../../connection.js';
import { rebuildTables } from '../../migration-engine/rebuild-tables.js';
import { tableRowCount } from '../../migration-engine/table-facts.js';
import { canonicalRow } from '../../migration-engine/workspace-table-digest.js';
import type { SQLiteRow } from '../../record-mappers.js';
import { installProviderExecutionSchemaV5 } from './provider-execution-schema-v5.js';
import { settledObservations, trimmed } from './provider-observation-reader-v5.js';
import type { ProviderObservation } from './provider-observation-rules-v5.js';
import { quarantineRows } from './workspace-migration-quarantine-v5.js';

/** The journal of paid generations now names the agent's tool call. */
export function rebuildProviderExecutionSchemaV5(database: SQLiteConnection): void {
  // The new column name stands first and the earlier one, from which its values come, second.
  rebuildTables(database, { provider_executions: { agent_tool_call_id: 'workflow_step_id' } }, () =>
    installProviderExecutionSchemaV5(database),
  );
}

export interface MovedObservations {
  source: number;
  merged: number;
  created: number;
  quarantined: number;
}

/**
 * Brings what the agent had seen of paid generations into their journal, so that nothing is paid for again. The tables of
 * schema 4 must still be there.
 */
export function migrateProviderObservations(database: SQLiteConnection, timestamp: string): MovedObservations {
  const moved = { source: 0, merged: 0, created: 0, quarantined: 0 };
  // The statements name the observation table, and preparing them would fail without it, so they
  // wait until there is a row to move.
  if (!tableRowCount(database, 'pi_ambrel_execution_observations')) return moved;
  const statements = prepareStatements(database);
  for (const { observation, outcome, executionId, toolCall } of settledObservations(database)) {
    moved.source += 1;
    if (outcome.kind === 'merge') {
      statements.merge.run({ executionId, observationId: observation.id });
      moved.merged += 1;
    } else if (outcome.kind === 'create') {
      // The tool call is certain here, since 'create' is decided only when its session and canvas
      // match. A committed record gets a result that holds the provider's number; in other phases
      // the result stays null.
      statements.create.run({
        ...newExecution(observation, toolCall!),
        phase: outcome.phase,
        resultJson:
          outcome.phase === 'committed'
            ? JSON.stringify({ migrated: true, externalExecutionId: observation.externalExecutionId })
            : null,
      });
      moved.created += 1;
    } else {
      // The whole row is read again from the table, since the observation carries selected columns
      // only, two of them trimmed.
      const entries = { sourceTable: 'pi_ambrel_execution_observations', reason: outcome.reason, timestamp };
      moved.quarantined += quarantineRows(database, entries, [canonicalRow(statements.whole.get(observation.id)!)]);
    }
  }
  return moved;
}

/** The key is made as the journal makes it for every execution. */
function newExecution({ id, command, provider }: ProviderObservation, toolCall: { id: string; attempt: number }) {
  // The journal refuses attempts below 1, so a step with attempt 0 is entered as 1, while 3 stays
  // 3.
  const attempt = Math.max(toolCall.attempt, 1);
  // The observation's id makes the input, and with it the hash, differ between observations, so
  // two open ones in a session do not collide on the index of active inputs. A null command is
  // left out: observation 'o' gives {"migratedObservationId":"o"}.
  const inputJson = JSON.stringify({ migratedObservationId: id, ...(command !== null && { command }) });
  const inputHash = sha256Hex(inputJson);
  // The order of the parts and the separator are part of the key; a change to either would give
  // the same call another key.
  const key = ['ambrel.provider-execution.v1', toolCall.id, attempt, provider, 'ambrel.cli.execute', inputHash];
  const idempotencyKey = sha256Hex(key.join('\0'));
  return { observationId: id, toolCallId: toolCall.id, provider, attempt, inputJson, inputHash, idempotencyKey };
}

function prepareStatements(database: SQLiteConnection) {
  const observations = 'pi_ambrel_execution_observations';
  // In a merge the journal's own values win and the observation fills only what is null;
  // updated_at takes the later of the two. The provider's number is left out if another record of
  // that provider holds it, since the unique index would otherwise end the upgrade. Integers of
  // the whole row are read as bigint, so large ones reach quarantine without rounding.
  return {
    whole: database.prepare<[string], SQLiteRow>(`SELECT * FROM ${observations} WHERE id = ?`).safeIntegers(),
    // The number that the provider gave is what a result can be fetched by. Another record may hold it already.
    merge: database.prepare(`
      UPDATE provider_executions AS execution SET
        external_execution_id = coalesce(execution.external_execution_id, CASE WHEN NOT EXISTS (
          SELECT 1 FROM provider_executions AS other
          WHERE other.provider = execution.provider AND other.external_execution_id = ${trimmed('seen.external_execution_id')}
        ) THEN nullif(${trimmed('seen.external_execution_id')}, '') END),
        target_node_id = coalesce(execution.target_node_id, seen.target_node_id),
        remote_status = coalesce(execution.remote_status, seen.remote_status),
        fallback_json = coalesce(execution.fallback_json, seen.fallback_json),
        error_fingerprint = coalesce(execution.error_fingerprint, seen.error_fingerprint),
        error_message = coalesce(execution.error_message, seen.terminal_error),
        updated_at = max(execution.updated_at, seen.updated_at)
      FROM ${observations} AS seen
      WHERE execution.id = @executionId AND seen.id = @observationId`),
    create: database.prepare(`
      INSERT INTO provider_executions (
        id, session_id, run_id, agent_tool_call_id, attempt, provider, capability, input_json, input_hash,
        idempotency_key, phase, external_execution_id, remote_status, result_json, error_code, error_message,
        submitted_at, target_node_id, fallback_json, error_fingerprint, created_at, updated_at
      )
      SELECT
        'migrated-observation:' || id, session_id, run_id, @toolCallId, @attempt, @provider, 'ambrel.cli.execute',
        @inputJson, @inputHash, @idempotencyKey, @phase, ${trimmed('external_execution_id')}, remote_status, @resultJson,
        CASE WHEN @phase IN ('failed', 'needs_attention') THEN 'migrated_observation' END,
        CASE WHEN @phase IN ('failed', 'needs_attention') THEN coalesce(terminal_error, 'Migrated observation') END,
        created_at, target_node_id, json(fallback_json), error_fingerprint, created_at, updated_at
      FROM ${observations} WHERE id = @observationId`),
  };
}
