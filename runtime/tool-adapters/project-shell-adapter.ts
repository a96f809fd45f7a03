/*
 * Offers the agent a shell for its project and turns the end of a command into a tool result. The
 * adapter states what a command needs, and the effect handler runs it in the folder of the session
 * with write access. Its outcome then goes through outputOfSuccess, which returns a result only
 * for success and throws for the rest. What is common to shell tools, such as building the adapter
 * and the handler, comes from the shell command module.
 */
import type { ConversationCopy } from '../../shared/copy/persisted-conversation-copy.js';
import { DomainError } from '../kernel/domain-error.js';
import type { ProjectShellOutcome } from '../project-tools/project-shell.js';
import type { ToolReceiptSQLite } from '../tool-runtime/receipt-sqlite.js';
import type { ToolAdapter, ToolDefinition } from '../tool-runtime/tool-adapter.js';
import type { ToolEffectHandler } from '../tool-runtime/tool-effects.js';
import { durableTool } from './durable-tool.js';
import {
  boundedShellOutput,
  normalizeProjectShellInput,
  PROJECT_SHELL_AGENT_TOOL_NAME,
  PROJECT_SHELL_CAPABILITY,
  PROJECT_SHELL_ITEM_ID,
  shellToolDefinition,
} from './project-shell-contract.js';
import {
  createShellCommandAdapter,
  createShellEffectHandler,
  type ShellAdapterParts,
} from './shell-command-adapter.js';

export const PROJECT_SHELL_ADAPTER_ID = 'builtin.project-shell.exec';
export const PROJECT_SHELL_ADAPTER_VERSION = '1';
export const PROJECT_SHELL_PROCESS_CLASS = 'builtin.project-shell.command-v1';

const label = 'Project Shell';

/**
 * The 120 seconds in the description are plain text. The limit that is enforced comes from
 * projectShellLimits, so the two must be changed together.
 */
export const projectShellToolDefinition: ToolDefinition = shellToolDefinition({
  capability: PROJECT_SHELL_CAPABILITY,
  name: PROJECT_SHELL_AGENT_TOOL_NAME,
  description:
    'Execute a command in the restricted Shell for the current Project. It may read and modify Project files and access the public internet. Local or private networks, Host paths outside the Project, credentials, automation, and system installers are denied by default. Commands may run for at most 120 seconds.',
  normalizeInput: normalizeProjectShellInput,
});

/** Commands in the folder of the agent, for which nobody is asked. */
export function createProjectShellAdapter(parts: ShellAdapterParts): ToolAdapter {
  return createShellCommandAdapter(parts, {
    capability: PROJECT_SHELL_CAPABILITY,
    adapterId: PROJECT_SHELL_ADAPTER_ID,
    adapterVersion: PROJECT_SHELL_ADAPTER_VERSION,
    processClass: PROJECT_SHELL_PROCESS_CLASS,
    progress: { percent: 20, text: 'durable.progress.projectShellRunning' },
    unavailable: 'Project Shell is unavailable',
    // The normalizer is called for its errors alone and its result is dropped: invalid input fails
    // here, before any requirement is stated. The empty lists mean that no resource is claimed and
    // no gate is asked for.
    requirements(_sessionId, input) {
      normalizeProjectShellInput(input);
      return { resourceKeys: [], requiredGates: [] };
    },
  });
}

export function createProjectShellEffectHandler(
  parts: ShellAdapterParts,
  receipts: ToolReceiptSQLite,
): ToolEffectHandler {
  const { projectShell, copy } = parts;
  return createShellEffectHandler(createProjectShellAdapter(parts), receipts, {
    processClass: PROJECT_SHELL_PROCESS_CLASS,
    grantError: 'Project Shell effect grant is invalid',
    eventType: 'project-shell.completed',
    async run({ request, sessionId, signal, onOutput }) {
      // The request is normalized again, which trims the command and fills in a missing timeout,
      // so the run does not depend on an earlier pass.
      const { command, timeoutMs } = normalizeProjectShellInput(request);
      // The folder follows from the session. The input has no field for it, so the model cannot
      // choose another one.
      const { id: cwdId } = projectShell.agentLocation(sessionId);
      const run = await projectShell.run({
        sessionId,
        command,
        cwdId,
        access: 'write',
        timeoutMs,
        signal,
        ...(onOutput && { onOutput }),
      });
      return outputOfSuccess(run, label, copy);
    },
  });
}

/** What the model reads of a command that failed is what the command has said. */
export function outputOfSuccess(run: ProjectShellOutcome, label: string, copy: ConversationCopy) {
  const { id: runId, status, exitCode } = run;
  const output = boundedShellOutput(run.output, copy);
  // Both conditions count, since a command can complete with a failing code. Completed with exit
  // code 1 and no output gives command_failed with the text "Project Shell completed"; with
  // output, that output becomes the message. A cancelled run gives operation_aborted.
  if (status === 'completed' && exitCode === 0) return { runId, status, exitCode, output };
  // The code keeps anybody from reading the words of a program as those of Ambrel.
  throw new DomainError(
    status === 'cancelled' ? 'operation_aborted' : 'command_failed',
    output || `${label} ${status}`,
  );
}

/**
 * One attempt only: a command may have changed files before it failed, and a second run would
 * repeat those changes.
 */
export const projectShellTool = durableTool({
  definition: projectShellToolDefinition,
  family: 'project-shell',
  label,
  itemId: PROJECT_SHELL_ITEM_ID,
  titleKey: 'durable.task.projectShell',
  retry: { maxAttempts: 1, backoffMs: 0 },
  stepKind: 'creative',
  recoveryDetailKey: 'durable.recovery.projectShell',
  isOnCanvas: false,
});
export const {
  createSpec: createProjectShellDurableTaskSpec,
  decodeInput: decodeProjectShellDurableTaskInput,
  taskId: projectShellDurableTaskId,
} = projectShellTool;
