/*
 * Holds the checks that an effect on a single asset version has to pass: the request matches the
 * frozen hash, the execution still has its leases and binding, and the version has a replica that
 * fits it. They signal failure by throwing. The fence is meant to be asked on both sides of the
 * replica check, and the moment given to it selects the messages.
 */
import { hashToolJson, type ToolJson } from '../../kernel/tool-json.js';
import { type AtomicEffectParts, fenceToolEffect } from '../../tool-runtime/atomic-tool-effect.js';
import type { DurableTaskAtomicEffectService } from '../../tool-runtime/durable-task-atomic-effect-service.js';
import type { ExpectedEffectBinding } from '../../tool-runtime/tool-effect-guard-service.js';
import type { ToolEffectExecution } from '../../tool-runtime/tool-effects.js';
import { findProvenReplica } from '../artifact-delivery/find-proven-replica.js';
import type { AssetFabricGateway } from '../asset-fabric/asset-fabric.js';

/** How the messages of effects on single versions begin. */
export const assetEffectSubject = 'Asset effect';

/**
 * Returns nothing when the hashes agree. The request must be the very value that was hashed for
 * the execution, under the same domain string.
 */
export function assertFrozenAssetRequest(request: ToolJson, { inputHash }: ToolEffectExecution): void {
  if (hashToolJson('ambrel.tool-input.v1', request) === inputHash) return;
  throw new Error('Asset mutation request does not match the frozen Tool inputHash');
}

/**
 * The right to an effect on a version is asked for before its file is read, and again in the transaction: meanwhile the run
 * may have been stopped.
 */
export type AssetEffectMoment = 'before reading' | 'after reading';

const lostSince = 'Durable Task Scheduler or parent fence became invalid after Asset effect content verification';
/**
 * The satisfies clause makes the compiler refuse a moment that has no messages here, so the lookup
 * in fenceAssetEffect cannot come back empty.
 */
const fenceMessages = {
  'before reading': {
    itemLease: 'Durable Task Scheduler lease expired during Asset effect execution',
    activeTask: 'Asset effect Durable Task was cancelled or became invalid',
    resourceLeases: 'Asset effect is missing a valid global resource lease',
    binding: 'Asset effect parent Agent Run, binding, or projection is invalid',
  },
  'after reading': {
    itemLease: lostSince,
    activeTask: lostSince,
    resourceLeases: 'Global resource lease expired after Asset effect content verification',
    binding: lostSince,
  },
} as const satisfies Record<AssetEffectMoment, object>;

/**
 * Gives back the timestamp at which the leases were checked together with the binding found, so a
 * caller can record and settle with the same time.
 */
export function fenceAssetEffect(
  parts: AtomicEffectParts & { atomicEffects: Pick<DurableTaskAtomicEffectService, 'assertTaskTopology'> },
  execution: ToolEffectExecution,
  fence: { moment: AssetEffectMoment; resourceKeys: readonly string[]; binding: ExpectedEffectBinding },
) {
  const { effectGuards, fences, atomicEffects } = parts;
  effectGuards.requireRunningReceipt(execution, 'Asset effect Receipt identity, manifest, or fence is invalid');
  const timestamp = Date.now();
  const messages = fenceMessages[fence.moment];
  // The spread brings in the resource keys and the expected binding; the moment has served its
  // purpose in choosing the messages.
  const binding = fenceToolEffect(parts, { ...fence, execution, timestamp, messages });
  atomicEffects.assertTaskTopology(fences.countItems(execution.durableTaskId));
  return { timestamp, binding };
}

/** The version must have a file that holds what was verified. Large ones are read while others get their turn. */
export async function requireSoundReplica(
  assetFabric: Pick<AssetFabricGateway, 'getVersion' | 'listAvailableReplicas' | 'markReplicaOffline'>,
  sessionId: string,
  versionId: string,
): Promise<void> {
  // Having no replica at all is told apart from having one that does not fit, and nothing is read
  // in that case.
  if (assetFabric.listAvailableReplicas(sessionId, versionId).length === 0) {
    throw new Error('Asset effect is missing an available immutable replica');
  }
  try {
    // The version lookup sits inside the try too, so its failure is reported as a mismatch, with
    // the first error as the cause.
    await findProvenReplica(assetFabric, sessionId, assetFabric.getVersion(sessionId, versionId));
  } catch (cause) {
    throw new Error('Asset effect replica does not match the verified version', { cause });
  }
}
