/*
 * Checks which approved calls may still be carried out after a restart, with a table of tools,
 * capabilities and changes to a common request. A row either expects the call to reach the
 * capability runtime unchanged, or names part of the error that must stop it before that.
 */
import { expect, it, vi } from 'vitest';
import type { ApprovalRequest } from '../../../shared/contracts/agent-execution.js';
import { executeApprovedRuntimeTool } from './execute-approved-runtime-tool.js';

const unrecoverable = 'restarted before this ran';

it.each<[outcome: 'runs' | string, toolName: string, capability: string, changes?: Partial<ApprovalRequest>]>([
  ['runs', 'shell_exec', 'system.shell.exec.elevated'],
  ['runs', 'ambrel_cli', 'ambrel.cli.execute'],
  ['runs', 'asset_catalog_collect', 'asset.catalog.collect', { executionOwner: 'tool_loop' }],
  ['runs', 'skill_script', 'skill.script.execute', { input: { action: 'prepare' } }],
  ['runs', 'skill_script', 'skill.script.execute', { input: { action: 'run', permissions: {} } }],
  [unrecoverable, 'skill_script', 'skill.script.execute', { input: { action: 'run' } }],
  [unrecoverable, 'shell_exec', 'system.shell.exec.elevated', { executionOwner: 'tool_loop' }],
  ['page context closed after restart', 'browser', 'browser.interact'],
  [unrecoverable, 'write', 'system.file.write.external', { executionOwner: 'tool_loop' }],
  ['missing Tool Call identity', 'shell_exec', 'system.shell.exec.elevated', { toolCallId: undefined }],
])('%s: an approved %s of %s %j', async (outcome, toolName, capability, changes) => {
  const executeModelTool = vi.fn(async () => ({ nodeIds: [] }));
  const services = { vevaviDocumentIdentity: { resolveVevaviId: (id: string) => id } } as never;
  // The changes come last and so override the defaults, even with undefined: that is how the last
  // row loses its toolCallId.
  const request = { toolName, capability, toolCallId: 'call', executionOwner: 'durable_task', input: 1, ...changes };
  const call = { runId: 'run', sessionId: 'session', request: request as ApprovalRequest };
  // Not awaited yet, because the rows that expect an error need the promise itself for `rejects`.
  const executed = executeApprovedRuntimeTool({ capabilityRuntime: { executeModelTool }, services }, call);
  if (outcome !== 'runs') {
    await expect(executed).rejects.toThrow(outcome);
    // The error alone is not enough: a refused call must not have run first.
    expect(executeModelTool).not.toHaveBeenCalled();
    return;
  }
  expect(await executed).toMatchObject({ nodeIds: [] });
  const identity = { agentRunId: 'run', sessionId: 'session', toolCallId: 'call', modelToolName: toolName };
  // The input must arrive exactly as it was approved, and the model's tool name under
  // modelToolName.
  expect(executeModelTool).toHaveBeenCalledWith({ ...identity, input: request.input });
});
