/*
 * Runs the regenerate command against a real project with a fake agent in place of the model. Each
 * test passes openNote a function that decides whether the agent rewrites the card, then looks at
 * the answer or error and at what the agent was asked. The rewrite goes through the same services
 * the command reads from, so it counts as a new Revision.
 */
import { expect, it, vi } from 'vitest';
import type { ExecutePiRun } from '../agent/engine/execute-pi-run.js';
import { openProject } from './command-fixture.js';

/** A note that was made from two others, and an agent that does what the test says. */
async function openNote(agent: (rewrite: () => void) => void) {
  // The function runs before the promise settles, so a rewrite is already stored when the command
  // looks at the card again. It may name rewrite, defined further down, because it is called only
  // once a command is sent.
  const executePiRun = vi.fn<ExecutePiRun>(async () => {
    agent(rewrite);
    return 'run';
  });
  const project = await openProject({ executePiRun });
  const { sessionId, send, services, note } = project;
  const [first, second] = [await note('First'), await note('Second')];
  const created = await send({
    type: 'vevavi.node.create',
    sessionId,
    kind: 'instruction',
    title: 'Note',
    sourceNodeIds: [first, second],
  });
  const [nodeId] = created.nodeIds!;
  const rewrite = () => {
    const updates = [{ nodeId: nodeId!, description: 'Anew' }];
    services.vevaviNodeContentMutations.update({
      sessionOrVevaviId: sessionId,
      updates,
      revision: { origin: 'agent' },
    });
  };
  return { ...project, executePiRun, first, second, nodeId: nodeId! };
}

it('lets the agent revise a card from its sources', async () => {
  const { send, sessionId, nodeId, first, second, executePiRun } = await openNote((rewrite) => rewrite());
  // A model of blanks counts as none given, so the default model is expected below.
  const answer = await send({ type: 'vevavi.node.regenerate', sessionId, nodeId, model: ' ' });
  expect(answer).toEqual({ status: 'completed', commandType: 'vevavi.node.regenerate', sessionId, nodeIds: [nodeId] });
  expect(executePiRun.mock.calls).toEqual([
    [
      {
        sessionId,
        prompt: 'Regenerate the current content of this Node and commit the result as a new Revision of the same Node.',
        modelId: 'deepseek-v4-flash',
        selectedNodeIds: [nodeId, first, second],
        nodeWork: {
          targetNodeId: nodeId,
          action: 'revise',
          references: [
            { token: '[^1]', nodeId: first },
            { token: '[^2]', nodeId: second },
          ],
        },
        allowExistingOutputTarget: true,
      },
    ],
  ]);
});

it('fails when the agent has ended without new content for the card', async () => {
  const { send, sessionId, nodeId, executePiRun } = await openNote(() => {});
  await expect(send({ type: 'vevavi.node.regenerate', sessionId, nodeId })).rejects.toThrow(
    'Agent did not commit the regenerated result as a new Revision of the same Node',
  );

  // A draft has no Revision yet, so there is nothing to make anew.
  const draft = { type: 'vevavi.node.create', sessionId, kind: 'instruction', title: '', draft: true } as const;
  const [draftId] = (await send(draft)).nodeIds!;
  await expect(send({ type: 'vevavi.node.regenerate', sessionId, nodeId: draftId! })).rejects.toThrow(
    'Blank Node has no content to regenerate',
  );
  await send({ type: 'vevavi.node.remove', sessionId, nodeIds: [nodeId] });
  await expect(send({ type: 'vevavi.node.regenerate', sessionId, nodeId })).rejects.toThrow(
    'Node does not exist or is in Trash',
  );
  // Only the first of the three failures reached the agent; the blank and the removed card were
  // turned away before a run was started.
  expect(executePiRun).toHaveBeenCalledTimes(1);
});
