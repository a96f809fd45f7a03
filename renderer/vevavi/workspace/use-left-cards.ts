import { useEffect } from 'react';
import type { VevaviNode } from '../../../shared/contracts/vevavi.js';
import { reportClientError } from '../../app/errors/report-client-error.js';
import { invokeRuntimeCommand } from '../../app/replica/invoke-runtime-command.js';
import { afterFrames } from '../../app/ui/after-frames.js';
import type { VevaviContext } from '../context/vevavi-context.js';
import type { VevaviViewState } from '../context/vevavi-view.js';
import { nodeDraft } from '../rules/node-content.js';

/**
 * Tells when the user goes on from an empty card or a group without a name. What they enter at once at a new one goes with it
 * when that is undone, and what they enter later is a step of its own.
 */
export function useLeftCards(context: VevaviContext): void {
  useEffect(() => {
    let entered: VevaviNode | undefined;
    return context.view.subscribe(() => {
      const nodeId = enteredAt(context.view.getState());
      if (nodeId === entered?.id) return;
      const [left, { current: sessionId }] = [entered, context.activeSessionId];
      entered = context.conversation?.nodes.find(({ id }) => id === nodeId);
      if (!left || !sessionId || !isEmpty(left)) return;
      // What was entered there is sent when its field goes away.
      afterFrames(2, () => {
        const { conversation } = context;
        const isDeleted = conversation?.id === sessionId && conversation.nodes.every(({ id }) => id !== left.id);
        if (isDeleted) return;
        const command = { type: 'vevavi.node.leave', sessionId, nodeId: left.id } as const;
        invokeRuntimeCommand(command).catch((error) => reportClientError('renderer.leaving-not-reported', error));
      });
    });
  }, [context]);
}

function isEmpty(node: VevaviNode): boolean {
  const draft = nodeDraft(node);
  return node.data.isUnnamed === true || (draft !== undefined && !draft.prompt);
}

/** The card whose name, text or prompt is open. */
function enteredAt(state: VevaviViewState): string | undefined {
  const { renamingGroupId, preview, promptCalledAt, dismissedBarNodeId, selectedNodeIds } = state;
  const [selectedId, ...others] = selectedNodeIds;
  const isPromptOpen = promptCalledAt && others.length === 0 && selectedId !== dismissedBarNodeId;
  return renamingGroupId ?? preview?.node?.id ?? (isPromptOpen ? selectedId : undefined);
}
