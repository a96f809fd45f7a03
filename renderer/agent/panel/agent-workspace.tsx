/*
 * Draws the column of the conversation: the selector on top, the timeline in its scroller, the
 * composer below. Whether the library is open decides which agent definition is used, and that one
 * supplies the surface, the label and the texts of the parts. What several parts need is held here
 * and handed down: the choice of session, the answers to questions, the footer's choices and the
 * refs to scroller and editor. A message that went is reported back through `onSent`, which renews
 * the key by which the view sticks to the end.
 */
import './panel.css';
import { type ReactNode, useMemo, useRef, useState } from 'react';
import { agentMessagingBlocked } from '../../../shared/agents/account-capabilities.js';
import { agentDefinitionRegistry } from '../../../shared/agents/agent-definitions.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import type { MessageKey } from '../../app/locale/message-catalog.js';
import { useNamedNodes } from '../../app/replica/use-named-nodes.js';
import { useActiveSession, useWorkspace } from '../../app/replica/use-workspace.js';
import type { VevaviInitialPrompt } from '../../vevavi/context/agent-commands.js';
import { useMaterialLibraryState, useWindowParts } from '../../vevavi/context/window-parts.js';
import { composerDrafts } from '../composer/composer-drafts.js';
import type { ComposerEditorHandle } from '../composer/composer-editor.js';
import { vevaviNodeReferences } from '../references/vevavi-references.js';
import { SessionSkillsContext, useSessionSkills } from '../skills/use-session-skills.js';
import { useStickToBottom } from '../timeline/use-stick-to-bottom.js';
import { AgentSessionSelector } from './agent-session-selector.js';
import { PanelComposer } from './panel-composer.js';
import { PanelTimeline } from './panel-timeline.js';
import { useAnswers } from './use-answers.js';
import { useFooterChoices } from './use-footer-choices.js';
import { useSessionChoice } from './use-session-choice.js';

/** The right-hand column: a conversation with the agent of the canvas, or with that of the library while it is open. */
export function AgentWorkspace({ initialPrompt }: { initialPrompt?: VevaviInitialPrompt }): ReactNode {
  const { t } = useLocale();
  const { agent } = useWindowParts();
  const libraryOpen = useMaterialLibraryState((library) => library.libraryOpen);
  // True only while the library is open and its context is not there yet. On the canvas this is
  // false, whatever the library's state holds.
  const isReadingLibrary = useMaterialLibraryState((library) => libraryOpen && !library.workspaceContext);
  const definition = agentDefinitionRegistry.get(libraryOpen ? 'material-library-agent' : 'vevavi-agent');
  const { ui } = definition;
  const nodes = useNamedNodes();
  // With the library open no card can be named, so the list is empty. The memo hands on the same
  // list until the nodes, the language or the surface change.
  const mentions = useMemo(() => (libraryOpen ? [] : vevaviNodeReferences({ nodes }, t)), [libraryOpen, nodes, t]);
  const isPoor = useWorkspace(({ authSnapshot }) => agentMessagingBlocked(authSnapshot.account));
  // If both reasons hold, 'balance' is shown, since the arrival of the context would not lift it.
  const blocking = isPoor ? 'balance' : isReadingLibrary ? 'context' : undefined;

  const scroller = useRef<HTMLDivElement>(null);
  const editor = useRef<ComposerEditorHandle>(null);
  const choice = useSessionChoice(editor);
  const { drafting, draftKey } = choice;
  const answers = useAnswers((answer) => {
    // The question goes, and with it the button that has the focus. Whoever uses keys goes on in the composer.
    if (document.activeElement?.matches('.decision :focus-visible')) choice.focusEditor();
    // The focus has to be looked at before this call: once the question is answered, the button
    // can no longer be found.
    return agent.respondApproval(answer);
  });
  const footer = useFooterChoices(drafting);
  const shownSessionId = useActiveSession(({ id }) => id);
  const skills = useSessionSkills(shownSessionId, footer.key);
  const [sentCount, setSentCount] = useState(0);
  // Conversation and count together make the key. After a send, 'a 0' becomes 'a 1', so the view
  // returns to the end even if the user had scrolled up; switching to another draft does the same.
  useStickToBottom(scroller, { enabled: true, resetKey: `${draftKey} ${sentCount}`, userCanLeave: true });

  // The session list and the footer's menus share this one value, so clearing it closes whichever
  // is open.
  const closeMenus = () => footer.setOpenMenu(undefined);
  return (
    <aside
      className="agent-panel"
      // The messages of every definition are in the catalog.
      aria-label={t(ui.ariaLabelKey as MessageKey)}
      data-agent-surface={ui.surface}
      data-agent-harness={definition.id}
      data-agent-definition-version={definition.version}
      onDrop={({ dataTransfer }) => {
        // What is dropped here goes with the next message. Words go to where they are dropped.
        const isWritten = dataTransfer.types.includes('text/plain');
        // A dropped file brings no 'text/plain', so the composer gets the focus. If the caret is
        // already in the composer, it is left where it stands.
        if (!isWritten && !document.activeElement?.matches('.composer [contenteditable]')) choice.focusEditor();
      }}
    >
      <AgentSessionSelector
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
            mentions={mentions}
            answers={answers}
            startingBlocked={blocking === 'balance'}
            onStart={(prompt) => {
              // The timeline is told of 'balance' alone, so a start while the context still loads
              // is turned away here. Otherwise the prompt becomes the draft and is not sent: the
              // user can still change it.
              if (blocking) return;
              composerDrafts.writeText(draftKey, prompt);
              choice.focusEditor();
            }}
          />
        </div>
        <PanelComposer
          initialPrompt={initialPrompt}
          mentions={mentions}
          ui={ui}
          blocking={blocking}
          choice={choice}
          footer={footer}
          answers={answers}
          editor={editor}
          onSent={() => setSentCount((count) => count + 1)}
        />
      </SessionSkillsContext>
    </aside>
  );
}
