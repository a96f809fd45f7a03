import { useLayoutEffect, useRef } from 'react';
import { interactionDefaultValues, interactionRequest } from '../approvals/interaction-request.js';
import type { Composer, ComposerMessage } from '../composer/use-composer.js';
import { messagingBlock } from './agent-workspace-props.js';
import type { WaitingRun } from './open-runs.js';
import type { PanelComposerProps } from './panel-composer.js';

/** Sends what has been written: as a message, or as the answer to a plan that waits. */
export function useSend(props: PanelComposerProps, composer: Composer): () => Promise<void> {
  // Answers come back to a later state of the panel.
  const newest = useRef(props);
  useLayoutEffect(() => {
    newest.current = props;
  });

  return async () => {
    const { conversation, choice, busy, onSent } = props;
    const { activeRun, interactionRun } = conversation;
    const isUnderWay = busy && !choice.drafting && !activeRun && !interactionRun;
    if (messagingBlock(props) || isUnderWay) return;
    const message = composer.take();
    if (!message) return;
    onSent();
    if (interactionRun) return answerInWords(newest, interactionRun, message);

    const { messages } = props.session;
    const sent = await props.onSend({
      text: message.text,
      ...props.footer.selection,
      nodeIds: message.nodeIds,
      newSession: choice.drafting,
    });
    const { session, choice: shown } = newest.current;
    // A run that began with the message and failed later has it in the conversation.
    const isTold = session.messages.some(
      (told) => told.role === 'user' && told.content.trim() === message.text && !messages.includes(told),
    );
    // A new conversation may have been created before the message failed.
    if (!sent && !isTold) message.putBack(choice.drafting ? shown.draftKey : undefined);
  };
}

async function answerInWords(
  newest: { readonly current: PanelComposerProps },
  run: WaitingRun,
  message: ComposerMessage,
): Promise<void> {
  const { answers, planValues, transientActivity } = newest.current;
  const request = interactionRequest(run.approval.input);
  const isSame = planValues.current?.approvalId === run.approval.id;
  const values = (isSame && planValues.current?.values) || (request ? interactionDefaultValues(request) : {});
  const sent = await answers.answer(run, 'allow_once', { source: 'message', values, message: message.text });
  const failure = newest.current.transientActivity;
  if (!sent || (failure && failure !== transientActivity)) message.putBack();
}
