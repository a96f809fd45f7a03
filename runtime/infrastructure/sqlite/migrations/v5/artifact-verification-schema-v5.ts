import type { SQLiteConnection } from '../../connection.js';

/**
 * The verdicts on generated files: one for each tool call, file, content and requirement. `session_id` is no foreign
 * key, so that verdicts outlive the conversation.
 */
export function installArtifactVerificationSchemaV5(database: SQLiteConnection): void {
  database.exec(`
CREATE TABLE IF NOT EXISTS artifact_verifications (
  id TEXT PRIMARY KEY,
  session_id TEXT NOT NULL,
  agent_run_id TEXT NOT NULL REFERENCES agent_runs(id) ON DELETE CASCADE,
  agent_tool_call_id TEXT NOT NULL REFERENCES agent_tool_calls(id) ON DELETE CASCADE,
  item_id TEXT NOT NULL,
  item_kind TEXT NOT NULL,
  content_hash TEXT NOT NULL,
  policy_id TEXT NOT NULL,
  policy_version INTEGER NOT NULL,
  requirement_hash TEXT NOT NULL,
  requirement_json TEXT NOT NULL,
  requires_multimodal INTEGER NOT NULL CHECK (requires_multimodal IN (0, 1)),
  status TEXT NOT NULL CHECK (
    status IN ('pending', 'verifier_pending', 'verifying', 'passed', 'failed', 'needs_review')
  ),
  deterministic_json TEXT,
  multimodal_json TEXT,
  verifier_provider TEXT,
  verifier_model TEXT,
  usage_json TEXT,
  error_code TEXT,
  error_message TEXT,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL,
  UNIQUE (agent_tool_call_id, item_id, content_hash, policy_id, policy_version, requirement_hash)
);
`);
}
