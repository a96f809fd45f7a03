/*
 * Creates draft cards through the tool, then calls takeBackRefused with a refused order and looks
 * at which cards remain and what undo restores.
 */
import { expect, it } from 'vitest';
import type { ApprovalRequest } from '../../../shared/contracts/agent-execution.js';
import { openAgentTools } from './agent-tools-fixture.js';
import { createVevaviNodeTool } from './create-vevavi-node-tool.js';
import { takeBackRefused } from './take-back-refused.js';

it('takes the empty card of a refused order off the canvas, without a step of undo, unless the user has changed it', async () => {
  const { call, cards, services, sessionId, runId } = openAgentTools((context) => [createVevaviNodeTool(context)]);
  const draft = async (title: string, sourceNodeIds: string[] = []): Promise<string> =>
    (await call('vevavi_create_node', { title, prompt: title, requestedKind: 'image', sourceNodeIds })).nodeId;
  // Carries just the three fields that takeBackRefused reads, hence the cast.
  const refuse = (targetNodeId: string) => {
    const order = { runId, capability: 'ambrel.cli.execute', input: { targetNodeId } };
    takeBackRefused(services, sessionId, order as ApprovalRequest);
  };
  const titles = () => cards().map(({ data }) => data.title);

  const changed = await draft('Boat');
  services.vevaviNodeGeometryMutations.move({
    sessionOrVevaviId: sessionId,
    positions: [{ nodeId: changed, x: 900, y: 900 }],
  });
  // The film takes the cup as its source, and that edge is how refusing the cup reaches the film
  // too.
  const refused = await draft('Cup');
  await draft('Film of the cup', [refused]);
  refuse(changed);
  expect(titles()).toEqual(['Boat', 'Cup', 'Film of the cup']);
  refuse(refused);
  expect(titles()).toEqual(['Boat']);
  // Undo reverts the move of the boat, the last step before the refusals. Had taking back the
  // cards been a step of its own, the cup and the film would return here instead.
  services.vevaviRevisions.restoreLatest(sessionId, 'undo');
  expect(cards()).toMatchObject([{ data: { title: 'Boat' } }]);
  expect(cards()[0]!.position).not.toEqual({ x: 900, y: 900 });
});
