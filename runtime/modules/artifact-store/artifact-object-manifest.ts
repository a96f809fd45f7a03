/*
 * Turns a manifest into the text and hash that the ledger stores, and a stored row back into a
 * manifest. Both ways pass through `storedManifest`, so reading derives text and hash afresh and
 * compares them with the stored ones. A change to the normal form, the canonical text or the hash
 * prefix would thus make existing rows unreadable.
 */
import { sha256Hex } from '../../../platform/sha256-hex.js';
import { canonicalizeProviderInput } from '../../kernel/canonicalize-provider-input.js';
import type { ArtifactManifest } from './artifact-manifest.js';
import type { ArtifactManifestOwner } from './artifact-manifest-owner.js';
import { normalizeArtifactReachabilityManifest } from './normalize-artifact-reachability-manifest.js';

/**
 * Even `committed` is not final: `giveUp` can move it to `quarantine_pending`.
 */
export type ArtifactManifestStatus = 'preparing' | 'published' | 'committed' | 'quarantine_pending' | 'quarantined';
export type ArtifactManifestConsumer = 'tool_asset_effect' | 'artifact_delivery';

/** What the database knows of the files of one execution. */
export interface ArtifactObjectManifest extends ArtifactManifestOwner {
  executionId: string;
  executionKey: string;
  manifest: ArtifactManifest;
  manifestHash: string;
  status: ArtifactManifestStatus;
  /** Who uses the files. There is one from `committed` on. */
  consumerKind?: ArtifactManifestConsumer;
  consumerId?: string;
}

/** A manifest as it is stored: its one text, and the hash of that. */
export function storedManifest(manifest: unknown): { manifest: ArtifactManifest; json: string; hash: string } {
  const normalized = normalizeArtifactReachabilityManifest(manifest);
  const json = canonicalizeProviderInput(normalized);
  // The prefix and the NUL are hashed too, so a hash of the JSON alone does not match.
  return { manifest: normalized, json, hash: sha256Hex(`ambrel.artifact-object-manifest.v1\0${json}`) };
}

export interface ArtifactObjectManifestRow {
  execution_id: string;
  execution_key: string;
  session_id: string;
  agent_tool_call_id: string;
  owner_kind: ArtifactManifestOwner['ownerKind'];
  owner_id: string;
  manifest_json: string;
  manifest_hash: string;
  status: ArtifactManifestStatus;
  consumer_kind: ArtifactManifestConsumer | null;
  consumer_id: string | null;
}

/** Fails for a row that was changed by others: files are deleted by what it says. */
export function readManifestRow(row: ArtifactObjectManifestRow): ArtifactObjectManifest {
  const { manifest, json, hash } = storedManifest(parse(row.manifest_json));
  // Comparing the text as well catches what parsing forgives, such as a space added at the end.
  if (json !== row.manifest_json || hash !== row.manifest_hash) {
    throw new Error('Artifact object manifest ledger hash is corrupted');
  }
  // The consumer columns are null before the commit; they are then left out, not passed on as
  // null.
  return {
    executionId: row.execution_id,
    executionKey: row.execution_key,
    sessionId: row.session_id,
    agentToolCallId: row.agent_tool_call_id,
    ownerKind: row.owner_kind,
    ownerId: row.owner_id,
    manifest,
    manifestHash: row.manifest_hash,
    status: row.status,
    ...(row.consumer_kind && { consumerKind: row.consumer_kind }),
    ...(row.consumer_id && { consumerId: row.consumer_id }),
  };
}

function parse(json: string): unknown {
  try {
    return JSON.parse(json);
  } catch (cause) {
    // Keeps the parser's error as the cause, and tells broken JSON apart from a hash that does not
    // fit.
    throw new Error('Artifact object manifest ledger JSON is corrupted', { cause });
  }
}
