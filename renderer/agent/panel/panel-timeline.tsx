import type { ReactNode, RefObject } from 'react';
import type { AgentDefinition } from '../../../shared/agents/agent-definition-registry.js';
import { AgentConversationStarter } from '../composer-footer/agent-conversation-starter.js';
import type { ComposerReference } from '../references/composer-reference.js';
import { AgentTimeline, type AgentTimelineProps } from './agent-timeline.js';
import type { SessionChoice } from './use-session-choice.js';
import { useOpenRuns, useTimeline } from './use-timeline.js';

/** The conversation, or how to begin one. */
export function PanelTimeline({
  ui,
  choice: { drafting, draftKey },
  scroller,
  mentions,
  startingBlocked,
  onStart,
  ...handlers
}: Pick<AgentTimelineProps, 'answers'> & {
  ui: AgentDefinition['ui'];
  choice: SessionChoice;
  scroller: RefObject<HTMLElement | null>;
  mentions: ComposerReference[];
  startingBlocked: boolean;
  onStart(prompt: string): void;
}): ReactNode {
  const open = useOpenRuns(drafting);
  const items = useTimeline(drafting, open);
  const { approvalRun, interactionRun } = open;
  if (items.length || approvalRun || interactionRun) {
    return (
      <AgentTimeline
        key={draftKey}
        items={items}
        scroller={scroller}
        mentions={mentions}
        approvalRun={approvalRun}
        interactionRun={interactionRun}
        {...handlers}
      />
    );
  }
  return <AgentConversationStarter ui={ui} disabled={startingBlocked} onStart={onStart} />;
}
