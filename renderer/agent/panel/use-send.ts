/*
 * Gives the composer its send action. A press is first checked against what is under way, then the
 * message is taken out of the composer and goes either to the agent as a prompt or to a waiting
 * plan as its answer. Both ways end by settling the message: it has arrived, or it is put back.
 */
import { parsePiSessionSlashCommand } from '../../../shared/agents/session-slash-commands.js';
import type { ActiveSession } from '../../../shared/contracts/application.js';
import type { WorkspaceReplica } from '../../app/replica/workspace-state.js';
import { useNewest } from '../../app/ui/use-newest.js';
import { useWindowParts, type WindowParts } from '../../vevavi/context/window-parts.js';
import { chosenValues, interactionRequest } from '../approvals/interaction-request.js';
import type { Composer, ComposerMessage } from '../composer/use-composer.js';
import type { OpenRuns, WaitingRun } from './open-runs.js';
import type { PanelComposerProps } from './panel-composer.js';

/** Sends what has been written: as a message, or as the answer to a plan that waits. */
export function useSend(
  props: PanelComposerProps,
  { activeRun, interactionRun }: OpenRuns,
  composer: Composer,
): () => Promise<void> {
  const parts = useWindowParts();
  const { replica } = parts;
  // Read after the await, when props still holds the choice from the drawing in which the send
  // began.
  const newestChoice = useNewest(props.choice);

  return async () => {
    const { choice, onSent } = props;
    // Read before the send, to compare with later: only a message whose id is missing here can
    // count as newly told, so an older one with the same words proves nothing.
    const session = activeSession(replica);
    const isBusy = session !== undefined && replica.getState().busySessionIds.has(session.id);
    // Busy without an open run that could explain it. A draft is exempt, since it goes to a new
    // conversation.
    const isUnderWay = isBusy && !choice.drafting && !activeRun && !interactionRun;
    if (props.blocking || isUnderWay) return;
    // Taken only after the checks above, so that a refused press leaves the text alone.
    const message = composer.take();
    if (!message) return;
    onSent();
    // A command is no answer: taken for one, it would agree to the plan.
    const isCommand = parsePiSessionSlashCommand(message.text) !== undefined;
    if (interactionRun && !isCommand) return answerInWords(props, replica, interactionRun, message);

    const sent = await sendMessage(parts, props, message);
    // A run that began with the message and failed later has it in the conversation.
    const isTold = activeSession(replica)?.messages.some(
      (told) =>
        told.role === 'user' &&
        told.content.trim() === message.text &&
        !session?.messages.some(({ id }) => id === told.id),
    );
    // A new conversation may have been created before the message failed.
    if (sent || isTold) message.arrived();
    else message.putBack(choice.drafting ? newestChoice.current.draftKey : undefined);
  };
}

async function sendMessage(
  { agent, library }: WindowParts,
  { footer, choice }: PanelComposerProps,
  { text: prompt, nodeIds: selectedNodeIds }: ComposerMessage,
): Promise<boolean> {
  // With the library open, its context goes along instead of the selected cards, never both.
  const { libraryOpen, workspaceContext } = library.getState();
  return agent.sendPrompt({
    prompt,
    ...footer.selection,
    ...(libraryOpen ? { workspaceContext } : { selectedNodeIds }),
    ...(choice.drafting && { newSession: libraryOpen ? 'material-library' : 'vevavi' }),
  });
}

function activeSession(replica: WorkspaceReplica): ActiveSession | undefined {
  return replica.getState().snapshot?.activeSession;
}

async function answerInWords(
  { answers }: PanelComposerProps,
  replica: WorkspaceReplica,
  run: WaitingRun,
  message: ComposerMessage,
): Promise<void> {
  // A refusal may show only as a new failure in the state, so the failure is read before and
  // after; one that was there already is not blamed on this answer.
  const lastFailure = () => replica.getState().transientAgentFailures.get(activeSession(replica)?.id ?? '');
  const failureBefore = lastFailure();
  const request = interactionRequest(run.approval.input);
  const values = request ? chosenValues(run.approval.id, request) : {};
  const sent = await answers.answer(run, 'allow_once', { source: 'message', values, message: message.textWithCards });
  const failure = lastFailure();
  // Nothing is sent while an answer to the same question is on its way, and the words then return
  // to the composer.
  if (!sent || (failure && failure !== failureBefore)) message.putBack();
  else message.arrived();
}
