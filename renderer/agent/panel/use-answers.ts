import { useRef, useState } from 'react';
import type { ApprovalDecision, InteractionResponse } from '../../../shared/contracts/agent-execution.js';
import type { ApprovalAnswer } from '../../vevavi/context/agent-commands.js';
import type { WaitingRun } from './open-runs.js';

export type Answers = ReturnType<typeof useAnswers>;

/** Each question is answered once, however often the button is pressed. It can be tried again after a refusal. */
export function useAnswers(onApprovalRespond: (answer: ApprovalAnswer) => Promise<void>) {
  // The set itself decides: a second press may come before the button is drawn as disabled.
  const inFlight = useRef(new Set<string>());
  /** Questions whose answer is on its way. */
  const [answeringIds, setAnsweringIds] = useState<ReadonlySet<string>>(new Set());
  return {
    answeringIds,
    /** False: nothing was sent, because the question has been answered already. */
    async answer(run: WaitingRun, decision: ApprovalDecision, interactionResponse?: InteractionResponse) {
      const { id: approvalId, revision: expectedRevision } = run.approval;
      const { current } = inFlight;
      if (current.has(approvalId)) return false;
      const show = () => setAnsweringIds(new Set(current));
      current.add(approvalId);
      show();
      try {
        await onApprovalRespond({
          runId: run.id,
          approvalId,
          expectedRevision,
          decision,
          ...(interactionResponse && { interactionResponse }),
        });
        return true;
      } finally {
        current.delete(approvalId);
        show();
      }
    },
  };
}
