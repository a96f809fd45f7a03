import './panel.css';
import { type ReactNode, useRef, useState } from 'react';
import { agentDefinitionRegistry } from '../../../shared/agents/agent-definitions.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import type { MessageKey } from '../../app/locale/message-catalog.js';
import { useActiveSession, useWorkspace } from '../../app/replica/use-workspace.js';
import type { InteractionValues } from '../approvals/interaction-request.js';
import { composerDrafts } from '../composer/composer-drafts.js';
import type { ComposerEditorHandle } from '../composer/composer-editor.js';
import { SessionSkillsContext, useSessionSkills } from '../skills/use-session-skills.js';
import { useStickToBottom } from '../timeline/use-stick-to-bottom.js';
import { AgentSessionSelector } from './agent-session-selector.js';
import { type AgentWorkspaceProps, messagingBlock } from './agent-workspace-props.js';
import { PanelComposer } from './panel-composer.js';
import { PanelTimeline } from './panel-timeline.js';
import { useAnswers } from './use-answers.js';
import { useFooterChoices } from './use-footer-choices.js';
import { useSessionChoice } from './use-session-choice.js';

/** The right-hand column: a conversation with the agent, and where it goes on. */
export function AgentWorkspace(props: AgentWorkspaceProps): ReactNode {
  const { t } = useLocale();
  const definition = agentDefinitionRegistry.get(props.agentDefinitionId);
  const { ui } = definition;

  const scroller = useRef<HTMLDivElement>(null);
  const editor = useRef<ComposerEditorHandle>(null);
  const choice = useSessionChoice(props, editor);
  const { drafting, draftKey } = choice;
  const answers = useAnswers((answer) => {
    // The question goes, and with it the button that has the focus. Whoever uses keys goes on in the composer.
    if (document.activeElement?.matches('.decision :focus-visible')) choice.focusEditor();
    return props.onApprovalRespond(answer);
  });
  const footer = useFooterChoices(drafting);
  const skills = useSessionSkills(
    useActiveSession(({ id }) => id),
    footer.key,
  );
  // What the user has set in a waiting plan goes along with an answer in words.
  const planValues = useRef<{ approvalId: string; values: InteractionValues }>(undefined);
  const [sentCount, setSentCount] = useState(0);
  useStickToBottom(scroller, { enabled: true, resetKey: `${draftKey} ${sentCount}`, userCanLeave: true });

  const blocking = useWorkspace((state) => messagingBlock(state, props));
  const closeMenus = () => footer.setOpenMenu(undefined);
  return (
    <aside
      className="agent-panel"
      // The messages of every definition are in the catalog.
      aria-label={t(ui.ariaLabelKey as MessageKey)}
      data-agent-surface={ui.surface}
      data-agent-harness={definition.id}
      data-agent-definition-version={definition.version}
    >
      <AgentSessionSelector
        sessions={props.sessions}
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
      <SessionSkillsContext value={skills}>
        <div ref={scroller} className="agent-panel__timeline">
          <PanelTimeline
            ui={ui}
            choice={choice}
            scroller={scroller}
            vevaviMentions={props.vevaviMentions}
            answers={answers}
            startingBlocked={blocking === 'balance'}
            onStart={(prompt) => {
              if (blocking) return;
              composerDrafts.writeText(draftKey, prompt);
              choice.focusEditor();
            }}
            onInteractionValues={(approvalId, values) => {
              planValues.current = { approvalId, values };
            }}
            onRetry={(runId) => void props.onRetry(runId)}
            onOpenMembership={props.onOpenMembership}
          />
        </div>
        <PanelComposer
          {...props}
          ui={ui}
          blocking={blocking}
          choice={choice}
          footer={footer}
          answers={answers}
          editor={editor}
          planValues={planValues}
          onSent={() => setSentCount((count) => count + 1)}
        />
      </SessionSkillsContext>
    </aside>
  );
}
