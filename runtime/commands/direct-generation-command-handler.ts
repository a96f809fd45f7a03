import { randomUUID } from 'node:crypto';
import type { ApprovalRuntime } from '../agent/approvals/approval-runtime.js';
import {
  paidGenerationApproval,
  vevaviDirectPaidGenerationGrantKey,
} from '../agent/approvals/paid-generation-approval.js';
import { isLeftToNextStart } from '../agent/engine/pi-run-engine.js';
import { runApproved } from '../agent/tools/approved-call.js';
import { normalizeAgentToolBatchError } from '../kernel/normalize-agent-tool-batch-error.js';
import type { AgentRunCoordinator } from '../modules/agent-execution/application/agent-run-coordinator.js';
import { pageCommandCalls } from '../modules/durable-task/durable-task-binding.js';
import type { Services } from '../store/store-services.js';
import {
  AMBREL_CLI_AGENT_TOOL_NAME,
  AMBREL_CLI_EXECUTE_CAPABILITY,
} from '../tool-adapters/ambrel-cli-execute-contract.js';
import type { CapabilityRuntime } from '../tool-runtime/bound-tool.js';
import { createCommandHandler } from './command-handler.js';
import { type DirectGenerationCall, directGenerationCall, type ReadNodes } from './direct-generation-call.js';
import { expandImageCall, removeBackgroundCall } from './direct-image-tool-call.js';
import type { RuntimeCommandHandler } from './runtime-command-dispatch.js';

export interface DirectGenerationCommandDependencies {
  services: Services<
    | 'vevaviDocumentIdentity'
    | 'vevaviStateReads'
    | 'agentRunCreation'
    | 'agentRunReads'
    | 'agentRunUpdates'
    | 'agentToolCallLifecycle'
    | 'workspaceCopy'
  >;
  runs: Pick<AgentRunCoordinator, 'run'>;
  approvalRuntime: ApprovalRuntime;
  capabilityRuntime: CapabilityRuntime;
  notifySnapshot(): void;
}

/** By the kind of call: how ids of its tool calls begin, and what is said of a failure that says nothing itself. */
const kinds: Readonly<Record<DirectGenerationCall['kind'], { idPrefix: string; failure: string }>> = {
  directGenerateImage: { idPrefix: '', failure: 'Direct generation failed' },
  directGenerateVideo: { idPrefix: '', failure: 'Direct generation failed' },
  directRemoveBackground: { idPrefix: 'remove-background-', failure: 'Background removal failed' },
  directExpandImage: { idPrefix: 'expand-', failure: 'Image expansion failed' },
};

/** Paid generation that a card asks for by itself. No agent is at work; the user is asked all the same. */
export function createDirectGenerationCommandHandler(
  dependencies: DirectGenerationCommandDependencies,
): RuntimeCommandHandler {
  const { vevaviDocumentIdentity, vevaviStateReads, workspaceCopy } = dependencies.services;
  const carryOut =
    <Command extends { sessionId: string }>(
      createCall: (command: Command, readNodes: ReadNodes, copy: typeof workspaceCopy) => DirectGenerationCall,
    ) =>
    async (command: Command) => {
      const { sessionId } = command;
      const readNodes = () =>
        vevaviStateReads.getVevavi(vevaviDocumentIdentity.resolveVevaviId(sessionId), { accessSessionId: sessionId })
          .nodes;
      await generate(dependencies, sessionId, createCall(command, readNodes, workspaceCopy));
    };
  return createCommandHandler({
    'vevavi.directGenerateImage': carryOut(directGenerationCall),
    'vevavi.directRemoveBackground': carryOut(removeBackgroundCall),
    'vevavi.directExpandImage': carryOut(expandImageCall),
  });
}

async function generate(
  dependencies: DirectGenerationCommandDependencies,
  sessionId: string,
  call: DirectGenerationCall,
): Promise<void> {
  const { services, runs, notifySnapshot } = dependencies;
  const { agentRunCreation, agentRunReads, agentRunUpdates, workspaceCopy } = services;
  const { kind, targetNodeId } = call;
  const runId = agentRunCreation.create({
    sessionId,
    title: workspaceCopy(`run.${kind}.title`),
    kernel: 'pi',
    vevaviNodeId: targetNodeId,
  });
  let signal: AbortSignal | undefined;
  try {
    await runs.run(runId, async (stop) => {
      signal = stop;
      notifySnapshot();
      await payFor(dependencies, { runId, sessionId, call, signal });
    });
    const detail = workspaceCopy(`run.${kind}.completed`);
    agentRunUpdates.update(runId, { status: 'completed', progress: 100, detail, approval: null });
  } catch (error) {
    if (!isLeftToNextStart({ signal }) && agentRunReads.get(runId)?.status !== 'cancelled') {
      const detail = failureText(error, kinds[kind].failure);
      agentRunUpdates.update(runId, { status: 'failed', progress: 100, detail, approval: null });
    }
    throw error;
  } finally {
    notifySnapshot();
  }
}

async function payFor(
  { services, approvalRuntime, capabilityRuntime }: DirectGenerationCommandDependencies,
  {
    runId,
    sessionId,
    call,
    signal,
  }: { runId: string; sessionId: string; call: DirectGenerationCall; signal: AbortSignal },
): Promise<void> {
  const { kind, input, question } = call;
  const { idPrefix, failure } = kinds[kind];
  const toolCall = {
    agentRunId: runId,
    sessionId,
    toolCallId: `${pageCommandCalls.toolCallIdPrefix}${idPrefix}${randomUUID()}`,
    modelToolName: AMBREL_CLI_AGENT_TOOL_NAME,
    input,
    signal,
  };
  const { title, summary, modelLabel, batch } = question;
  const approval = await approvalRuntime.request({
    ...toolCall,
    ...paidGenerationApproval(),
    capability: AMBREL_CLI_EXECUTE_CAPABILITY,
    title,
    summary,
    notice: {
      kind: 'vevaviDirect.generate',
      mediaType: kind === 'directGenerateVideo' ? 'video' : 'image',
      modelLabel,
      batch,
    },
    completion: 'in_process',
    sessionGrant: {
      key: vevaviDirectPaidGenerationGrantKey,
      label: 'Allow direct paid generation on this Vevavi',
    },
    // Permission for all that the agent does is none for this.
    ignoreSessionApprovalMode: true,
  });
  await runApproved({ runId, services, approvalRuntime }, approval, {
    run: () => capabilityRuntime.executeModelTool(toolCall),
    failure,
  });
}

function failureText(error: unknown, fallback: string): string {
  const { outcomeText, message } = (error ?? {}) as { outcomeText?: unknown; message?: unknown };
  const text = [outcomeText, message].find((value) => typeof value === 'string' && value !== '');
  return normalizeAgentToolBatchError((text as string | undefined) ?? fallback);
}
