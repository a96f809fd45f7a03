/*
 * Sets up a project, a run and the runtime tools on wired services, and gives a test the means to
 * call tools and to see what they did. The tools share one context and act on the same services
 * that the readers ask. When approvals change, waiting listeners wake and read the question of the
 * run again, and the answer goes back with the id and revision of that question. A second runtime
 * can be composed on the same database to carry on after a stop.
 */
import { join } from 'node:path';
import { onTestFinished } from 'vitest';
import type { AgentTool, AgentToolResult } from '../../../packages/agent-loop/index.js';
import type {
  ApprovalDecision,
  ApprovalRequest,
  InteractionResponse,
} from '../../../shared/contracts/agent-execution.js';
import { TaskScope } from '../../kernel/task-scope.js';
import { composeProjectShell } from '../../start-up/compose-project-shell.js';
import { openWiredServices } from '../../store/wired-services-fixture.js';
import type { PaidGenerationParts } from '../../tool-tasks/paid-generation-package.js';
import { createRuntimeToolComposition } from '../../tool-tasks/runtime-tool-composition.js';
import { PiApprovalService } from '../approvals/pi-approval-service.js';
import { KnownCards } from './known-cards.js';
import type { PiRun, PiRunContext } from './pi-run-context.js';

/** For tests: a canvas with its project folder, and an agent at work whose tools `create` makes. */
export function openAgentTools(
  create: (context: PiRunContext, projectRoot: string) => AgentTool[],
  {
    generation,
    structuredSkillScripts,
    ...run
  }: Partial<
    PiRun &
      Pick<PiRunContext, 'hostRuntimes' | 'nodeComponents' | 'structuredSkillScripts'> & {
        generation: PaidGenerationParts;
      }
  > = {},
) {
  const opened = openWiredServices();
  const { database, services, folder } = opened;
  const { sessionId, vevaviId } = services.workspaceCreation.createManagedProject('Project');
  const runId = services.agentRunCreation.create({ sessionId, title: 'Run', kernel: 'pi' });
  const question = () => services.agentRunReads.get(runId)?.approval;
  const listeners: (() => void)[] = [];
  const publishState = () => {
    // Emptied before the calls, so each listener hears one change and has to sign up again for the
    // next.
    for (const hear of listeners.splice(0)) hear();
  };
  const approvalRuntime = new PiApprovalService({ services, publishState });
  opened.hearCanvasChanges(() => approvalRuntime.reconsider());
  const scope = new TaskScope({ owner: 'test' });
  const commands = composeProjectShell(
    { repoRoot: folder, artifactRoot: folder, scratchRoot: join(folder, 'scratch') },
    services,
  );
  // Used for the first runtime and again for a restart, with the same database and services but
  // another scope. It registers its own closing for the end of the test, so it has to be called
  // while a test runs.
  const compose = (runtimeScope: TaskScope) => {
    const composition = createRuntimeToolComposition({
      database,
      services,
      scope: runtimeScope,
      artifactRoot: folder,
      ...commands,
      generation,
      ...(structuredSkillScripts && { structuredSkillScripts }),
    });
    onTestFinished(composition.close);
    return composition;
  };
  const { durableTaskCoordinator, browserInteractions } = compose(scope);
  // The cast turns off the check for missing fields, so a tool that reads one not set here finds
  // undefined.
  const context = {
    services,
    approvalRuntime,
    sessionId,
    vevaviId,
    runId,
    knownCards: new KnownCards(services, vevaviId),
    repoRoot: folder,
    artifactRoot: folder,
    capabilityRuntime: durableTaskCoordinator,
    ...commands,
    ...(generation && { ambrelCli: generation.ambrelCli }),
    ...(structuredSkillScripts && { structuredSkillScripts }),
    browserInteractions,
    notifySnapshot: () => {},
    ...run,
  } as Partial<PiRunContext> as PiRunContext;

  const projectRoot = services.projectWorkspaceQueries.get(sessionId).folder!.path;
  // Made anew for each call, so what has to last between calls must lie in the context or the
  // store.
  const tools = () => create(context, projectRoot);

  let calls = 0;
  // Ids run call-1, call-2 and so on. A test that gives its own id does not move the counter, and
  // can repeat a call under the same id.
  const execute = async (name: string, args: object, toolCallId = `call-${++calls}`): Promise<AgentToolResult> => {
    const tool = tools().find((known) => known.name === name);
    if (!tool) throw new Error(`There is no tool ${name}`);
    return tool.execute(toolCallId, args);
  };
  return {
    ...opened,
    context,
    scope,
    sessionId,
    vevaviId,
    runId,
    projectRoot,
    tools,
    execute,
    /** What the model reads as JSON. */
    // biome-ignore lint/suspicious/noExplicitAny: each tool has an answer of its own.
    async call(name: string, args: object, toolCallId?: string): Promise<any> {
      const { content } = await execute(name, args, toolCallId);
      return JSON.parse(content[0]?.type === 'text' ? content[0].text : '');
    },
    /** The next runtime carries on what this one has left. */
    async startAgain(): Promise<void> {
      services.providerExecutions.recoverInterruptedExecutions({ everyLeaseLapsed: true });
      const next = compose(new TaskScope({ owner: 'next' }));
      // The promise comes inside an object, so the first await does not wait for it; it needs one
      // of its own.
      const { nextEnd } = await next.durableTaskCoordinator.recoverInterruptedAgentRuns();
      await nextEnd;
    },
    card(nodeId: string) {
      const { nodes, trash, edges } = services.vevaviStateReads.getVevavi(vevaviId);
      const sources = edges.filter(({ target }) => target === nodeId).map(({ source }) => source);
      const node = nodes.find(({ id }) => id === nodeId);
      return { ...(node ?? trash.find(({ id }) => id === nodeId)!), sources, isTrashed: !node };
    },
    cards: () => services.vevaviStateReads.getVevavi(vevaviId).nodes,
    steps: () => services.agentToolCallReads.listByRun(runId),
    question,
    /** What the user is asked, as soon as that happens. */
    async asked(): Promise<ApprovalRequest> {
      for (;;) {
        // Looks before it waits, so a question already open is not missed, and looks again after
        // each wake, since a change need not bring a question.
        const request = question();
        if (request) return request;
        await new Promise<void>((resolve) => listeners.push(resolve));
      }
    },
    answer(decision: ApprovalDecision, interactionResponse?: InteractionResponse) {
      // Read at the moment of answering, so a question has to be open by then, and the revision
      // sent is the current one.
      const { id: approvalId, revision: expectedRevision } = question()!;
      return approvalRuntime.respond({ sessionId, runId, approvalId, expectedRevision, decision, interactionResponse });
    },
  };
}
