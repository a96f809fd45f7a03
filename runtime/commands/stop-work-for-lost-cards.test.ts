/*
 * Checks which work ends when cards disappear from a canvas, with two runs in two conversations.
 * The fixture joins a real agent and its services to a picture generator that never finishes, so
 * work ends here only by being stopped. Every canvas change starts `stopWorkForLostCards`, which
 * nobody awaits; the test therefore waits for its effects after a deletion. The generator's abort
 * signals show what became of a picture, and the run records show what became of a run.
 */
import { expect, it, vi } from 'vitest';
import { temporaryFolder } from '../../platform/temporary-folder.js';
import type { PiApprovalService } from '../agent/approvals/pi-approval-service.js';
import { openAgentTools } from '../agent/tools/agent-tools-fixture.js';
import { createAmbrelTool } from '../agent/tools/ambrel-tool.js';
import type { DurableTaskRuntimeCoordinator } from '../tool-tasks/durable-task-runtime-coordinator.js';
import type { PaidGenerationParts } from '../tool-tasks/paid-generation-package.js';
import { stopWorkForLostCards } from './stop-work-for-lost-cards.js';

/** An agent on a canvas with another conversation, and a service that never ends what it makes. */
function openCanvas() {
  // Keyed by prompt, so each order in a test needs a prompt of its own.
  const made = new Map<string, AbortSignal>();
  const ambrelCli = {
    prepare: () => () => {},
    // The promise has no way to resolve and rejects only on abort, as a stopped process would.
    run: ({ args, signal }: { args: string[]; signal: AbortSignal }) =>
      new Promise((_resolve, reject) => {
        // The prompt is the argument after its flag: in `['z-image', '--prompt', 'A boat']` the
        // flag is at 1 and the prompt at 2.
        made.set(args[args.indexOf('--prompt') + 1]!, signal);
        signal.addEventListener('abort', () => reject(signal.reason));
      }),
  };
  const generation = { ambrelCli, artifactRoot: temporaryFolder() } as unknown as PaidGenerationParts;
  const agent = openAgentTools((context) => [createAmbrelTool(context)], { generation });
  const { services, context, vevaviId, runId } = agent;
  const parts = {
    services,
    runs: { cancelAndJoin: async () => true },
    approvals: context.approvalRuntime as PiApprovalService,
    tasks: context.capabilityRuntime as DurableTaskRuntimeCoordinator,
    cancelProviderRecovery: () => undefined,
    publishState: () => {},
  };
  // `void` lets the listener return at once, while the stopping goes on behind it.
  agent.hearCanvasChanges(() => void stopWorkForLostCards(parts));
  const other = services.sessionCreation.create({ vevaviId });
  return {
    ...agent,
    // The kind matters: drafts of pictures count as cards that a run still has to fill, and drafts
    // of text do not.
    draft: (title: string) =>
      services.vevaviNodeCreations.addDraft({
        sessionOrVevaviId: vevaviId,
        requestedKind: 'image',
        initial: { title, prompt: title },
      }),
    /** The agent orders a picture, and the user agrees. */
    async order(targetNodeId: string, prompt: string) {
      // The call stays open until its picture is stopped and may then reject, so the rejection is
      // swallowed here. Awaiting it would block before the question could be answered.
      agent.call('ambrel_cli', { args: ['z-image', '--prompt', prompt], targetNodeId }).catch(() => {});
      await agent.asked();
      agent.answer('allow_once');
    },
    // Before the generator has started, the value is `undefined` and not `false`, so this waits
    // for the start and also requires that nothing has aborted it.
    isMade: (prompt: string) => vi.waitFor(() => expect(made.get(prompt)?.aborted).toBe(false)),
    runAt: (vevaviNodeId: string) =>
      services.agentRunCreation.create({ sessionId: other, title: 'Direct', kernel: 'pi', vevaviNodeId }),
    statusOf: (id = runId) => services.agentRunReads.get(id)!.status,
    remove: (nodeId: string) => services.vevaviNodeTrash.remove(vevaviId, [nodeId]),
    // Works only for a prompt that has reached the generator, so `isMade` has to come first.
    isStopped: (prompt: string) => made.get(prompt)!.aborted,
  };
}

it('stops exactly what is made for a card that is deleted, whichever conversation has ordered it', async () => {
  const { draft, order, runAt, statusOf, remove, isMade, isStopped } = openCanvas();
  const [boat, owl, fox, idle] = ['Boat', 'Owl', 'Fox', 'Idle'].map(draft) as [string, string, string, string];
  await order(boat, 'A boat');
  await order(owl, 'An owl');
  const direct = runAt(fox);
  await isMade('A boat');
  // Nothing is being made for this card, so its removal must leave both runs alone.
  remove(idle);
  remove(boat);
  // One after the other is ordered.
  await isMade('An owl');
  // The boat's picture is stopped alone, because the same run still has the owl to make.
  expect([isStopped('A boat'), statusOf(), statusOf(direct)]).toEqual([true, 'running', 'running']);
  // The direct run works for this card only, so it ends as a whole, although it belongs to the
  // other conversation.
  remove(fox);
  await vi.waitFor(() => expect(statusOf(direct)).toBe('cancelled'));
  expect([isStopped('An owl'), statusOf()]).toEqual([false, 'running']);
  // With its last card gone, the agent's run has nothing left to make, and now the run is
  // cancelled together with the picture.
  remove(owl);
  await vi.waitFor(() => expect([isStopped('An owl'), statusOf()]).toEqual([true, 'cancelled']));
});
