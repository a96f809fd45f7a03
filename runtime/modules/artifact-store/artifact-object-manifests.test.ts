/*
 * Runs the manifest service on the database of the agent fixture and follows files from their
 * maker to a user or into quarantine. `openManifests` gives each test its own service and one
 * started tool call, and `manifestOf` builds manifests with the real key functions, so they pass
 * the checks of the ledger. The tests move time by passing `nowMs`, not by waiting.
 */
import { describe, expect, it } from 'vitest';
import { sha256Hex } from '../../../platform/sha256-hex.js';
import { openAgentExecution } from '../../testing/agent-execution-fixture.js';
import { artifactObjectKey, stableArtifactIdentity, stableExecutionKey } from './artifact-keys.js';
import { ARTIFACT_MANIFEST_SCHEMA, type ArtifactManifest } from './artifact-manifest.js';
import type { ArtifactManifestOwner } from './artifact-manifest-owner.js';
import { ArtifactObjectManifestService } from './artifact-object-manifest-service.js';

const dayMs = 24 * 60 * 60 * 1000;

/**
 * The lookups know just one receipt and one execution, both in this session, and the execution
 * belongs to the first tool call. Any other id counts as missing.
 */
function openManifests() {
  const agent = openAgentExecution();
  const { database, unitOfWork, sessionId } = agent;
  const startCall = (toolCallId: string) =>
    agent.toolCalls.beginAgentToolCall(agent.startRun(), { toolCallId, toolName: 'tool', kind: 'read', input: {} }).step
      .id;
  const agentToolCallId = startCall('call');
  const service = new ArtifactObjectManifestService({
    database,
    unitOfWork,
    owners: {
      toolCalls: agent.toolCallReads,
      receipts: { getReceipt: (id) => (id === 'receipt' ? { sessionId } : undefined) },
      executions: { get: (id) => (id === 'execution' ? { sessionId, agentToolCallId } : undefined) },
    },
  });
  const owner: ArtifactManifestOwner = { sessionId, agentToolCallId, ownerKind: 'tool_receipt', ownerId: 'receipt' };
  // Runs both steps, so calling it again also tests that each may be repeated.
  const publish = (manifest: ArtifactManifest) => {
    service.prepareManifest(owner, manifest);
    service.markManifestPublished(owner, manifest);
  };
  // The defaults describe a commit that fits; a test changes the one part that it wants refused.
  const commit = (manifest: ArtifactManifest, consumerId = 'effect', items = itemsOf(manifest)) =>
    service.commit(manifest.executionId, {
      sessionId,
      agentToolCallId,
      consumerKind: 'tool_asset_effect',
      consumerId,
      items,
    });
  return { ...agent, service, owner, startCall, agentToolCallId, publish, commit };
}

/**
 * The size is the length of the string, which equals its bytes only for plain ASCII: `cat` gives
 * 3. The ordinal is the place in the arguments, so it starts at 0 without gaps.
 */
function manifestOf(executionId: string, ...contents: string[]): ArtifactManifest {
  const items = contents.map((content, ordinal) => {
    const { itemId, fileId } = stableArtifactIdentity(executionId, ordinal);
    const relativeKey = artifactObjectKey(fileId);
    return { ordinal, itemId, fileId, relativeKey, size: content.length, sha256: sha256Hex(content) };
  });
  return { schema: ARTIFACT_MANIFEST_SCHEMA, executionId, executionKey: stableExecutionKey(executionId), items };
}

/**
 * Renames the members to those that `commit` expects from an asset item.
 */
const itemsOf = ({ items }: ArtifactManifest) =>
  items.map(({ itemId, size, sha256 }) => ({ id: itemId, size, contentHash: sha256 }));

describe('files in the store', () => {
  it('go from their maker to one user', () => {
    const { service, owner, publish, commit } = openManifests();
    const manifest = manifestOf('one', 'cat', 'dog');
    // Nothing was prepared yet, so there is no row to publish.
    expect(() => service.markManifestPublished(owner, manifest)).toThrow('missing its prepare ledger');
    service.prepareManifest(owner, manifest);
    expect(() => commit(manifest)).toThrow('not fully published');
    publish(manifest);
    // Leaves only the second file, which must not pass for the whole.
    expect(() => commit(manifest, 'effect', itemsOf(manifest).slice(1))).toThrow('does not match the pending');
    // The order of the items does not matter.
    expect(commit(manifest, 'effect', itemsOf(manifest).reverse())).toMatchObject({ status: 'committed' });
    // Publishing again after the commit must neither fail nor take the files from their user.
    publish(manifest);
    expect(commit(manifest)).toEqual(service.get('one'));
    expect(() => commit(manifest, 'another')).toThrow('already bound to a different consumer');
    // Other content under the same execution gives another hash.
    expect(() => service.prepareManifest(owner, manifestOf('one', 'cow'))).toThrow('immutable identity conflicts');
  });

  it('belong to somebody who exists', () => {
    const { service, owner, startCall, agentToolCallId } = openManifests();
    const lifecycle = (change: Partial<ArtifactManifestOwner>) => () => service.lifecycle({ ...owner, ...change });
    expect(lifecycle({ ownerKind: 'provider_execution', ownerId: 'execution' })).not.toThrow();
    expect(lifecycle({ ownerKind: 'agent_tool_call', ownerId: agentToolCallId })).not.toThrow();
    // Fails at the tool call, which belongs to a different session, before the receipt is looked
    // at.
    expect(lifecycle({ sessionId: 'other' })).toThrow('does not belong to the current Session');
    expect(lifecycle({ ownerId: ' ' })).toThrow('owner identity is invalid');
    expect(lifecycle({ ownerId: 'other' })).toThrow('Tool Receipt owner mismatch');
    // `ownerId` is still `receipt`, which is not the id of the tool call.
    expect(lifecycle({ ownerKind: 'agent_tool_call' })).toThrow('Agent Tool Call owner mismatch');
    // This call exists in the same session, so the first check passes and only the comparison with
    // the execution can fail.
    const agentToolCallIdOfAnother = startCall('another');
    const execution = { ownerKind: 'provider_execution', ownerId: 'execution' } as const;
    expect(lifecycle({ ...execution, agentToolCallId: agentToolCallIdOfAnother })).toThrow('execution owner mismatch');
  });

  it('are given up a day after their tool call has failed, unless they are used', () => {
    const { service, owner, publish, commit, setStepStatus, agentToolCallId, database } = openManifests();
    const [used, left] = [manifestOf('used', 'cat'), manifestOf('left', 'dog')];
    publish(used);
    publish(left);
    commit(used);
    const claim = (afterMs: number) => service.claimQuarantine({ nowMs: Date.now() + afterMs });
    // Nine days are long enough, but the tool call has not failed yet.
    expect(claim(9 * dayMs)).toEqual([]);
    setStepStatus(agentToolCallId, 'failed');
    // The limit lies a minute before now, and the row was changed only moments ago. The minute
    // leaves room for a slow test.
    expect(claim(dayMs - 60_000)).toEqual([]);
    // Now the limit is the present itself, so `left` is due. `used` is committed and stays out.
    const [claimed, ...others] = claim(dayMs);
    expect([claimed?.executionId, others]).toEqual(['left', []]);
    // The row is far too young to be claimed now, but a pending one is given again regardless.
    expect(claim(0)).toEqual([claimed]);
    expect(() => service.prepareManifest(owner, left)).toThrow('execution reuse is rejected');
    expect(() => service.markManifestPublished(owner, left)).toThrow('cannot be published');
    // The session still exists, so the row is kept as `quarantined` and not deleted.
    service.completeQuarantine(claimed!);
    expect(claim(0)).toEqual([]);
    expect(() => service.completeQuarantine(claimed!)).toThrow('fence is invalid');
    // The added space leaves valid JSON, but no longer the text that was hashed.
    database.prepare(`UPDATE artifact_object_manifests SET manifest_json = manifest_json || ' '`).run();
    expect(() => service.get('left')).toThrow('hash is corrupted');
  });
});
