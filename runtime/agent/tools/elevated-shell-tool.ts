/*
 * Offers the model a shell command with additional permissions, which the user must approve. A
 * call goes through a fixed order: the permissions are normalized, the command is validated
 * against them, the user is asked, and then the command goes to the capability runtime. The
 * request for approval and the execution share the same input and tool call identity, so what is
 * run is what was asked about. A call that fails validation throws before the user sees anything.
 */
import { Type } from '@sinclair/typebox';
import type { AgentTool } from '../../../packages/agent-loop/index.js';
import {
  shellApprovalCommandPrefix,
  shellApprovalSessionGrant,
} from '../../modules/agent-execution/domain/shell-approval-policy.js';
import { programsOfCommand } from '../../project-tools/programs-of-command.js';
import { projectShellLimits, validateProjectShellCommand } from '../../project-tools/project-shell-command.js';
import {
  normalizeShellElevationRequest,
  type ShellElevationRequest,
  validateElevatedShellHostPathReferences,
} from '../../project-tools/project-shell-elevation.js';
import { showOutput } from '../../project-tools/show-output.js';
import {
  ELEVATED_PROJECT_SHELL_AGENT_TOOL_NAME,
  ELEVATED_PROJECT_SHELL_CAPABILITY,
  type ElevatedProjectShellRequest,
} from '../../tool-adapters/elevated-project-shell-adapter.js';
import { runApproved } from './approved-call.js';
import { closedObject, defineTool, listOf, textOf } from './define-tool.js';
import { jsonResult } from './json-result.js';
import type { PiRunContext } from './pi-run-context.js';

const { maxCommandLength, defaultTimeoutMs, maxTimeoutMs } = projectShellLimits;

/** `shell_exec`: one command that may do more than the others, after the user has seen it with all that it may do. */
export function createElevatedShellTool(context: PiRunContext): AgentTool {
  const { approvalRuntime, capabilityRuntime, projectShell, runId: agentRunId, sessionId, signal } = context;
  return defineTool({
    name: ELEVATED_PROJECT_SHELL_AGENT_TOOL_NAME,
    label: 'Elevated Shell',
    description:
      'Run one restricted command that really needs local or private networking, an exact Host path outside the Project, or on macOS the automation of a named application. The public internet is available in ordinary bash already. The Host shows the user the exact command and its permissions; approval for a conversation is offered only for safely parsed, harmless command prefixes with identical capabilities. Write the same canonical absolute Host path in the permissions and in the command: ~ and $HOME mean only the isolated session home. Any canonical absolute Host path may be requested, and stays inaccessible until the user approves it. Python finds modules of the Project only in folders that PYTHONPATH names in the command. Protections against dangerous commands are never bypassed.',
    promptSnippet: 'Run one explicitly elevated shell command',
    executionMode: 'sequential',
    parameters: closedObject({
      command: textOf(1, maxCommandLength),
      reason: textOf(1, 500, 'What the command needs the additional access for, as the user will read it'),
      timeoutMs: Type.Optional(Type.Integer({ minimum: 1_000, maximum: maxTimeoutMs, default: defaultTimeoutMs })),
      localNetwork: Type.Optional(Type.Boolean()),
      hostReadPaths: Type.Optional(listOf(textOf(1, 1_024), 0, 8)),
      hostWritePaths: Type.Optional(listOf(textOf(1, 1_024), 0, 8)),
      // Elsewhere the user would be asked for what cannot work.
      ...(process.platform === 'darwin' && { automationBundleIds: Type.Optional(listOf(textOf(3, 180), 0, 8)) }),
    }),
    // The default timeout is applied here too, so the input carries a number even if the model
    // gave none. The rest, including the reason, goes into the normalization as permissions.
    async execute(toolCallId, { command: wanted, timeoutMs = defaultTimeoutMs, ...permissions }, _signal, onUpdate) {
      const { id: cwdId, displayPath } = projectShell.agentLocation(sessionId);
      // The programs are read from the command itself and not from what the model declares; they
      // become part of the elevation.
      const programs = programsOfCommand(wanted, displayPath);
      const elevation = normalizeShellElevationRequest({ ...permissions, programs });
      // No elevation means that nothing here goes beyond ordinary bash. The error tells the model
      // which tool to use instead, and the user is not bothered.
      if (!elevation) {
        throw new Error(
          'Use bash for standard Project commands; shell_exec must declare the additional capabilities it needs',
        );
      }
      // The elevation must exist by now, since the Host paths in the command are compared with it.
      // From here on the validated `command` is used, no longer `wanted`.
      const command = validateElevatedShellHostPathReferences(validateProjectShellCommand(wanted), elevation);
      const input: ElevatedProjectShellRequest = {
        command,
        cwdId,
        access: 'write',
        timeoutMs,
        elevation: { ...elevation },
      };
      // These come from the normalized elevation and not from the arguments, so the notice shows
      // the same permissions that the input carries.
      const { reason, localNetwork, hostReadPaths, hostWritePaths, automationBundleIds } = elevation;
      // Without a grant, approval for the conversation is not offered: the decisions are then just
      // deny and allow_once.
      const sessionGrant = shellApprovalSessionGrant({ command, cwdId, elevation });
      const commandPrefix = shellApprovalCommandPrefix(command);
      // Used for the approval and again for the execution. Changing a field for one of them alone
      // would separate what the user allowed from what runs.
      const call = { sessionId, toolCallId, modelToolName: ELEVATED_PROJECT_SHELL_AGENT_TOOL_NAME, input, signal };
      // One write path or one application to control is enough for R5: one path and no application
      // give 1 + 0 > 0. Local networking with two read paths gives 0 + 0, hence R4.
      const approval = await approvalRuntime.request({
        agentRunId,
        ...call,
        capability: ELEVATED_PROJECT_SHELL_CAPABILITY,
        executionOwner: 'durable_task',
        title: 'Run this system command?',
        summary: `${reason}. This run requires: ${permissionSummary(elevation)}.`,
        riskClass: hostWritePaths.length + automationBundleIds.length > 0 ? 'R5' : 'R4',
        notice: {
          kind: 'shell.elevated',
          reason,
          localNetwork,
          readPaths: hostReadPaths,
          writePaths: hostWritePaths,
          automationBundleIds,
          ...(commandPrefix && { commandPrefix }),
        },
        allowedDecisions: ['deny', 'allow_once', ...(sessionGrant ? ['allow_session' as const] : [])],
        ...(sessionGrant && { sessionGrant }),
      });
      return runApproved(context, approval, {
        // Handed over as a function, so that nothing starts while the approval is still being
        // built. Output reaches the model's caller through onUpdate as it comes.
        run: async () =>
          jsonResult(await capabilityRuntime.executeModelTool({ agentRunId, ...call, onOutput: showOutput(onUpdate) })),
        // Keeps the details of the result rather than the whole tool result.
        kept: ({ details }) => details,
        failure: 'System command execution failed',
      });
    },
  });
}

/**
 * Puts the permissions into words for the approval summary. Local networking with the read path
 * /opt/a gives "access the local or private network; read: /opt/a".
 */
function permissionSummary({
  localNetwork,
  hostReadPaths,
  hostWritePaths,
  automationBundleIds,
}: ShellElevationRequest): string {
  // An empty list gives an empty string, which the filter below drops, so no label stands without
  // names and no separator is left over.
  const named = (label: string, names: readonly string[]) => (names.length > 0 ? `${label}: ${names.join(', ')}` : '');
  return [
    localNetwork ? 'access the local or private network' : '',
    named('read', hostReadPaths),
    named('write', hostWritePaths),
    named('control', automationBundleIds),
  ]
    .filter(Boolean)
    .join('; ');
}
