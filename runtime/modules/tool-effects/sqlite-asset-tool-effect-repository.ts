import type { SQLiteConnection } from '../../infrastructure/sqlite/connection.js';
import type { StoredToolEffect } from '../../tool-runtime/atomic-tool-effect.js';

export interface AssetToolEffect extends StoredToolEffect {
  approvalId?: string;
  /** The id of what proves that the file is sound. */
  verificationGateId: string;
}

/** What is kept besides, for whoever looks into the database: the card that the effect has made, and how to undo it. */
export interface NewAssetToolEffect extends AssetToolEffect {
  vevaviRevisionId?: string;
  vevaviNodeId?: string;
}

/** The proofs that effects on assets have happened. Every call joins the transaction of the effect. */
export class SQLiteAssetToolEffectRepository {
  readonly #database: SQLiteConnection;

  constructor(database: SQLiteConnection) {
    this.#database = database;
  }

  find(effectId: string): AssetToolEffect | undefined {
    const row = this.#database
      .prepare<[string], Omit<AssetToolEffect, 'approvalId'> & { approvalId: string | null }>(
        `SELECT effect_id AS effectId, receipt_id AS receiptId, effect_ordinal AS effectOrdinal, effect_key AS effectKey,
           session_id AS sessionId, capability, spec_version AS specVersion, adapter_digest AS adapterDigest,
           input_hash AS inputHash, manifest_hash AS manifestHash, request_json AS requestJson,
           approval_id AS approvalId, verification_gate_id AS verificationGateId, result_json AS resultJson,
           result_hash AS resultHash, committed_at_ms AS committedAtMs
         FROM tool_asset_effects WHERE effect_id = ?`,
      )
      .get(effectId);
    return row && { ...row, approvalId: row.approvalId ?? undefined };
  }

  insert(effect: NewAssetToolEffect): void {
    this.#database
      .prepare(
        `INSERT INTO tool_asset_effects
           (effect_id, receipt_id, effect_ordinal, effect_key, session_id, capability, spec_version, adapter_digest,
            input_hash, manifest_hash, request_json, approval_id, verification_gate_id, vevavi_revision_id,
            vevavi_node_id, result_json, result_hash, committed_at_ms)
         VALUES (@effectId, @receiptId, @effectOrdinal, @effectKey, @sessionId, @capability, @specVersion,
                 @adapterDigest, @inputHash, @manifestHash, @requestJson, @approvalId, @verificationGateId,
                 @vevaviRevisionId, @vevaviNodeId, @resultJson, @resultHash, @committedAtMs)`,
      )
      .run({
        ...effect,
        approvalId: effect.approvalId ?? null,
        vevaviRevisionId: effect.vevaviRevisionId ?? null,
        vevaviNodeId: effect.vevaviNodeId ?? null,
      });
  }
}
