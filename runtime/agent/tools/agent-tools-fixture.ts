import type { AgentTool, AgentToolResult } from '../../../packages/agent-loop/index.js';
import type { ApprovalDecision, InteractionResponse } from '../../../shared/contracts/agent-execution.js';
import { openWiredServices } from '../../store/wired-services-fixture.js';
import type { ModelToolInvocation } from '../../tool-runtime/bound-tool.js';
import { PiApprovalService } from '../approvals/pi-approval-service.js';
import type { PiRun, PiRunContext } from './pi-run-context.js';

/** For tests: a canvas with its project folder, and an agent at work whose tools `create` makes. */
export function openAgentTools(create: (context: PiRunContext) => AgentTool[], run: Partial<PiRun> = {}) {
  const opened = openWiredServices();
  const { services, folder } = opened;
  const { sessionId, vevaviId } = services.workspaceCreation.createManagedProject('Project');
  const runId = services.agentRunCreation.create({ sessionId, title: 'Run', kernel: 'pi' });
  const approvalRuntime = new PiApprovalService({ services, publishState: () => {} });
  const durableCalls: ModelToolInvocation[] = [];
  const context = {
    ...{ services, approvalRuntime, sessionId, vevaviId, runId, repoRoot: folder, artifactRoot: folder },
    capabilityRuntime: {
      executeModelTool: async (call: ModelToolInvocation) => {
        durableCalls.push(call);
        return { ran: call.modelToolName };
      },
    },
    notifySnapshot: () => {},
    ...run,
  } as Partial<PiRunContext> as PiRunContext;

  let calls = 0;
  const execute = async (name: string, args: object, toolCallId = `call-${++calls}`): Promise<AgentToolResult> => {
    const tool = create(context).find((known) => known.name === name);
    if (!tool) throw new Error(`There is no tool ${name}`);
    return tool.execute(toolCallId, args);
  };
  return {
    ...opened,
    ...{ context, sessionId, vevaviId, runId, durableCalls, execute },
    projectRoot: services.projectWorkspaceQueries.get(sessionId).folder!.path,
    /** What the model reads as JSON. */
    // biome-ignore lint/suspicious/noExplicitAny: each tool has an answer of its own.
    async call(name: string, args: object, toolCallId?: string): Promise<any> {
      const { content } = await execute(name, args, toolCallId);
      return JSON.parse(content[0]?.type === 'text' ? content[0].text : '');
    },
    card(nodeId: string) {
      const { nodes, trash, edges } = services.vevaviStateReads.getVevavi(vevaviId);
      const sources = edges.filter(({ target }) => target === nodeId).map(({ source }) => source);
      const node = nodes.find(({ id }) => id === nodeId);
      return { ...(node ?? trash.find(({ id }) => id === nodeId)!), sources, isTrashed: !node };
    },
    cards: () => services.vevaviStateReads.getVevavi(vevaviId).nodes,
    steps: () => services.agentToolCallReads.listByRun(runId),
    /** What the user is asked now. */
    question: () => services.agentRunReads.get(runId)?.approval,
    answer(decision: ApprovalDecision, interactionResponse?: InteractionResponse) {
      const { id: approvalId, revision: expectedRevision } = services.agentRunReads.get(runId)!.approval!;
      return approvalRuntime.respond({ sessionId, runId, approvalId, expectedRevision, decision, interactionResponse });
    },
  };
}

/** Lets everything happen that waits for nobody. */
export const settle = () => new Promise((resolve) => setImmediate(resolve));
