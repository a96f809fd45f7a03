/*
 * Draws the conversation as an ordered list and sets the agent's open questions among its entries.
 * `useRecentItems` decides how much of the history is shown; each shown item becomes one entry,
 * and then up to two questions, an approval and an interaction, are inserted at places counted in
 * those same items. Answers leave through `answers.answer`, and `answeringIds` silences and
 * disables a question while its answer is under way. The list is a polite live region, so entries
 * that should not be read out have to switch that off themselves.
 */
import { type ReactNode, type RefObject, useEffect } from 'react';
import type { InteractionResponse } from '../../../shared/contracts/agent-execution.js';
import { keptTexts } from '../../app/bridge/kept-texts.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { useWorkspaceReplica } from '../../app/replica/use-workspace.js';
import { AgentInlineApproval } from '../approvals/agent-inline-approval.js';
import { AgentInteractionCard } from '../approvals/agent-interaction-card.js';
import { approvalCapabilityLabel, approvalPresentation } from '../approvals/approval-presentation.js';
import { interactionRequest } from '../approvals/interaction-request.js';
import type { ComposerReference } from '../references/composer-reference.js';
import { MessageResponse } from '../timeline/message-response.js';
import { ShowResults } from '../timeline/show-results.js';
import { interactionToolName, type TimelineItem } from '../timeline/timeline-items.js';
import { TryAgain } from '../timeline/try-again.js';
import type { OpenRuns, WaitingRun } from './open-runs.js';
import { TimelineEntry } from './timeline-entry.js';
import type { Answers } from './use-answers.js';
import { useRecentItems } from './use-recent-items.js';

export interface AgentTimelineProps extends Pick<OpenRuns, 'approvalRun' | 'interactionRun'> {
  items: TimelineItem[];
  scroller: RefObject<HTMLElement | null>;
  /** What the cards of the canvas look like. */
  mentions: ComposerReference[];
  answers: Answers;
}

/**
 * One shared array, so that entries without cards get the same prop at each render. A fresh `[]`
 * would count as a change every time.
 */
const noReferences: ComposerReference[] = [];

/** What was said and done, and at its end what the agent asks. Make a new one for each conversation. */
export function AgentTimeline(props: AgentTimelineProps): ReactNode {
  const { items, mentions, approvalRun, interactionRun, answers } = props;
  const { t } = useLocale();
  const { shown, olderMark, olderCount } = useRecentItems(items, props.scroller);
  const askingCallId = approvalRun?.approval.toolCallId;
  const liveUnlessAnswered = ({ approval }: WaitingRun) => (answers.answeringIds.has(approval.id) ? 'off' : undefined);
  // Kept one to one with `shown`, because the places of the questions are indexes into it. The
  // first `olderCount` entries are silenced like the agent's work: they are history brought in
  // above, not news.
  const entries = shown.map((item, index) => (
    <li
      key={item.id}
      className={entryClass(item)}
      aria-busy={item.type === 'activity' && item.activity.status === 'running'}
      aria-live={isWork(item) || index < olderCount ? 'off' : undefined}
    >
      <TimelineEntry
        item={item}
        awaitingApproval={askingCallId !== undefined && isCall(item, askingCallId)}
        references={showsCards(item) ? mentions : noReferences}
      />
    </li>
  ));
  const questions = [
    interactionRun && {
      place: placeOfQuestion(shown, interactionRun),
      entry: (
        <li key={interactionRun.approval.id} aria-live={liveUnlessAnswered(interactionRun)}>
          <PendingInteraction {...props} run={interactionRun} />
        </li>
      ),
    },
    approvalRun && {
      place: placeOfQuestion(shown, approvalRun),
      entry: (
        <li key={approvalRun.approval.id} aria-live={liveUnlessAnswered(approvalRun)}>
          <PendingApproval run={approvalRun} answers={answers} />
        </li>
      ),
    },
  ].flatMap((question) => question ?? []);
  // From the end, so that the places before stay true. One that the user answers stays the same when a message comes below.
  for (const { place, entry } of questions.toSorted((one, other) => other.place - one.place)) {
    // With places 3 and 5, the one at 5 goes in first and 3 still points to the right entry. If
    // both are 5, the sort keeps the interaction first; the approval is then inserted at 5 too and
    // ends up above it.
    entries.splice(place, 0, entry);
  }
  return (
    <ol className="timeline" aria-label={t('agent.activityStream')} aria-live="polite">
      {shown.length < items.length && <li ref={olderMark} aria-hidden="true" />}
      {entries}
      <ShowResults />
      <TryAgain />
    </ol>
  );
}

/**
 * The role alone is not enough: entries of another kind under the user's role do not count as
 * something the user wrote.
 */
const isUserMessage = (item: TimelineItem) =>
  item.type === 'message' && item.message.role === 'user' && item.message.kind === 'message';

/** Steps that follow each other form one table. */
function entryClass(item: TimelineItem): string | undefined {
  if (isUserMessage(item)) return 'is-question';
  return item.type === 'activity' && item.activity.kind === 'tool' ? 'is-step' : undefined;
}

/** The end, or before what the user has written since: a question belongs to the message for which it is asked. */
function placeOfQuestion(items: TimelineItem[], { approval }: WaitingRun): number {
  // In the order message, call, text, message, the call is at 1 and the next user message at 3, so
  // the question goes in at 3. If the call is not among the shown items, `call` is -1, no message
  // qualifies and the question goes to the end.
  const call = items.findLastIndex((item) => isCall(item, approval.toolCallId));
  const next = items.findIndex((item, index) => call >= 0 && index > call && isUserMessage(item));
  return next < 0 ? items.length : next;
}

/**
 * Tells the items that are not read out: the composer tells what the agent does, and its answer comes once more as a
 * message when it is complete.
 */
function isWork(item: TimelineItem): boolean {
  // Messages and system activity remain for the live region to read out.
  return item.type === 'process' || (item.type === 'activity' && item.activity.kind !== 'system');
}

function isCall(item: TimelineItem, toolCallId: string): boolean {
  if (item.type !== 'activity') return false;
  const { id } = item.activity;
  // An activity may carry the bare call id or one with a prefix. The colon guards against partial
  // matches: "a:12" belongs to call "12", "a:112" does not.
  return id === toolCallId || id.endsWith(`:${toolCallId}`);
}

function showsCards(item: TimelineItem): boolean {
  // Among activities, the interaction tool's alone can show cards. For messages the "@" test is
  // deliberately wide: a text with a stray "@" gets the mentions needlessly, but one that names a
  // card is not missed.
  if (item.type === 'activity') return item.activity.toolName === interactionToolName;
  return item.type === 'message' && Boolean(item.message.references?.length || item.message.content.includes('@'));
}

/**
 * Disabled by approval id while the answer is on its way, so a second decision is not given for
 * the same question. A different approval is not affected.
 */
function PendingApproval({ run, answers }: { run: WaitingRun; answers: Answers }): ReactNode {
  const { t, locale } = useLocale();
  const { approval } = run;
  return (
    <AgentInlineApproval
      {...approvalPresentation(approval, t)}
      contextLabel={approvalCapabilityLabel(approval, locale)}
      input={approval.input}
      allowedDecisions={approval.allowedDecisions}
      disabled={answers.answeringIds.has(approval.id)}
      onDecision={(decision) => void answers.answer(run, decision)}
    />
  );
}

function PendingInteraction({ run, answers, mentions }: AgentTimelineProps & { run: WaitingRun }): ReactNode {
  const { approval } = run;
  const replica = useWorkspaceReplica();
  // All the work is in the cleanup, which runs when the card goes away or its ids change. It asks
  // the replica for the state at that moment, since the `run` from the last render would still say
  // that it is waiting.
  useEffect(
    () => () => {
      // In another conversation the question may still stand.
      const now = replica.getState().snapshot?.activeSession?.runs.find(({ id }) => id === run.id);
      const isWaiting = now?.status === 'waiting_approval' && now.approval?.id === approval.id;
      // The kept text goes only when the run is found and no longer waits for this approval. A run
      // that is not in the open session tells nothing about the question, so what was written
      // stays for the user's return.
      if (now && !isWaiting) keptTexts.forget(`plan:${approval.id}`);
    },
    [replica, run.id, approval.id],
  );
  // Input that cannot be read as a request draws nothing, though its list item remains. The return
  // has to stay below the hooks, which must run at every render.
  const request = interactionRequest(approval.input);
  if (!request) return null;
  return (
    <AgentInteractionCard
      questionId={approval.id}
      references={mentions}
      request={request}
      disabled={answers.answeringIds.has(approval.id)}
      drawText={(text) => <MessageResponse text={text} />}
      onConfirm={(executionMode, values) => {
        // `executionMode` is left out altogether when there is none, instead of being sent as
        // undefined. Declining sends no response, just the decision.
        const response: InteractionResponse = { source: 'form', values, ...(executionMode && { executionMode }) };
        void answers.answer(run, 'allow_once', response);
      }}
      onDecline={() => void answers.answer(run, 'deny')}
    />
  );
}
