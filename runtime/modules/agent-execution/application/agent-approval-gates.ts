import {
  ambrelOpenApiDestination,
  externalDataUsePolicyVersion,
  tovinGatewayDestination,
} from '../../../infrastructure/network/ambrel-market-routing.js';
import type { ToolEffectExecution } from '../../../tool-runtime/tool-effects.js';
import type { DurableTaskFenceRepository } from '../../durable-task/durable-task-fence-repository.js';
import { approvalGrantHash, canonicalApprovalGrant, type ExternalDataUse } from '../domain/canonical-approval-grant.js';
import type {
  AgentApprovalRepository,
  ApprovalDecisionKey,
  ApprovalDecisionRecord,
  ExternalDataApprovalRow,
} from '../ports/agent-approval-repository.js';
import { approvalInputHash } from './approval-requests.js';

export interface ExternalDataRoute {
  agentRunId: string;
  /** The id of the step, not the model's own id of the call. */
  agentToolCallId: string;
  purpose: ExternalDataUse['purpose'];
  destination: string;
  /** Everywhere but for generations. */
  model?: string;
}

export interface ExternalDataApproval {
  approvalId: string;
  purpose: ExternalDataUse['purpose'];
  destination: string;
  model?: string;
  dataClass: ExternalDataUse['dataClass'];
  policyVersion: ExternalDataUse['policyVersion'];
}

/** A call of the model with the input that it is about to use. */
export interface ToolInputApproval {
  agentRunId: string;
  sessionId: string;
  toolCallId: string;
  input: unknown;
}

/**
 * What acts on an approval asks here immediately before it acts. The answer comes from the stored decision alone: another
 * input, tool or route than the user has seen is refused. Every gate throws or gives the approval.
 */
export class AgentApprovalGates {
  readonly #approvals: AgentApprovalRepository;
  readonly #bindings: Pick<DurableTaskFenceRepository, 'getBinding'>;

  constructor(parts: {
    approvals: AgentApprovalRepository;
    bindings: Pick<DurableTaskFenceRepository, 'getBinding'>;
  }) {
    this.#approvals = parts.approvals;
    this.#bindings = parts.bindings;
  }

  /** Call it before data leaves the machine. */
  requireExternalDataApproval(route: ExternalDataRoute): ExternalDataApproval {
    const { agentRunId, agentToolCallId, purpose, destination, model } = route;
    if (!isKnownRoute(route)) throw new Error('External-data-use route is invalid');
    const decision = this.#approvals.findExternalDataApproval(agentRunId, agentToolCallId);
    if (!decision || !coversStep(decision, agentRunId)) {
      throw new Error('Artifact is missing external-data approval bound to the current Tool input');
    }
    if (!isIntact(decision)) throw new Error('Artifact external-verification approval is corrupted');
    const use = (JSON.parse(decision.grantJson) as ExternalDataUse[]).find(
      (approved) =>
        approved.purpose === purpose &&
        approved.destination === destination &&
        (purpose === 'generate' || approved.model === model) &&
        approved.policyVersion === externalDataUsePolicyVersion,
    );
    if (!use) throw new Error('Artifact is not approved for the current external-data route');
    return {
      approvalId: decision.approvalId,
      purpose,
      destination,
      ...(model !== undefined && { model }),
      dataClass: use.dataClass,
      policyVersion: use.policyVersion,
    };
  }

  /** Call it before a model of the gateway looks at an artifact. */
  requireExternalMultimodalApproval({
    provider,
    model,
    ...step
  }: Pick<ExternalDataRoute, 'agentRunId' | 'agentToolCallId'> & { provider: string; model: string }) {
    if (provider !== 'tovin') throw new Error('External multimodal Verifier route is invalid');
    const { approvalId, destination, dataClass, policyVersion } = this.requireExternalDataApproval({
      ...step,
      purpose: 'verify',
      destination: tovinGatewayDestination,
      model,
    });
    return { approvalId, provider, model, destination, dataClass, policyVersion };
  }

  requireShellElevationApproval(call: ToolInputApproval): { approvalId: string; inputHash: string } {
    const key = decisionKey(call, 'shell_exec', 'system.shell.exec.elevated');
    const { approvalId } = this.#requireDecision(key, {
      missing: 'Elevated Shell execution is missing user approval bound to the current command and permissions',
      corrupted: 'Elevated Shell approval record is corrupted',
    });
    return { approvalId, inputHash: key.inputHash };
  }

  requirePiAmbrelCliApproval(
    call: ToolInputApproval,
  ): Pick<ApprovalDecisionRecord & ApprovalDecisionKey, 'approvalId' | 'inputHash' | 'approvalScope'> {
    if ((call.input as { mode?: unknown } | null)?.mode !== 'execute') {
      throw new Error('Ambrel paid approval can authorize only execute mode');
    }
    const key = decisionKey(call, 'ambrel_cli', 'ambrel.cli.execute');
    const { approvalId, approvalScope } = this.#requireDecision(key, {
      missing: 'Ambrel paid execution is missing user approval bound to the current input',
      corrupted: 'Ambrel paid-execution approval record is corrupted',
      grantJson: paidGenerationGrant(),
      otherGrant: 'Ambrel paid-execution approval does not cover the current external-data use',
    });
    return { approvalId, inputHash: key.inputHash, approvalScope };
  }

  /** Serves every other tool whose plan names the gate `user.approval`. */
  requireDurableToolApproval(
    execution: Omit<ToolEffectExecution, 'effectId'>,
    missing = `Tool ${execution.capability} is missing user approval bound to the current input`,
  ): { approvalId: string } {
    const { durableTaskId, itemId, sessionId, capability, inputHash } = execution;
    const binding = this.#bindings.getBinding(durableTaskId, itemId);
    if (!binding) throw new Error(missing);
    const { agentRunId: runId, toolCallId, modelToolName } = binding;
    const { approvalId } = this.#requireDecision(
      { runId, sessionId, toolCallId, modelToolName, capability, inputHash },
      { missing, corrupted: `Approval record of Tool ${capability} is corrupted` },
    );
    return { approvalId };
  }

  /** An approval of a durable task. Unless a grant is named, it must not let any data leave the machine. */
  #requireDecision(
    key: ApprovalDecisionKey,
    expected: { missing: string; corrupted: string; grantJson?: string; otherGrant?: string },
  ): ApprovalDecisionRecord {
    const { missing, corrupted, grantJson = '[]', otherGrant = missing } = expected;
    const decision = this.#approvals.findDecision(key);
    if (!decision?.approved || decision.executionOwner !== 'durable_task') throw new Error(missing);
    if (!isIntact(decision)) throw new Error(corrupted);
    if (decision.grantJson !== grantJson) throw new Error(otherGrant);
    return decision;
  }
}

function decisionKey(
  { agentRunId: runId, sessionId, toolCallId, input }: ToolInputApproval,
  modelToolName: string,
  capability: string,
): ApprovalDecisionKey {
  return { runId, sessionId, toolCallId, modelToolName, capability, inputHash: approvalInputHash(input) };
}

/** What a paid generation may send, and where to in the market that is set now. */
function paidGenerationGrant(): string {
  const use: ExternalDataUse = {
    purpose: 'generate',
    destination: ambrelOpenApiDestination(),
    dataClass: 'confidential',
    policyVersion: externalDataUsePolicyVersion,
  };
  return canonicalApprovalGrant({ externalDataUse: [use] });
}

function isKnownRoute({ purpose, destination, model }: ExternalDataRoute): boolean {
  if (purpose === 'generate') return destination === ambrelOpenApiDestination();
  return destination === tovinGatewayDestination && !!model?.trim();
}

/** The decision is on this very step, with the input that the step still has. */
function coversStep({ step, ...decision }: ExternalDataApprovalRow, agentRunId: string): boolean {
  return (
    decision.approved &&
    step.runId === agentRunId &&
    step.sessionId === decision.sessionId &&
    step.toolName === decision.capability &&
    decision.modelToolName !== '' &&
    step.inputJson !== undefined &&
    approvalInputHash(JSON.parse(step.inputJson)) === decision.inputHash
  );
}

function isIntact({ grantJson, grantHash }: ApprovalDecisionRecord): boolean {
  return approvalGrantHash(grantJson) === grantHash;
}
