/*
 * Has one asset version changed by a tool call and records the outcome under the effect id, so
 * that a repeated call is answered from the record. applyVersionEffect compares the request with
 * the frozen hash, asks for the right, has the replica checked, asks again and then hands the
 * change to the effect's withFile. The change runs in one unit of work: it looks for a stored
 * effect, and without one asks for the right a last time, makes the change, inserts the record and
 * settles. What differs between tools comes in through VersionEffect, whose methods are called at
 * fixed points of this path.
 */
import { canonicalToolJson, hashToolJson, type ToolJson } from '../../kernel/tool-json.js';
import type { UnitOfWork } from '../../kernel/unit-of-work.js';
import {
  type AtomicEffectParts,
  assertStoredToolEffect,
  createToolEffectRecord,
  fenceToolEffect,
  settleToolEffect,
  storedToolEffectOutcome,
} from '../../tool-runtime/atomic-tool-effect.js';
import type { DurableTaskAtomicEffectService } from '../../tool-runtime/durable-task-atomic-effect-service.js';
import type { ExpectedEffectBinding } from '../../tool-runtime/tool-effect-guard-service.js';
import type { ToolEffectExecution, ToolOutcome } from '../../tool-runtime/tool-effects.js';
import { resolveInspectableReplica } from '../artifact-delivery/resolve-inspectable-replica.js';
import type { AssetFabricGateway } from '../asset-fabric/asset-fabric.js';
import type { NewAssetToolEffect, SQLiteAssetToolEffectRepository } from './sqlite-asset-tool-effect-repository.js';

export interface VersionEffectParts extends AtomicEffectParts {
  effects: Pick<SQLiteAssetToolEffectRepository, 'find' | 'insert'>;
  atomicEffects: Pick<DurableTaskAtomicEffectService, 'assertTaskTopology' | 'updateRunAfterStep'>;
  assetFabric: Pick<AssetFabricGateway, 'getVersion' | 'listAvailableReplicas'>;
  unitOfWork: UnitOfWork;
}

/** The call of a tool that does something with one version. */
export interface VersionEffectCall {
  execution: ToolEffectExecution;
  request: { versionId: string };
  /** Sorted. */
  resourceKeys: readonly string[];
}

export interface VersionEffect {
  operation: 'collect' | 'project';
  binding: ExpectedEffectBinding;
  itemDetail: string;
  toolCallDetail: string;
  /** Refuses what the task itself does not forbid. Gives the approval of the user, where one is needed. */
  requireRight(): { approvalId?: string };
  /** Copies the file to where the change needs it, and makes the change. */
  withFile(change: () => ToolOutcome): Promise<ToolOutcome>;
  change(): { result: ToolJson } & Pick<NewAssetToolEffect, 'verificationGateId' | 'vevaviRevisionId' | 'vevaviNodeId'>;
}

const subject = 'Asset effect';

/**
 * Makes the change once for each call, however often it is asked for. The file is read before, while others get their
 * turn; so whether the call may still have its effect is asked before that, after it, and in the change itself.
 */
export async function applyVersionEffect(
  parts: VersionEffectParts,
  call: VersionEffectCall,
  effect: VersionEffect,
): Promise<ToolOutcome> {
  const { effects, unitOfWork } = parts;
  const { execution, request } = call;
  // Comes before the lookup, so a request that differs from the one hashed into the execution can
  // neither fetch a stored outcome nor start a change.
  if (hashToolJson('ambrel.tool-input.v1', request) !== execution.inputHash) {
    throw new Error('Asset mutation request does not match the frozen Tool inputHash');
  }
  // The lookup belongs in the same unit of work as the change. Another attempt with the same
  // effect id may have committed while the file was read; its outcome is then returned and
  // effect.change() does not run a second time.
  const change = () => unitOfWork.run(() => findOutcome(parts, call) ?? changeAndSettle(parts, call, effect));
  // With a record at hand the file need not be read and no right is asked for: change() finds the
  // record and answers from it.
  if (effects.find(execution.effectId)) return change();
  // The returned values are dropped here and after the reading; these two calls matter because
  // they throw. The timestamp and approval that get recorded come from the third call, in
  // changeAndSettle.
  unitOfWork.run(() => requireRight(parts, call, effect, beforeReading));
  await requireSoundReplica(parts, call);
  unitOfWork.run(() => requireRight(parts, call, effect, afterReading));
  // An effect must call change once its file is in place and pass the outcome on. The change is
  // synchronous, so anything that has to be awaited belongs in withFile before it.
  return effect.withFile(change);
}

function findOutcome(
  { effects, ledger }: VersionEffectParts,
  { execution, request }: VersionEffectCall,
): ToolOutcome | undefined {
  const stored = effects.find(execution.effectId);
  if (!stored) return undefined;
  // A record is not enough by itself: it is compared with this execution and with the canonical
  // JSON of the request before its outcome is used.
  assertStoredToolEffect(stored, execution, { subject, requestJson: canonicalToolJson(request) });
  return storedToolEffectOutcome(ledger, stored, { subject, approvalId: stored.approvalId ?? null });
}

function changeAndSettle(parts: VersionEffectParts, call: VersionEffectCall, effect: VersionEffect): ToolOutcome {
  const { execution, request, resourceKeys } = call;
  // This one timestamp goes into the leases' check, the record and the settlement, so all three
  // agree on the time.
  const { timestamp, binding, approvalId } = requireRight(parts, call, effect, afterReading);
  // Whatever change() returns besides the result, such as the gate id or the ids of a node and a
  // revision, goes straight into the inserted row.
  const { result, ...traces } = effect.change();
  const record = createToolEffectRecord(execution, { requestJson: canonicalToolJson(request), result, timestamp });
  parts.effects.insert({ ...record, ...traces, approvalId });
  return settleToolEffect(parts, {
    subject,
    execution,
    binding,
    agentToolCallId: binding.projectedAgentToolCallId,
    resourceKeys,
    result,
    timestamp,
    itemDetail: effect.itemDetail,
    toolCallDetail: effect.toolCallDetail,
    eventPayload: { source: 'asset_effect_broker', operation: effect.operation },
    approval: approvalId === undefined ? { approvalIdMustBeNull: true } : { approvalId },
    finishTask: (durableTaskId, time) => parts.atomicEffects.updateRunAfterStep(durableTaskId, time),
  });
}

const beforeReading = {
  itemLease: 'Durable Task Scheduler lease expired during Asset effect execution',
  activeTask: 'Asset effect Durable Task was cancelled or became invalid',
  resourceLeases: 'Asset effect is missing a valid global resource lease',
  binding: 'Asset effect parent Agent Run, binding, or projection is invalid',
};
/**
 * After the reading, a lost item lease, an inactive task and an invalid binding share one message;
 * the resource leases keep their own.
 */
const lostSince = 'Durable Task Scheduler or parent fence became invalid after Asset effect content verification';
const afterReading: typeof beforeReading = {
  itemLease: lostSince,
  activeTask: lostSince,
  resourceLeases: 'Global resource lease expired after Asset effect content verification',
  binding: lostSince,
};

/**
 * Runs inside a unit of work at each of its three calls and throws at the first check that fails:
 * receipt, then leases, task and binding, then topology, and the effect's own right last.
 */
function requireRight(
  parts: VersionEffectParts,
  { execution, resourceKeys }: VersionEffectCall,
  effect: VersionEffect,
  messages: typeof beforeReading,
) {
  const { effectGuards, fences, atomicEffects } = parts;
  effectGuards.requireRunningReceipt(execution, 'Asset effect Receipt identity, manifest, or fence is invalid');
  const timestamp = Date.now();
  const { binding: expected } = effect;
  const binding = fenceToolEffect(parts, { execution, resourceKeys, timestamp, binding: expected, messages });
  atomicEffects.assertTaskTopology(fences.countItems(execution.durableTaskId));
  // An effect that returns an empty object leaves approvalId undefined, and the settlement then
  // demands that no approval is present.
  return { timestamp, binding, ...effect.requireRight() };
}

/** The version must have a file that holds what was verified. */
async function requireSoundReplica(
  { assetFabric }: VersionEffectParts,
  { execution: { sessionId }, request: { versionId } }: VersionEffectCall,
): Promise<void> {
  if (assetFabric.listAvailableReplicas(sessionId, versionId).length === 0) {
    throw new Error('Asset effect is missing an available immutable replica');
  }
  // The version is looked up inside the try as well, so a failed lookup gets the same message; the
  // first error stays reachable as the cause.
  try {
    await resolveInspectableReplica(assetFabric, sessionId, assetFabric.getVersion(sessionId, versionId));
  } catch (cause) {
    throw new Error('Asset effect replica does not match the verified version', { cause });
  }
}
