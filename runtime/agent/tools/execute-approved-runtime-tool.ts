/*
 * Replays an approved call from its stored request, without the tool that asked. The identity and
 * the kind of call are checked first, and an obstacle is thrown as an error before anything runs.
 * The output is returned as it is, except for that of the Ambrel CLI, which also passes through
 * the placing of cards.
 */
import type { ApprovalRequest } from '../../../shared/contracts/agent-execution.js';
import { isRecord } from '../../../shared/values/is-record.js';
import type { Services } from '../../store/store-services.js';
import {
  AMBREL_CLI_AGENT_TOOL_NAME,
  type AmbrelCliExecuteOutput,
} from '../../tool-adapters/ambrel-cli-execute-contract.js';
import type { CapabilityRuntime } from '../../tool-runtime/bound-tool.js';
import { type PlacedCardServices, withPlacedCards } from './placed-card.js';

export interface ApprovedToolCall {
  runId: string;
  sessionId: string;
  request: ApprovalRequest;
}

/**
 * Carries out a call that the user allowed after the tool that asked was gone. Only durable tools can be begun from their
 * approved input alone; a task that exists already gives its outcome.
 */
export async function executeApprovedRuntimeTool(
  {
    capabilityRuntime,
    services,
  }: { capabilityRuntime: CapabilityRuntime; services: PlacedCardServices & Services<'vevaviDocumentIdentity'> },
  { runId: agentRunId, sessionId, request }: ApprovedToolCall,
): Promise<unknown> {
  const { toolCallId, toolName: modelToolName, input } = request;
  if (!toolCallId) throw new Error('Approval request is missing Tool Call identity');
  const obstacle = obstacleToReplay(request);
  if (obstacle) throw new Error(obstacle);
  // The original toolCallId is passed on, since it is what ties this execution to the call that
  // was approved.
  const output = await capabilityRuntime.executeModelTool({ agentRunId, toolCallId, sessionId, modelToolName, input });
  if (modelToolName !== AMBREL_CLI_AGENT_TOOL_NAME) return output;
  const vevaviId = services.vevaviDocumentIdentity.resolveVevaviId(sessionId);
  return withPlacedCards({ services, sessionId, vevaviId }, output as AmbrelCliExecuteOutput);
}

/**
 * Returns undefined if the call may run, or else the message for the model. Tool and capability
 * are matched as a pair, so a known tool with another capability gets the general message at the
 * end, as does every `break`.
 */
function obstacleToReplay({ toolName, capability, executionOwner, input }: ApprovalRequest): string | undefined {
  const isDurable = executionOwner === 'durable_task';
  switch (`${toolName} ${capability}`) {
    case 'skill_script skill.script.execute':
      if (isDurable && needsApproval(input)) return undefined;
      break;
    // The one pair that may run whoever owns the execution; the others also need a durable task.
    case 'asset_catalog_collect asset.catalog.collect':
      return undefined;
    case 'shell_exec system.shell.exec.elevated':
    case 'ambrel_cli ambrel.cli.execute':
      if (isDurable) return undefined;
      break;
    case 'browser browser.interact':
      if (!isDurable) break;
      return 'The original Browser page context closed after restart; the interaction was cancelled safely';
  }
  return 'The application was restarted before this ran. Call the tool again';
}

/** Other runs of skill scripts were never asked about. */
function needsApproval(input: unknown): boolean {
  // Input that is no record cannot show that it was asked about, so it counts as not needing
  // approval and the replay is refused.
  if (!isRecord(input)) return false;
  // An empty permissions object is enough: { action: 'run', permissions: {} } passes, { action:
  // 'run' } does not.
  return input.action === 'prepare' || (input.action === 'run' && isRecord(input.permissions));
}
