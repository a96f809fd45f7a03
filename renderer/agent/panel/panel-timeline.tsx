/*
 * Shows either the running conversation or a starter for a first prompt. The drafting flag goes
 * into useOpenRuns, whose result feeds useTimeline, and both decide the choice.
 */
import type { ReactNode } from 'react';
import type { AgentDefinition } from '../../../shared/agents/agent-definition-registry.js';
import { AgentConversationStarter } from '../composer-footer/agent-conversation-starter.js';
import { AgentTimeline, type AgentTimelineProps } from './agent-timeline.js';
import type { SessionChoice } from './use-session-choice.js';
import { useOpenRuns, useTimeline } from './use-timeline.js';

/** The conversation, or how to begin one. */
export function PanelTimeline({
  ui,
  choice: { drafting, draftKey },
  startingBlocked,
  onStart,
  ...timeline
}: Pick<AgentTimelineProps, 'answers' | 'scroller' | 'mentions'> & {
  ui: AgentDefinition['ui'];
  choice: SessionChoice;
  startingBlocked: boolean;
  onStart(prompt: string): void;
}): ReactNode {
  const open = useOpenRuns(drafting);
  const items = useTimeline(drafting, open);
  // A run that waits for an answer counts even without items, or its question would be hidden
  // behind the starter.
  if (items.length || open.approvalRun || open.interactionRun) {
    // The key remounts the timeline for another draft, so local state does not carry over.
    return <AgentTimeline key={draftKey} items={items} {...open} {...timeline} />;
  }
  return <AgentConversationStarter ui={ui} disabled={startingBlocked} onStart={onStart} />;
}
