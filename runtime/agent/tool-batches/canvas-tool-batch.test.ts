/*
 * Runs a canvas inspection and a layout through the middleware, the gate and the durable task
 * coordinator, against a real project fixture. The same model answer is played twice, each time
 * with newly opened tools and a new gate over the same database, as after a restart. The second
 * round must return the first round's results and leave the document unchanged.
 */
import { expect, it } from 'vitest';
import { normalizeVevaviInspectOptions } from '../../tool-adapters/vevavi-inspect-task.js';
import { normalizeVevaviLayoutOptions } from '../../tool-adapters/vevavi-layout-adapter.js';
import { openDurableTools } from '../../tool-tasks/durable-tools-fixture.js';
import { openToolProject } from '../../tool-tasks/tool-project-fixture.js';
import {
  createAgentToolBatchMiddleware,
  type GatedTool,
  wrapToolsWithAgentToolBatchGate,
} from './agent-tool-batch-middleware.js';
import { OrderedAgentToolBatchGate } from './ordered-agent-tool-batch-gate.js';

it('looks at a canvas and arranges it as tasks that outlive a crash, each of them once', async () => {
  const options = { environment: { AMBREL_DURABLE_TASK_VEVAVI_LAYOUT: '1' } };
  const { runtime, database, folder, sessionId, vevaviId, startRun, addNote } = openToolProject(options);
  const { services } = runtime;
  const runId = startRun();
  const idea = addNote('Idea', 900);
  addNote('Script', 400, [idea]);

  /** What the model answers, in a process of its own. */
  const answer = async () => {
    // Nothing in memory passes from one answer to the next except the database, the folder and the
    // run id, so a repeated result must come from what was stored.
    const next = openDurableTools(database, folder, options);
    const gate = new OrderedAgentToolBatchGate({ store: next.services.agentToolBatchItems, runId });
    const tool = (modelToolName: string) => ({
      // The tool call id is the tool's name, hence the same in both answers, which lets the second
      // one be recognised as a repetition.
      execute: (input: unknown, { toolCallId }: { toolCallId: string }) =>
        next.tools.durableTaskCoordinator.executeModelTool({
          agentRunId: runId,
          sessionId,
          toolCallId,
          modelToolName,
          input,
        }),
    });
    // As the pipeline hands it to the tools, with all defaults.
    const inputs = Object.entries({
      vevavi_auto_layout: normalizeVevaviLayoutOptions(),
      vevavi_inspect: normalizeVevaviInspectOptions(),
    });
    const tools = wrapToolsWithAgentToolBatchGate(
      new Map(inputs.map(([name]): [string, GatedTool] => [name, tool(name)])),
      gate,
    );
    // The layout comes first in this response, and the middleware puts the inspection in front. It
    // also hands the turn to the gate, which has to happen before the inputs are registered.
    const { content } = await createAgentToolBatchMiddleware(gate).wrapGenerate(async () => ({
      content: inputs.map(([toolName, input]) => ({ type: 'tool-call', toolCallId: toolName, toolName, input })),
    }));
    const calls = content as { toolCallId: string; toolName: string; input: object }[];
    // Each input is registered and awaited before any tool is executed.
    for (const { toolName, ...call } of calls) await tools.get(toolName)!.onInputAvailable?.(call);
    // Both calls start side by side, so their order has to come from the gate. The results keep
    // the order of the calls: inspection, then layout.
    return Promise.all(calls.map(({ toolName, ...call }) => tools.get(toolName)!.execute!(call.input, call)));
  };

  const results = await answer();
  expect(results).toMatchObject([{ nodes: [{}, {}] }, { movedNodeIds: expect.arrayContaining([idea]) }]);
  // An array must match in length too, so exactly one layout call is on record.
  expect(services.agentToolCallReads.listByToolName(runId, 'vevavi.layout.apply')).toMatchObject([
    { status: 'completed' },
  ]);
  const revision = services.vevaviDocuments.getDocumentRevision(vevaviId);
  // Equal results alone would not rule out a second layout; the unchanged revision below does.
  expect(await answer()).toEqual(results);
  expect(services.vevaviDocuments.getDocumentRevision(vevaviId)).toBe(revision);
  services.agentRunCompletionService.completeAgentRun({ runId, message: 'Done', detail: 'Completed' });
  expect(services.agentRunReads.get(runId)?.status).toBe('completed');
});
