import type { ArtifactItem } from '../../../shared/contracts/assets.js';
import { canonicalToolJson, hashToolJson, type ToolJson } from '../../kernel/tool-json.js';
import {
  type AtomicEffectParts,
  assertStoredToolEffect,
  createToolEffectRecord,
  fenceToolEffect,
  settleToolEffect,
  storedToolEffectOutcome,
} from '../../tool-runtime/atomic-tool-effect.js';
import type { DurableTaskAtomicEffectService } from '../../tool-runtime/durable-task-atomic-effect-service.js';
import type { ToolEffectExecution, ToolOutcome } from '../../tool-runtime/tool-effects.js';
import type { ArtifactObjectManifestService } from '../artifact-store/artifact-object-manifest-service.js';
import type { ArtifactVerificationGate } from '../artifact-verification/artifact-verification.js';
import type { SQLiteAssetToolEffectRepository } from './sqlite-asset-tool-effect-repository.js';

type FileIdentity = Pick<ArtifactItem, 'id' | 'size' | 'contentHash'>;

/** A file that a call has made, and for whom. */
export interface MadeArtifact<Input extends ToolJson = ToolJson, Artifact extends FileIdentity = FileIdentity> {
  execution: ToolEffectExecution;
  /** Normalised. */
  input: Input;
  artifact: Artifact;
  /** The execution under which the file was written. */
  artifactExecutionId: string;
  verification: ArtifactVerificationGate;
  agentRunId: string;
  agentToolCallId: string;
}

/** A tool that makes one file for each call. */
export interface ArtifactTool {
  /** Begins its messages. */
  subject: string;
  modelToolName: string;
  kind: 'image' | 'html';
}

export interface ArtifactEffectEnd {
  result: ToolJson;
  /** The id of what proves that the file is sound. */
  verificationGateId: string;
  itemDetail: string;
  toolCallDetail: string;
}

export interface ArtifactEffectParts extends AtomicEffectParts {
  effects: SQLiteAssetToolEffectRepository;
  atomicEffects: DurableTaskAtomicEffectService;
  objectManifests: ArtifactObjectManifestService;
}

/** Lets each call of a tool that makes a file have its effect once. */
export class ArtifactEffectService {
  readonly #parts: ArtifactEffectParts;

  constructor(parts: ArtifactEffectParts) {
    this.#parts = parts;
  }

  /** The outcome of an earlier attempt, if it got that far. */
  find({ subject }: ArtifactTool, execution: ToolEffectExecution, input: ToolJson): ToolOutcome | undefined {
    const { effects, ledger } = this.#parts;
    if (hashToolJson('ambrel.tool-input.v1', input) !== execution.inputHash) {
      throw new Error(`${subject} request does not match the frozen Tool inputHash`);
    }
    const stored = effects.find(execution.effectId);
    if (!stored) return undefined;
    const effect = `${subject} effect`;
    assertStoredToolEffect(stored, execution, { subject: effect, requestJson: canonicalToolJson(input) });
    return storedToolEffectOutcome(ledger, stored, { subject: effect, approvalId: null });
  }

  /**
   * Completes the call. Comes last in the transaction that gives the file its place: if the call has lost its right
   * meanwhile, this throws and nothing of that remains.
   */
  settle({ subject, modelToolName, kind }: ArtifactTool, made: MadeArtifact, end: ArtifactEffectEnd): ToolOutcome {
    const { effects, effectGuards, fences, atomicEffects, objectManifests } = this.#parts;
    const { execution, input, artifact, agentRunId, agentToolCallId } = made;
    const { durableTaskId, sessionId, effectId } = execution;
    const { manifest } = effectGuards.requireRunningReceipt(
      execution,
      `${subject} Receipt identity, manifest, or fence is invalid`,
    );
    const { resourceKeys } = manifest;
    const timestamp = Date.now();
    const binding = fenceToolEffect(this.#parts, {
      execution,
      resourceKeys,
      timestamp,
      binding: {
        modelToolName,
        stepKind: 'creative',
        agentRunId,
        projectedAgentToolCallId: agentToolCallId,
      },
      messages: {
        itemLease: `${subject} Durable Task Scheduler lease or Run is invalid`,
        activeTask: `${subject} Durable Task Scheduler lease or Run is invalid`,
        resourceLeases: `${subject} is missing a valid global resource lease`,
        binding: `${subject} parent Agent Run, binding, or projection is invalid`,
      },
    });
    atomicEffects.assertTaskTopology(fences.countItems(durableTaskId));
    objectManifests.commit(made.artifactExecutionId, {
      sessionId,
      agentToolCallId,
      items: [artifact],
      consumerKind: 'tool_asset_effect',
      consumerId: effectId,
    });
    const { result, verificationGateId } = end;
    const record = createToolEffectRecord(execution, { requestJson: canonicalToolJson(input), result, timestamp });
    effects.insert({ ...record, verificationGateId });
    return settleToolEffect(this.#parts, {
      subject,
      execution,
      binding,
      agentToolCallId,
      resourceKeys,
      result,
      timestamp,
      itemDetail: end.itemDetail,
      toolCallDetail: end.toolCallDetail,
      eventPayload: { source: 'artifact_publish_broker', kind },
      approval: { approvalIdMustBeNull: true },
      finishTask: (taskId, time) => atomicEffects.updateRunAfterStep(taskId, time),
    });
  }
}
