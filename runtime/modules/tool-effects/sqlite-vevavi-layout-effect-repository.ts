import type { SQLiteConnection } from '../../infrastructure/sqlite/connection.js';
import type { StoredToolEffect } from '../../tool-runtime/atomic-tool-effect.js';

export interface VevaviLayoutEffect extends StoredToolEffect {
  algorithmVersion: string;
}

/** What is kept besides, for whoever looks into the database. */
export interface NewVevaviLayoutEffect extends VevaviLayoutEffect {
  /** The digest of the places that the layout started from. */
  sourceSnapshotHash: string;
  /** The revision that undoes the layout. Absent when everything stood in its place. */
  vevaviRevisionId?: string;
}

/** The proofs that layouts have happened. Every call joins the transaction of the effect. */
export class SQLiteVevaviLayoutEffectRepository {
  readonly #database: SQLiteConnection;

  constructor(database: SQLiteConnection) {
    this.#database = database;
  }

  find(effectId: string): VevaviLayoutEffect | undefined {
    return this.#database
      .prepare<[string], VevaviLayoutEffect>(
        `SELECT effect_id AS effectId, receipt_id AS receiptId, effect_ordinal AS effectOrdinal, effect_key AS effectKey,
           session_id AS sessionId, capability, spec_version AS specVersion, adapter_digest AS adapterDigest,
           input_hash AS inputHash, manifest_hash AS manifestHash, algorithm_version AS algorithmVersion,
           request_json AS requestJson, result_json AS resultJson, result_hash AS resultHash,
           committed_at_ms AS committedAtMs
         FROM tool_vevavi_effects WHERE effect_id = ?`,
      )
      .get(effectId);
  }

  insert(effect: NewVevaviLayoutEffect): void {
    this.#database
      .prepare(
        `INSERT INTO tool_vevavi_effects
           (effect_id, receipt_id, effect_ordinal, effect_key, session_id, capability, spec_version, adapter_digest,
            input_hash, manifest_hash, algorithm_version, request_json, source_snapshot_hash, vevavi_revision_id,
            result_json, result_hash, committed_at_ms)
         VALUES (@effectId, @receiptId, @effectOrdinal, @effectKey, @sessionId, @capability, @specVersion,
                 @adapterDigest, @inputHash, @manifestHash, @algorithmVersion, @requestJson, @sourceSnapshotHash,
                 @vevaviRevisionId, @resultJson, @resultHash, @committedAtMs)`,
      )
      .run({ ...effect, vevaviRevisionId: effect.vevaviRevisionId ?? null });
  }
}
