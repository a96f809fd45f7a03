/*
 * Checks which agent activities name a source for reading the balance again, and which give
 * undefined. Each row holds just the fields that matter, hence the cast of the event.
 */
import { expect, it } from 'vitest';
import type { AgentActivity } from '../../shared/contracts/agent-execution.js';
import type { RuntimeEvent } from '../../shared/contracts/runtime-messages.js';
import { accountRefreshSourceForRuntimeEvent } from './account-refresh-source.js';

/**
 * The failed CLI call carries it as well: that row shows that the tool name is asked before the
 * error.
 */
const quota = { category: 'quota_exhausted', source: 'assistant' } as const;
it.each<[Partial<AgentActivity>, string | undefined]>([
  [{ toolName: 'ambrel_cli', status: 'completed' }, 'Ambrel CLI'],
  [{ toolName: 'ambrel_cli', status: 'failed', error: quota }, 'Ambrel CLI'],
  [{ toolName: 'ambrel_cli', status: 'running' }, undefined],
  [{ toolName: 'shell', status: 'completed' }, undefined],
  [{ status: 'failed', error: quota }, 'Agent'],
  [{ status: 'failed', error: { ...quota, category: 'unknown' } }, undefined],
  [{ status: 'running', error: quota }, undefined],
])('%o makes the balance worth a look: %s', (activity, source) => {
  const event = { type: 'agent.activity', sessionId: 's', runId: 'r', activity } as RuntimeEvent;
  expect(accountRefreshSourceForRuntimeEvent(event)).toBe(source);
});
