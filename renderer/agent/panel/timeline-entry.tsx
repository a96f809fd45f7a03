/*
 * Draws one entry of a conversation, choosing the component by the type of the item and, for an
 * activity, by its tool name, kind and status. Each entry passes through a memo, which skips
 * unchanged ones, then through an error boundary, and only then reaches the choice. Nothing is
 * shared between entries, so one that fails to draw leaves its neighbours standing. Messages of
 * the user take the longest way, because their card references are first matched with the cards as
 * they are now.
 */
import { Component, memo, type ReactNode } from 'react';
import { untitledNodeTitle } from '../../../shared/vevavi/vevavi-reference.js';
import { reportClientError } from '../../app/errors/report-client-error.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { Icon } from '../../app/ui/icon.js';
import { AgentInteractionCard } from '../approvals/agent-interaction-card.js';
import {
  interactionDefaultValues,
  parseInteractionRequest,
  parseInteractionResponse,
} from '../approvals/interaction-request.js';
import { plainText } from '../approvals/plain-text.js';
import { copyMessage } from '../composer/composer-clipboard.js';
import { TimelineMessageBody } from '../composer/timeline-message-body.js';
import { type ComposerReference, displayTitle } from '../references/composer-reference.js';
import { withoutIds } from '../references/named-with-id.js';
import { withoutGenerationSettings } from '../references/node-work.js';
import { activityFailure, systemActivityText } from '../timeline/activity-texts.js';
import { AgentAssistantItem } from '../timeline/agent-assistant-item.js';
import { AgentErrorNotice } from '../timeline/agent-error-notice.js';
import { AgentProcessDisclosure } from '../timeline/agent-process-disclosure.js';
import { AgentToolActivityItem } from '../timeline/agent-tool-activity-item.js';
import { EventWords } from '../timeline/delivered-cards.js';
import { MessageResponse } from '../timeline/message-response.js';
import { rememberedWords } from '../timeline/remembered-words.js';
import {
  type ActivityItem,
  interactionToolName,
  isSameItem,
  type MessageItem,
  type TimelineItem,
} from '../timeline/timeline-items.js';

/**
 * The memo compares references by identity, not by content: a new array with equal cards draws the
 * entry again, so callers should pass the same array while nothing has changed.
 */
interface TimelineEntryProps {
  item: TimelineItem;
  /** The tool waits for an answer: its question stands at the end of the conversation. */
  awaitingApproval: boolean;
  /** The cards that it may show; empty for entries that show none. */
  references: ComposerReference[];
}

/** An entry is drawn again only when it has changed: a conversation has thousands of them, and one of them grows. */
export const TimelineEntry = memo(
  function TimelineEntry(props: TimelineEntryProps): ReactNode {
    // The boundary has to be the parent: React boundaries catch errors from their children, not
    // from themselves or from the component that draws them.
    return (
      <EntryBoundary>
        <EntryContent {...props} />
      </EntryBoundary>
    );
  },
  (before, after) =>
    isSameItem(before.item, after.item) &&
    before.awaitingApproval === after.awaitingApproval &&
    before.references === after.references,
);

/**
 * The order of the checks matters. An answered plan and remembered words are picked out before the
 * general tool case, which would otherwise draw those of kind tool as ordinary steps.
 */
function EntryContent({ item, awaitingApproval, references }: TimelineEntryProps): ReactNode {
  const { t } = useLocale();
  if (item.type === 'process') return <AgentProcessDisclosure items={item.items} />;
  if (item.type === 'message') return <MessageEntry message={item.message} references={references} />;
  const { activity } = item;
  if (activity.toolName === interactionToolName) return <AnsweredInteraction item={item} references={references} />;
  if (activity.kind === 'assistant') return <AgentAssistantItem item={item} />;
  const remembered = rememberedWords(activity);
  if (remembered !== undefined) {
    return (
      <div className="event">
        <Icon name="agent" />
        <p className="event__words">
          {t(activity.toolName === 'memory_remove' ? 'agent.forgotten' : 'agent.remembered', {
            words: plainText(remembered),
          })}
        </p>
      </div>
    );
  }
  if (activity.kind === 'tool') {
    return <AgentToolActivityItem activity={activity} awaitingApproval={awaitingApproval} recovered={item.recovered} />;
  }
  // Only activities that are neither assistant nor tool get this far: a failed one becomes an
  // error notice, any other a single line of text.
  if (activity.status === 'failed') return <AgentErrorNotice failure={activityFailure(activity)} />;
  return (
    <div className="event">
      <Icon name="agent" />
      <p>{systemActivityText(activity, t)}</p>
    </div>
  );
}

/** A message of more characters is no question, but material that the user brings along. */
const longMessage = 280;

function MessageEntry({
  message,
  references,
}: {
  message: MessageItem['message'];
  references: ComposerReference[];
}): ReactNode {
  const { t } = useLocale();
  const { kind, role, content } = message;
  if (kind === 'event') {
    return (
      <div className="event">
        <Icon name="vevavi" />
        {role === 'system' ? <EventWords message={message} /> : <MessageResponse text={content} />}
      </div>
    );
  }
  // From here on events are already dealt with, so whatever is not from the assistant is drawn as
  // a turn of the user.
  if (role === 'assistant') {
    return (
      <div className="turn turn--agent">
        <MessageResponse text={content} />
      </div>
    );
  }
  // Stripped before its length is measured, so ids and generation settings do not count towards a
  // long message: 280 remaining characters are still short, 281 are long.
  const written = withoutIds(withoutGenerationSettings(content));
  // Stays undefined for a message that carries no references; the body then gets the references of
  // the panel instead, and nothing as attached.
  const own = message.references?.map(({ nodeId, marker, title }): ComposerReference => {
    const card = references.find(({ token }) => token === nodeId);
    // A card without a title is called by what it is now.
    const shownTitle = title === untitledNodeTitle && card ? card.title : displayTitle(title);
    // The order of the spread matters: the card adds its picture, while token, title and marker
    // come from the message. If the card is no longer found, the spread adds nothing and the
    // reference still has its title.
    return { ...card, token: nodeId, title: shownTitle || t('agent.unnamedNode'), composerToken: marker };
  });
  return (
    <div
      className={`turn turn--user ${written.length > longMessage ? 'is-long' : ''}`}
      onCopy={(event) => copyMessage(event.nativeEvent)}
    >
      <TimelineMessageBody text={written} references={own?.length ? own : references} attached={own ?? []} />
    </div>
  );
}

/** The plan as it was answered. While it waits, its card stands at the end of the conversation. */
function AnsweredInteraction({
  item: { activity },
  references,
}: {
  item: ActivityItem;
  references: ComposerReference[];
}): ReactNode {
  const request = parseInteractionRequest(activity.input);
  // A request that cannot be parsed draws nothing, just like one that is still running.
  if (activity.status === 'running' || !request) return null;
  // An output that cannot be parsed falls back to the default values of the request. Every status
  // but completed is shown as cancelled.
  return (
    <AgentInteractionCard
      references={references}
      request={request}
      disabled
      drawText={(text) => <MessageResponse text={text} />}
      response={
        parseInteractionResponse(activity.output) ?? { source: 'form', values: interactionDefaultValues(request) }
      }
      resolvedStatus={activity.status === 'completed' ? 'submitted' : 'cancelled'}
    />
  );
}

/** The agent writes anything. An entry that cannot be drawn must not take the window with it. */
class EntryBoundary extends Component<{ children: ReactNode }, { failed: boolean }> {
  /**
   * Goes from false to true and is not set back here, so the notice stays for as long as this
   * boundary is mounted.
   */
  override state = { failed: false };

  /**
   * Runs while React is still rendering, so it may only return the new state; reporting, a side
   * effect, waits for componentDidCatch.
   */
  static getDerivedStateFromError() {
    return { failed: true };
  }

  override componentDidCatch(error: unknown): void {
    reportClientError('renderer.timeline-entry-failed', error);
  }

  override render(): ReactNode {
    return this.state.failed ? (
      <AgentErrorNotice failure={{ category: 'unknown', source: 'system' }} />
    ) : (
      this.props.children
    );
  }
}
