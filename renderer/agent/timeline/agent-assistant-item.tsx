/*
 * Draws one assistant activity in the order thinking, reply, error, and leaves out each part that
 * is missing.
 */
import type { ReactNode } from 'react';
import { AgentErrorNotice } from './agent-error-notice.js';
import { AgentThinking } from './agent-thinking.js';
import { MessageResponse } from './message-response.js';
import type { ActivityItem } from './timeline-items.js';

/** The agent speaking: what it thinks, what it says, what went wrong. */
export function AgentAssistantItem({
  item: { activity, suppressAssistantContent },
}: {
  item: ActivityItem;
}): ReactNode {
  // Suppressing the content hides only the reply; thinking and the error stay. A failed activity
  // without a recorded error gets no notice here.
  const { status, content, thinking, error } = activity;
  return (
    <div className="turn turn--agent">
      {thinking && <AgentThinking activity={activity} />}
      {content && !suppressAssistantContent && <MessageResponse text={content} animating={status === 'running'} />}
      {status === 'failed' && error && <AgentErrorNotice failure={error} />}
    </div>
  );
}
