/*
 * Runs shell commands that ask for additional access, each tied to the user's approval of one tool
 * call. What the model sends is normalized without an approval; `createSpec` then adds the
 * identity of the call, and from there on the stored input carries both. The adapter turns that
 * input into a resource key and asks for the `user.approval` gate, while the effect handler has
 * the approval checked against the exact request before the command starts. Both take the approval
 * off again, so that the request alone is hashed, checked and run.
 */
import { hashToolJson, type JsonRecord } from '../kernel/tool-json.js';
import type { AgentApprovalGates } from '../modules/agent-execution/application/agent-approval-gates.js';
import {
  normalizeShellElevationRequest,
  type ShellElevationRequest,
} from '../project-tools/project-shell-elevation.js';
import type { ToolCallIdentity } from '../tool-runtime/bound-tool.js';
import type { ToolReceiptSQLite } from '../tool-runtime/receipt-sqlite.js';
import type { ToolAdapter, ToolDefinition } from '../tool-runtime/tool-adapter.js';
import type { ToolEffectHandler } from '../tool-runtime/tool-effects.js';
import { objectInput } from './adapter-shape.js';
import { type DurableTool, durableTool } from './durable-tool.js';
import { outputOfSuccess } from './project-shell-adapter.js';
import {
  closedInput,
  normalizeProjectShellInput,
  type ProjectShellInput,
  shellToolDefinition,
} from './project-shell-contract.js';
import {
  createShellCommandAdapter,
  createShellEffectHandler,
  type ShellAdapterParts,
} from './shell-command-adapter.js';

export const ELEVATED_PROJECT_SHELL_CAPABILITY = 'system.shell.exec.elevated';
export const ELEVATED_PROJECT_SHELL_AGENT_TOOL_NAME = 'shell_exec';
export const ELEVATED_PROJECT_SHELL_ITEM_ID = 'execute';
export const ELEVATED_PROJECT_SHELL_SPEC_VERSION = 1;
export const ELEVATED_PROJECT_SHELL_ADAPTER_ID = 'builtin.project-shell.elevated-exec';
export const ELEVATED_PROJECT_SHELL_ADAPTER_VERSION = '1';
/**
 * Goes to both the adapter and the effect handler, which have to name the same class.
 */
export const ELEVATED_PROJECT_SHELL_PROCESS_CLASS = 'builtin.project-shell.elevated-command-v1';

/** What the user sees and allows: the command with everything that it may do. */
export type ElevatedProjectShellRequest = ProjectShellInput & {
  /**
   * Has to equal the working directory id that the adapter is given when it states its
   * requirements; otherwise the request is refused.
   */
  cwdId: string;
  access: 'write';
  elevation: JsonRecord<ShellElevationRequest>;
};
/** The request, with the call whose approval lets it run. */
type ElevatedExecutionInput = ElevatedProjectShellRequest & { approval: JsonRecord<ToolCallIdentity> };

const label = 'Elevated Project Shell';
/**
 * Shared by the normalizer and the schema shown to the model, so that the two limits cannot drift
 * apart.
 */
const maxLocationIdLength = 128;

/**
 * Checks the part that the user decides on. `approval` is not among the known fields, so callers
 * that hold one take it off first. Command and timeout go through the rules of the ordinary
 * project shell; the other three have rules of their own here.
 */
export function normalizeElevatedProjectShellRequest(value: unknown): ElevatedProjectShellRequest {
  const fields = ['command', 'cwdId', 'access', 'timeoutMs', 'elevation'];
  const { cwdId, access, ...input } = closedInput(value, ELEVATED_PROJECT_SHELL_CAPABILITY, fields);
  const { command, timeoutMs } = normalizeProjectShellInput({ command: input.command, timeoutMs: input.timeoutMs });
  // The length is taken before trimming: 128 characters and a trailing space make 129 and are
  // refused, although the trimmed id would fit.
  if (typeof cwdId !== 'string' || !cwdId.trim() || cwdId.length > maxLocationIdLength || cwdId.includes('\0')) {
    throw new Error('Elevated Project Shell cwdId is invalid');
  }
  // There is no default: a request without `access` fails here too, so write access is spelled out
  // in what the user sees.
  if (access !== 'write') throw new Error('Elevated Project Shell only accepts explicit write access');
  const elevation = normalizeShellElevationRequest(input.elevation);
  // A request without an elevation has no place under this capability, whose point is the
  // additional access.
  if (!elevation) throw new Error('Elevated Project Shell is missing its additional capability declaration');
  return { command, timeoutMs, cwdId: cwdId.trim(), access, elevation: { ...elevation } };
}

/**
 * Splits the approval from the request, since the request normalizer does not know that field, and
 * joins them again once both hold. The approval is rebuilt from its two ids, which drops other
 * members. The ids are kept as they came, spaces included; they only may not be blank.
 */
function normalizeExecutionInput(value: unknown): ElevatedExecutionInput {
  const { approval, ...request } = objectInput(value, `${ELEVATED_PROJECT_SHELL_CAPABILITY} execution`);
  const { agentRunId, toolCallId } = objectInput(approval, 'Elevated Project Shell approval');
  if (!isText(agentRunId) || !isText(toolCallId)) {
    throw new Error('Elevated Project Shell approval identity is invalid');
  }
  return { ...normalizeElevatedProjectShellRequest(request), approval: { agentRunId, toolCallId } };
}

const isText = (value: unknown): value is string => typeof value === 'string' && value.trim() !== '';

/**
 * Normalizes with the approval included, because this is the form in which a task stores its
 * input. The model's own call has no approval and is checked by `normalizeCall` of the task below.
 */
export const elevatedProjectShellToolDefinition: ToolDefinition = shellToolDefinition({
  capability: ELEVATED_PROJECT_SHELL_CAPABILITY,
  name: ELEVATED_PROJECT_SHELL_AGENT_TOOL_NAME,
  description:
    'Execute a Shell command that the user approved exactly. Additional access is limited to the local-network, Host-path, or application-automation boundaries fixed in that approval.',
  properties: {
    cwdId: { type: 'string', minLength: 1, maxLength: maxLocationIdLength },
    access: { type: 'string', enum: ['write'] },
    elevation: { type: 'object' },
  },
  normalizeInput: normalizeExecutionInput,
});

/** Commands for which the user has been asked. */
export function createElevatedProjectShellAdapter(parts: ShellAdapterParts): ToolAdapter {
  return createShellCommandAdapter(parts, {
    capability: ELEVATED_PROJECT_SHELL_CAPABILITY,
    adapterId: ELEVATED_PROJECT_SHELL_ADAPTER_ID,
    adapterVersion: ELEVATED_PROJECT_SHELL_ADAPTER_VERSION,
    processClass: ELEVATED_PROJECT_SHELL_PROCESS_CLASS,
    progress: { percent: 30, text: 'durable.progress.authorizedProjectShellRunning' },
    unavailable: 'Elevated Project Shell is unavailable',
    // The key comes from the session and the request without its approval: the same command with
    // the same timeout, directory and elevation gives the same key in two calls, while a change to
    // one of these enters the hash.
    requirements(sessionId, input, cwdId) {
      const { approval: _, ...request } = normalizeExecutionInput(input);
      // The directory was fixed when the user was asked. If the policy names another one by now,
      // the command must not run there.
      if (request.cwdId !== cwdId) {
        throw new Error('Elevated Project Shell cwd does not match the current Agent workspace policy');
      }
      const grant = hashToolJson('ambrel.project-shell-elevation-resource.v1', { sessionId, request });
      return { resourceKeys: [`shell-elevation:${grant}:grant`], requiredGates: ['user.approval'] };
    },
  });
}

export function createElevatedProjectShellEffectHandler(
  parts: ShellAdapterParts & { approvals: Pick<AgentApprovalGates, 'requireShellElevationApproval'> },
  receipts: ToolReceiptSQLite,
): ToolEffectHandler {
  const { projectShell, approvals, copy } = parts;
  return createShellEffectHandler(createElevatedProjectShellAdapter(parts), receipts, {
    processClass: ELEVATED_PROJECT_SHELL_PROCESS_CLASS,
    grantError: 'Elevated Project Shell effect grant is invalid',
    eventType: 'project-shell.elevated-completed',
    // Normalizes the stored request again, then checks, then runs. The check has to stay before
    // `projectShell.run`, as a command cannot be taken back once it has started. Its result is not
    // used here, so only an exception holds the command back.
    async run(execution) {
      const { sessionId, signal, onOutput } = execution;
      const { approval, ...request } = normalizeExecutionInput(execution.request);
      // The same object goes to the check and to the run, so that both speak of one call and one
      // request.
      const elevationApproval = { ...approval, input: request };
      approvals.requireShellElevationApproval({ ...elevationApproval, sessionId });
      const { command, cwdId, access, timeoutMs, elevation } = request;
      const run = await projectShell.run({
        sessionId,
        command,
        cwdId,
        access,
        timeoutMs,
        elevation,
        elevationApproval,
        signal,
        ...(onOutput && { onOutput }),
      });
      return outputOfSuccess(run, label, copy);
    },
  });
}

/**
 * One attempt and no wait: a command that failed halfway may already have changed something, and a
 * second run would do that again.
 */
const task = durableTool({
  definition: elevatedProjectShellToolDefinition,
  family: 'elevated-project-shell',
  label,
  itemId: ELEVATED_PROJECT_SHELL_ITEM_ID,
  titleKey: 'durable.task.authorizedProjectShell',
  retry: { maxAttempts: 1, backoffMs: 0 },
  stepKind: 'creative',
  recoveryDetailKey: 'durable.recovery.authorizedShell',
  isOnCanvas: false,
  normalizeCall: normalizeElevatedProjectShellRequest,
});

/**
 * Keeps `decodeInput` and `taskId` of the task and replaces `createSpec`, the one place where an
 * approval enters the input.
 */
export const elevatedProjectShellTool: DurableTool = {
  ...task,
  createSpec(sessionId, input, copy, identity) {
    // Whatever the model says of an approval does not count.
    const { approval: _, ...request } = objectInput(input, ELEVATED_PROJECT_SHELL_CAPABILITY);
    // Without an identity the approval is `undefined`; the normalizer of the definition then
    // throws, so no spec comes about for a call that nobody can name.
    const approval = identity && { agentRunId: identity.agentRunId, toolCallId: identity.toolCallId };
    return task.createSpec(sessionId, { ...request, approval }, copy);
  },
};
/**
 * Taken from the finished tool and not from `task`, whose `createSpec` would accept an approval
 * found in the input. They use no `this` and so work on their own.
 */
export const {
  createSpec: createElevatedProjectShellDurableTaskSpec,
  decodeInput: decodeElevatedProjectShellDurableTaskInput,
  taskId: elevatedProjectShellDurableTaskId,
} = elevatedProjectShellTool;
