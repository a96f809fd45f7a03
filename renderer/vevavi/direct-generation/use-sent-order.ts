import { useEffect, useState } from 'react';
import type { AgentRun } from '../../../shared/contracts/agent-execution.js';

/** An order that was agreed to before has no question, and its work is to be seen soon. */
const questionLimitMs = 800;

/**
 * What has become of an order that a bar has sent. It is `taken` when its question comes, or none does. Until then the form
 * stays: a second click in its place would hit the canvas and deselect the card.
 */
export function useSentOrder(run: AgentRun | undefined) {
  const [state, setState] = useState<'sent' | 'taken'>();
  if (state === 'sent' && run?.status === 'waiting_approval') setState('taken');
  useEffect(() => {
    if (state !== 'sent') return;
    const timer = setTimeout(() => setState('taken'), questionLimitMs);
    return () => clearTimeout(timer);
  }, [state]);
  return { state, begin: () => setState('sent'), end: () => setState(undefined) };
}
