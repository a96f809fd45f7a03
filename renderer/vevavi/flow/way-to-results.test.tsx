// @vitest-environment happy-dom
import { act } from 'react';
import { expect, test } from 'vitest';
import type { AgentActivity, AgentRun } from '../../../shared/contracts/agent-execution.js';
import type { NodeRevision } from '../../../shared/contracts/vevavi.js';
import { openVevavi } from '../../testing/open-vevavi.js';
import { sampleNode } from '../../testing/sample-snapshot.js';

const showOnCanvas = 'Show on the canvas';
const createdAt = '2030-03-01T08:00:00.000Z';

const times = { createdAt, updatedAt: createdAt };
const answer: AgentActivity = { id: 'answer', kind: 'assistant', status: 'completed', content: 'Ready', ...times };
const run = {
  id: 'run',
  sessionId: 'session-1',
  kernel: 'pi',
  title: 'Ideas',
  progress: 0,
  steps: [],
  ...times,
} as const;

function madeByAgent(id: string, x: number) {
  const revision: Partial<NodeRevision> = { id: `${id}-1`, nodeId: id, number: 1, origin: 'agent', agentRunId: 'run' };
  const file = { vevaviRelativePath: `${id}.md`, revisions: [revision as NodeRevision] };
  return sampleNode({ id, position: { x, y: 0 }, file });
}

test.each([
  ['out of sight', 9_000, true],
  ['in sight', 600, false],
])('leads from the conversation to what the agent has made, where that is %s', async (_, x, leads) => {
  const page = await openVevavi({ nodes: [sampleNode({ id: 'own' }), madeByAgent('idea', x)] });
  page.desktop.push({ type: 'agent.activity', sessionId: 'session-1', runId: 'run', activity: answer });
  let revision = 0;
  const tellRun = async (status: AgentRun['status']) => {
    const value = { streamId: 'runs', fromRevision: revision, toRevision: ++revision, sessionId: 'session-1' };
    const changes: [{ type: 'replace'; runs: AgentRun[] }] = [
      { type: 'replace', runs: [{ ...run, status, steps: [] }] },
    ];
    page.desktop.push({
      type: 'snapshot.delta',
      delta: { domain: 'agent.runs.delta', value: { ...value, changes } },
    });
    await act(() => new Promise((resolve) => setTimeout(resolve, 700)));
  };
  await tellRun('running');
  expect(page.text()).not.toContain(showOnCanvas);
  await tellRun('completed');
  expect(page.text()?.includes(showOnCanvas)).toBe(leads);
  expect(page.selected()).toEqual([]);
  if (!leads) return;

  const { transform } = page.container.querySelector<HTMLElement>('.react-flow__viewport')!.style;
  await page.user.press(showOnCanvas);
  await act(() => new Promise((resolve) => setTimeout(resolve, 400)));
  expect(page.selected()).toEqual(['idea']);
  expect(page.container.querySelector<HTMLElement>('.react-flow__viewport')!.style.transform).not.toBe(transform);
  expect(page.text()).not.toContain(showOnCanvas);
});
