import './panel.css';
import { type ReactNode, useMemo, useRef, useState } from 'react';
import { agentDefinitionRegistry } from '../../../shared/agents/agent-definitions.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import type { MessageKey } from '../../app/locale/message-catalog.js';
import type { InteractionValues } from '../approvals/interaction-request.js';
import { composerDrafts } from '../composer/composer-drafts.js';
import type { ComposerEditorHandle } from '../composer/composer-editor.js';
import { AgentConversationStarter } from '../composer-footer/agent-conversation-starter.js';
import { composerReference } from '../references/composer-reference.js';
import { useStickToBottom } from '../timeline/use-stick-to-bottom.js';
import { AgentSessionSelector } from './agent-session-selector.js';
import { AgentTimeline } from './agent-timeline.js';
import { type AgentWorkspaceProps, messagingBlock } from './agent-workspace-props.js';
import { PanelComposer } from './panel-composer.js';
import { useAnswers } from './use-answers.js';
import { useConversation } from './use-conversation.js';
import { useFooterChoices } from './use-footer-choices.js';
import { useSessionChoice } from './use-session-choice.js';
import { useStableCallback } from './use-stable-callback.js';

/** The right-hand column: a conversation with the agent, and where it goes on. */
export function AgentWorkspace(props: AgentWorkspaceProps): ReactNode {
  const { vevaviMentions } = props;
  // Another function with every word of an answer would draw every entry again.
  const onOpenMembership = useStableCallback(props.onOpenMembership);
  const { t } = useLocale();
  const definition = agentDefinitionRegistry.get(props.agentDefinitionId);
  const { ui } = definition;
  // The messages of every definition are in the catalog.
  const text = (key: string) => t(key as MessageKey);

  const scroller = useRef<HTMLDivElement>(null);
  const editor = useRef<ComposerEditorHandle>(null);
  const choice = useSessionChoice(props, editor);
  const { drafting, draftKey } = choice;
  const conversation = useConversation(props, drafting);
  const answers = useAnswers((answer) => {
    // The question goes, and with it the button that has the focus. Whoever uses keys goes on in the composer.
    if (document.activeElement?.matches('.decision :focus-visible')) choice.focusEditor();
    return props.onApprovalRespond(answer);
  });
  const footer = useFooterChoices(props, drafting);
  const mentions = useMemo(
    () => vevaviMentions.map((card) => composerReference(card, 'mention', t)),
    [vevaviMentions, t],
  );
  // What the user has set in a waiting plan goes along with an answer in words.
  const planValues = useRef<{ approvalId: string; values: InteractionValues }>(undefined);
  const [sentCount, setSentCount] = useState(0);
  useStickToBottom(scroller, { enabled: true, resetKey: `${draftKey} ${sentCount}`, userCanLeave: true });

  const { items, approvalRun, interactionRun } = conversation;
  const blocking = messagingBlock(props);
  const closeMenus = () => footer.setOpenMenu(undefined);
  return (
    <aside
      className="agent-panel"
      aria-label={text(ui.ariaLabelKey)}
      data-agent-surface={ui.surface}
      data-agent-harness={definition.id}
      data-agent-definition-version={definition.version}
    >
      <AgentSessionSelector
        {...props}
        surface={ui.surface}
        drafting={drafting}
        open={footer.openMenu === 'sessions'}
        onOpenChange={(open) => footer.setOpenMenu(open ? 'sessions' : undefined)}
        onSelect={(sessionId) => {
          closeMenus();
          choice.select(sessionId);
        }}
        onCreate={() => {
          closeMenus();
          choice.create();
        }}
      />
      <div ref={scroller} className="agent-panel__timeline">
        {items.length || approvalRun || interactionRun ? (
          <AgentTimeline
            key={draftKey}
            {...{ items, scroller, mentions, approvalRun, interactionRun, answers, onOpenMembership }}
            onInteractionValues={(approvalId, values) => {
              planValues.current = { approvalId, values };
            }}
          />
        ) : (
          <AgentConversationStarter
            title={text(ui.emptyTitleKey)}
            description={text(ui.emptyDescriptionKey)}
            starters={ui.starters.map(({ labelKey, prompt }) => ({ id: labelKey, label: text(labelKey), prompt }))}
            disabled={blocking === 'balance'}
            onStart={(prompt) => {
              if (blocking) return;
              composerDrafts.writeText(draftKey, prompt);
              choice.focusEditor();
            }}
          />
        )}
      </div>
      <PanelComposer
        {...props}
        {...{ conversation, choice, footer, answers, editor, planValues }}
        ui={ui}
        onSent={() => setSentCount((count) => count + 1)}
      />
    </aside>
  );
}
