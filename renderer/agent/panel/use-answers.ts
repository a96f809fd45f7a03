import { useRef, useState } from 'react';
import type { ApprovalDecision, InteractionResponse } from '../../../shared/contracts/agent-execution.js';
import type { ApprovalAnswer } from '../../vevavi/context/agent-commands.js';
import type { WaitingRun } from './open-runs.js';

export interface Answers {
  /** Questions whose answer is on its way. */
  answeringIds: ReadonlySet<string>;
  /** False: nothing was sent, because the question has been answered already. */
  answer(run: WaitingRun, decision: ApprovalDecision, interactionResponse?: InteractionResponse): Promise<boolean>;
}

/** Each question is answered once, however often the button is pressed. It can be tried again after a refusal. */
export function useAnswers(onApprovalRespond: (answer: ApprovalAnswer) => Promise<void>): Answers {
  // The set itself decides: a second press may come before the button is drawn as disabled.
  const inFlight = useRef(new Set<string>());
  const [answeringIds, setAnsweringIds] = useState<ReadonlySet<string>>(new Set());
  return {
    answeringIds,
    async answer(run, decision, interactionResponse) {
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
