/*
 * Turns a database row of an artifact verification into the record that the rest of the module
 * works with. Columns in snake case become camel-case properties, JSON columns are parsed, and
 * NULL columns leave their property out. Stored evidence or requirements that no longer parse to
 * an object make the whole reading fail.
 */
import type { MediaKind } from '../../../shared/contracts/foundation.js';
import { isRecord } from '../../../shared/values/is-record.js';
import { optionalText } from '../../infrastructure/sqlite/optional-text.js';
import type {
  ArtifactVerificationRecord,
  ArtifactVerificationRequirement,
  ArtifactVerificationStatus,
} from './artifact-verification.js';

export interface VerificationRow {
  id: string;
  session_id: string;
  agent_run_id: string;
  agent_tool_call_id: string;
  item_id: string;
  item_kind: MediaKind;
  content_hash: string;
  policy_id: string;
  policy_version: number;
  requirement_hash: string;
  requirement_json: string;
  /**
   * SQLite has no boolean type; exactly 1 is read as true, anything else as false.
   */
  requires_multimodal: number;
  status: ArtifactVerificationStatus;
  deterministic_json: string | null;
  multimodal_json: string | null;
  verifier_provider: string | null;
  verifier_model: string | null;
  usage_json: string | null;
  error_code: string | null;
  error_message: string | null;
  created_at: string;
  updated_at: string;
}

export function readVerificationRow(row: VerificationRow): ArtifactVerificationRecord {
  const deterministicEvidence = readObject(row.deterministic_json, 'evidence');
  const multimodalEvidence = readObject(row.multimodal_json, 'evidence');
  // An absent JSON value spreads to nothing, so the key is missing instead of undefined, while a
  // stored `{}` is truthy and stays. The cast of the requirement checks nothing beyond its being
  // an object. Usage may be any JSON: the text `null` gives a usage of null, and only an SQL NULL
  // omits it.
  return {
    id: row.id,
    sessionId: row.session_id,
    agentRunId: row.agent_run_id,
    agentToolCallId: row.agent_tool_call_id,
    itemId: row.item_id,
    itemKind: row.item_kind,
    contentHash: row.content_hash,
    policyId: row.policy_id,
    policyVersion: row.policy_version,
    requirementHash: row.requirement_hash,
    requirement: readObject(row.requirement_json, 'requirement') as ArtifactVerificationRequirement,
    requiresMultimodal: row.requires_multimodal === 1,
    status: row.status,
    ...(deterministicEvidence && { deterministicEvidence }),
    ...(multimodalEvidence && { multimodalEvidence }),
    ...optionalText('verifierProvider', row.verifier_provider),
    ...optionalText('verifierModel', row.verifier_model),
    ...(row.usage_json !== null && { usage: JSON.parse(row.usage_json) as unknown }),
    ...optionalText('errorCode', row.error_code),
    ...optionalText('errorMessage', row.error_message),
    createdAt: row.created_at,
    updatedAt: row.updated_at,
  };
}

/**
 * NULL means that nothing was stored and is no error. Broken JSON and JSON of the wrong kind, such
 * as `3`, give the same message, but only the first carries a cause.
 */
function readObject(json: string | null, what: string): Record<string, unknown> | undefined {
  if (json === null) return undefined;
  const refusal = `Artifact Verification ${what} is corrupted`;
  let value: unknown;
  try {
    value = JSON.parse(json);
  } catch (cause) {
    throw new Error(refusal, { cause });
  }
  if (!isRecord(value)) throw new Error(refusal);
  return value;
}
