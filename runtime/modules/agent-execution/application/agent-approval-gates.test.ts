/*
 * Puts a tool call on hold for approval, answers as the user, and then asks the gates whether the
 * call may go ahead. The shell and paid gates look for an approval by run, conversation, call id
 * and input; the gates for outgoing data start from the stored tool call, and the one for durable
 * tools from its task. A case typically starts from a question that would be granted and changes
 * one part of it. The exact messages matter, because they tell a missing approval from a wrong
 * route or a damaged record.
 */
import { describe, expect, it } from 'vitest';
import type { ApprovalRequest } from '../../../../shared/contracts/agent-execution.js';
import {
  ambrelOpenApiDestination,
  externalDataUsePolicyVersion as policyVersion,
  tovinGatewayDestination,
} from '../../../infrastructure/network/ambrel-market-routing.js';
import { openApproval } from '../../../testing/approval-fixture.js';
import type { ToolEffectExecution } from '../../../tool-runtime/tool-effects.js';
import type { ExternalDataUse } from '../domain/canonical-approval-grant.js';
import type { ApprovalDecisionInput } from './agent-approval-service.js';
import { approvalInputHash } from './approval-requests.js';

type Answer = ApprovalDecisionInput['decision'];

/**
 * Has no model, unlike the use below, so one approval can be tested with a route that is bound to
 * a model and one that is not.
 */
const generate: ExternalDataUse = {
  purpose: 'generate',
  destination: ambrelOpenApiDestination(),
  dataClass: 'confidential',
  policyVersion,
};
const verify: ExternalDataUse = {
  purpose: 'verify',
  destination: tovinGatewayDestination,
  dataClass: 'internal',
  model: 'eye-1',
  policyVersion,
};

/** The call "call" of a run, for which the user has answered. */
function openDecided(answer: Answer, request: Partial<ApprovalRequest>) {
  // The request is spread last, so that a case can replace the owner, as the one with `tool_loop`
  // does.
  const opened = openApproval({ executionOwner: 'durable_task', ...request });
  opened.pause();
  opened.decide(answer);
  const { runId: agentRunId, sessionId } = opened;
  return { ...opened, call: { agentRunId, sessionId, toolCallId: 'call' } };
}

/** Changes a decision as somebody would who can write to the database. */
function forgeDecision({ database }: ReturnType<typeof openDecided>, assignment: string): void {
  // The trigger stands in the way of changing a stored decision, so it is dropped first. The
  // update has no condition and relies on the case having made just one decision.
  database.exec(`
    DROP TRIGGER trg_agent_approval_decision_immutable;
    UPDATE agent_approval_decisions SET ${assignment};`);
}

describe('an elevated command', () => {
  const command = { command: 'git fetch', cwdId: 'session', elevation: { localNetwork: true } };
  const shell = { toolName: 'shell_exec', capability: 'system.shell.exec.elevated', input: command };
  const missing = 'Elevated Shell execution is missing user approval bound to the current command and permissions';

  // Either answer is enough for the command as it was shown. They part ways only when something
  // else is asked for, and the next case shows that the wider one does not stretch.
  it.each<Answer>(['allow_once', 'allow_session'])('may run as the user has seen it: %s', (answer) => {
    const { gates, call } = openDecided(answer, shell);
    expect(gates.requireShellElevationApproval({ ...call, input: command })).toEqual({
      approvalId: 'approval',
      inputHash: approvalInputHash(command),
    });
  });

  it('may not run otherwise', () => {
    const { gates, call } = openDecided('allow_session', shell);
    // Each entry spoils one part of a valid question: the first two change the input and so its
    // hash, the others the identity of the call. Even an answer for the whole session does not
    // cover the same command under another call id.
    for (const other of [
      { input: { ...command, command: 'git push' } },
      { input: { ...command, elevation: { localNetwork: true, hostWritePaths: ['/'] } } },
      { input: command, toolCallId: 'another' },
      { input: command, agentRunId: 'another' },
      { input: command, sessionId: 'another' },
    ]) {
      expect(() => gates.requireShellElevationApproval({ ...call, ...other })).toThrow(missing);
    }
    // An approval for the shell is no approval to pay. The mode is set to `execute` because the
    // paid gate turns down other modes with a different message, which would hide this check.
    expect(() => gates.requirePiAmbrelCliApproval({ ...call, input: { ...command, mode: 'execute' } })).toThrow(
      'Ambrel paid execution is missing user approval',
    );
  });

  // The members are laid over the shell request, so the last two rows are allowed by the user and
  // still refused: the first for its owner, the second for the data use it carries.
  it.each([
    ['refused', 'deny', {}],
    ['carried out by the tool loop', 'allow_once', { executionOwner: 'tool_loop' }],
    ['that also sends data away', 'allow_once', { externalDataUse: [generate] }],
  ] as const)('%s is not approved', (_case, answer, members) => {
    const { gates, call } = openDecided(answer, { ...shell, ...members } as Partial<ApprovalRequest>);
    expect(() => gates.requireShellElevationApproval({ ...call, input: command })).toThrow(missing);
  });

  it('is refused on a forged record', () => {
    const decided = openDecided('allow_once', { ...shell, externalDataUse: [generate] });
    // Emptying the grant removes the data use for which the case above is refused, so the row
    // would pass for a plain approval. The gate has to report the damage instead of accepting what
    // the column now says.
    forgeDecision(decided, "grant_json = '[]'");
    expect(() => decided.gates.requireShellElevationApproval({ ...decided.call, input: command })).toThrow(
      'Elevated Shell approval record is corrupted',
    );
  });
});

describe('a paid generation', () => {
  const input = { mode: 'execute', arguments: ['image', 'a cat'] };
  const cli = { toolName: 'ambrel_cli', capability: 'ambrel.cli.execute', input, externalDataUse: [generate] };

  it('may be submitted with the very input, and says for how long it was allowed', () => {
    const { gates, call } = openDecided('allow_session', cli);
    // Unlike the shell gate, this one also returns the scope: `allow_session` comes back as
    // `session`.
    expect(gates.requirePiAmbrelCliApproval({ ...call, input })).toEqual({
      approvalId: 'approval',
      inputHash: approvalInputHash(input),
      approvalScope: 'session',
    });
    expect(() => gates.requirePiAmbrelCliApproval({ ...call, input: { ...input, arguments: ['video'] } })).toThrow(
      'Ambrel paid execution is missing user approval bound to the current input',
    );
    // This input differs from the approved one too, yet the message is about the mode. The mode is
    // therefore judged before the approval is looked up.
    expect(() => gates.requirePiAmbrelCliApproval({ ...call, input: { ...input, mode: 'status' } })).toThrow(
      'Ambrel paid approval can authorize only execute mode',
    );
  });

  it('needs a user who knew where the data goes', () => {
    // Input and answer are in order here. The request just listed no data use, so the user never
    // agreed to a destination, and the gate says so in a message of its own.
    const { gates, call } = openDecided('allow_once', { ...cli, externalDataUse: [] });
    expect(() => gates.requirePiAmbrelCliApproval({ ...call, input })).toThrow(
      'Ambrel paid-execution approval does not cover the current external-data use',
    );
  });
});

describe('data that leaves the machine', () => {
  function openGeneration(answer: Answer = 'allow_once') {
    // One answer covers both uses. These gates take the id that `pause` returns for the stored
    // call, not the call id "call" used above.
    const opened = openApproval({ capability: 'image.generate', externalDataUse: [generate, verify] });
    const agentToolCallId = opened.pause()!;
    opened.decide(answer);
    return { ...opened, step: { agentRunId: opened.runId, agentToolCallId } };
  }

  it('goes only where the user has allowed it', () => {
    const { gates, step } = openGeneration();
    const { purpose, destination } = generate;
    // The strict comparison also fails on a `model` member that is present but undefined, so a
    // route without a model has to come back without that member.
    expect(gates.requireExternalDataApproval({ ...step, purpose, destination })).toStrictEqual({
      approvalId: 'approval',
      ...generate,
    });
    // The caller names provider and model; the destination is worked out from them, and data class
    // and policy version come from what was approved.
    expect(gates.requireExternalMultimodalApproval({ ...step, provider: 'tovin', model: 'eye-1' })).toStrictEqual({
      approvalId: 'approval',
      provider: 'tovin',
      model: 'eye-1',
      destination: tovinGatewayDestination,
      dataClass: 'internal',
      policyVersion,
    });
    // A known provider with another model is a proper route that nobody approved. An unknown
    // provider or destination is no route at all, hence the different message below.
    expect(() => gates.requireExternalMultimodalApproval({ ...step, provider: 'tovin', model: 'eye-2' })).toThrow(
      'Artifact is not approved for the current external-data route',
    );
    expect(() => gates.requireExternalMultimodalApproval({ ...step, provider: 'other', model: 'eye-1' })).toThrow(
      'External multimodal Verifier route is invalid',
    );
    expect(() => gates.requireExternalDataApproval({ ...step, purpose, destination: 'elsewhere' })).toThrow(
      'External-data-use route is invalid',
    );
  });

  // The third column is run after the answer and alters the stored call, not the approval, so the
  // two no longer agree. `SELECT 1` changes nothing, which leaves the refusal as the sole reason
  // in the first row.
  it.each([
    ['a refusal', 'deny', 'SELECT 1'],
    ['another input', 'allow_once', "UPDATE agent_tool_calls SET input_json = '{}'"],
    ['another capability', 'allow_once', "UPDATE agent_tool_calls SET tool_name = 'video.generate'"],
    ['no input', 'allow_once', 'UPDATE agent_tool_calls SET input_json = NULL'],
  ] as const)('stays after %s', (_case, answer, change) => {
    const { gates, step, database } = openGeneration(answer);
    database.exec(change);
    expect(() => gates.requireExternalMultimodalApproval({ ...step, provider: 'tovin', model: 'eye-1' })).toThrow(
      'Artifact is missing external-data approval bound to the current Tool input',
    );
  });
});

describe('any other tool that needs approval', () => {
  const input = { action: 'click', target: 'Buy' };

  async function openBrowserCall(answer: Answer) {
    const decided = openDecided(answer, { toolName: 'browser', capability: 'browser.interact', input });
    // This gate knows a call by its durable task and item, so the call has to be bound to a task
    // before it can be asked about.
    const { durableTaskId, itemId, capability } = await decided.bindTask(decided.runId, 'call', {
      capability: 'browser.interact',
      modelToolName: 'browser',
    });
    // The gate is handed the hash and not the input, so it must be computed the same way as for
    // the approval.
    const inputHash = approvalInputHash(input);
    const execution = { durableTaskId, itemId, sessionId: decided.sessionId, capability, inputHash };
    const require = (members: Partial<ToolEffectExecution> = {}) =>
      decided.gates.requireDurableToolApproval({ ...execution, ...members } as ToolEffectExecution);
    return { ...decided, require };
  }

  it('acts on the input that the user has seen', async () => {
    const { require } = await openBrowserCall('allow_once');
    expect(require()).toEqual({ approvalId: 'approval' });
    for (const other of [
      { inputHash: approvalInputHash({ ...input, target: 'Delete' }) },
      { capability: 'skill.script.execute' },
      { sessionId: 'another' },
      { durableTaskId: 'another' },
    ]) {
      // Matches a part of the message, because its beginning names the capability, and one of the
      // entries changes that.
      expect(() => require(other)).toThrow('is missing user approval bound to the current input');
    }
  });

  it('does not act after a refusal, or on a forged record', async () => {
    const refused = await openBrowserCall('deny');
    expect(refused.require).toThrow('Tool browser.interact is missing user approval bound to the current input');
    // Turns the stored refusal into a yes whose hash cannot fit the grant. The message changes
    // from missing to corrupted, so the flag alone does not open the gate.
    forgeDecision(refused, "approved = 1, grant_hash = 'x'");
    expect(refused.require).toThrow('Approval record of Tool browser.interact is corrupted');
  });
});
