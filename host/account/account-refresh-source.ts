import type { RuntimeEvent } from '../../shared/contracts/runtime-messages.js';

/** Who has just used up power points, so that the balance is worth a look. */
export function accountRefreshSourceForRuntimeEvent(event: RuntimeEvent): 'Ambrel CLI' | 'Agent' | undefined {
  if (event.type !== 'agent.activity') return undefined;
  const { toolName, status, error } = event.activity;
  if (toolName === 'ambrel_cli' && (status === 'completed' || status === 'failed')) return 'Ambrel CLI';
  return status === 'failed' && error?.category === 'quota_exhausted' ? 'Agent' : undefined;
}
