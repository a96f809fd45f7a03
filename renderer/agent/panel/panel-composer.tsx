/*
 * Draws the place where the user writes: notices, editor, footer and the dialog with the skills.
 * The text is a draft stored under `choice.draftKey`; `useComposer` joins it with the cards
 * selected on the canvas, and `useSend` sends it with regard to the runs that are open. Those runs
 * also decide which menus are locked, whether a message is added to a run, and what the notice
 * offers to stop. Stopping goes the other way: texts that were not heard return to the draft, and
 * their cards to the selection.
 */
import { type ReactNode, type RefObject, useContext, useMemo, useState } from 'react';
import type { AgentDefinition } from '../../../shared/agents/agent-definition-registry.js';
import type { AgentRun } from '../../../shared/contracts/agent-execution.js';
import type { OpenOrder } from '../../../shared/contracts/application.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import type { MessageKey } from '../../app/locale/message-catalog.js';
import { fetchPaidResult } from '../../app/replica/fetch-paid-result.js';
import { useNamedNodes } from '../../app/replica/use-named-nodes.js';
import { useActiveSession, useProviders, useWorkspace } from '../../app/replica/use-workspace.js';
import { PresenceLayer } from '../../app/ui/presence-layer.js';
import { useWork } from '../../app/ui/use-work.js';
import type { VevaviInitialPrompt } from '../../vevavi/context/agent-commands.js';
import { giveUpPaidResult } from '../../vevavi/context/paid-results.js';
import { markSent } from '../../vevavi/context/sent-selection.js';
import { useVevaviView, useWindowParts } from '../../vevavi/context/window-parts.js';
import { turnBefore } from '../../vevavi/rules/agent-turns.js';
import { selectedForMessage } from '../../vevavi/rules/effective-selection.js';
import { composerDrafts } from '../composer/composer-drafts.js';
import type { ComposerEditorHandle } from '../composer/composer-editor.js';
import { ComposerForm } from '../composer/composer-form.js';
import { writtenAs } from '../composer/sent-messages.js';
import { useComposer } from '../composer/use-composer.js';
import { ComposerFooter } from '../composer-footer/composer-footer.js';
import { ComposerRunStatus } from '../composer-footer/composer-run-status.js';
import { modelOptions } from '../composer-footer/footer-selection.js';
import type { ComposerReference } from '../references/composer-reference.js';
import { conversationActivities } from '../references/run-classification.js';
import { type VevaviSelection, vevaviSelectionReferences } from '../references/vevavi-references.js';
import { chosenByHand } from '../skills/skill-copy.js';
import { SkillLibraryDialog } from '../skills/skill-library-dialog.js';
import { SessionSkillsContext, unreadSkills } from '../skills/use-session-skills.js';
import { runStatusText } from '../timeline/activity-texts.js';
import { MembershipButton } from '../timeline/agent-error-notice.js';
import { SelectedMaterials } from './selected-materials.js';
import type { Answers } from './use-answers.js';
import { bringCardsBack, useCardsOfMessage } from './use-cards-of-message.js';
import type { FooterChoices } from './use-footer-choices.js';
import { useSend } from './use-send.js';
import type { SessionChoice } from './use-session-choice.js';
import { useOpenRuns } from './use-timeline.js';

/**
 * `choice`, `footer`, `answers` and `editor` belong to the workspace and are shared with its other
 * parts, so what is changed through them shows there too.
 */
export interface PanelComposerProps {
  initialPrompt?: VevaviInitialPrompt;
  /** The cards that a message can name. */
  mentions: ComposerReference[];
  ui: AgentDefinition['ui'];
  /** Why nothing can be sent at all. */
  blocking?: 'balance' | 'context';
  choice: SessionChoice;
  footer: FooterChoices;
  answers: Answers;
  editor: RefObject<ComposerEditorHandle | null>;
  onSent(): void;
}

/** Where the conversation goes on. Typing draws this part alone again. */
export function PanelComposer(props: PanelComposerProps): ReactNode {
  // `props` is also kept whole, because `useSend` takes all of it.
  const { ui, blocking, choice, footer, editor, initialPrompt } = props;
  const { t } = useLocale();
  const parts = useWindowParts();
  const { agent } = parts;
  const providers = useProviders();
  const sessionId = useActiveSession(({ id }) => id);
  const approvalMode = useActiveSession((session) => session.approvalMode);
  const hasStandingApproval = useActiveSession((session) => session.hasStandingApproval);
  const runs = useOpenRuns(choice.drafting);
  // The run for the notice is chosen in this order: active, approval, interaction. A waiting run
  // that belongs to a card is passed over, so with an approval for a card and an interaction
  // without one, the notice is about the interaction.
  const { activeRun, approvalRun, interactionRun } = runs;
  // What asks for a single card is stopped there.
  const openRun = activeRun ?? [approvalRun, interactionRun].find((run) => run && !run.vevaviNodeId);
  const isBusy = useWorkspace(({ busySessionIds }) => busySessionIds.has(sessionId));
  // While a new conversation is drafted, the session on record is still another one, and its being
  // busy must not hold up the draft. In a busy session sending stays possible if there is an
  // active run, since the message is then added to that run.
  const commandBusy = isBusy && !choice.drafting;
  const isCanvas = ui.surface === 'vevavi';
  useCardsOfMessage(choice.draftKey);
  const composer = useComposer({
    draftKey: choice.draftKey,
    selection: useSelectedCards(isCanvas, choice.draftKey),
    // The key comes as an argument, so the mark is set for the draft that was sent, even if
    // another one is shown by then.
    onSelectionSent: (draftKey) => markSent(parts.view, draftKey),
    onSelectionBack: (draftKey, nodeIds) => bringCardsBack(parts, draftKey, nodeIds),
    initialPrompt: choice.draftKey === initialPrompt?.sessionId ? initialPrompt : undefined,
    // The ref is null until the editor stands in the document; the focus is then simply skipped.
    onInitialPrompt: () => editor.current?.focus(),
  });
  // Whoever has written once knows how.
  const isNew = useActiveSession(({ messages }) => !messages.some(({ role }) => role === 'user'));
  const sessionSkills = useContext(SessionSkillsContext);
  // The context holds all skills of the session; the composer offers only those that a user picks
  // by hand. The memo keeps the list the same between keystrokes.
  const skills = useMemo(() => sessionSkills.filter(chosenByHand), [sessionSkills]);
  // Compared by identity: `unreadSkills` stands for a list that has not been read yet, and that
  // counts as having skills. Only a list that was read and holds none by hand leads to the hint
  // without them. A copy of the constant would not be recognised.
  const hasSkills = skills.length > 0 || sessionSkills === unreadSkills;
  const [skillsOpen, setSkillsOpen] = useState(false);
  const send = useSend(props, runs, composer);
  /** What the agent has not heard would otherwise be lost, or come up with the next task. */
  const stopAndTakeBack = async (runId: string) => {
    // The run is stopped first, since only its answer tells which texts were not heard. If the
    // call fails, the draft stays as it was.
    const unheardTexts = await agent.cancelRun(runId);
    // Each comes before the words that are there.
    for (const text of unheardTexts.toReversed()) {
      // The last text is put back first. With 'A' and 'B' unheard and 'C' in the composer, 'B'
      // goes before 'C' and then 'A' before both, which keeps the order in which they were
      // written.
      const { draft, selectedNodeIds } = writtenAs(text);
      // `sessionId` is the one from when stop was pressed, so the texts return to that
      // conversation even if the user switches during the wait.
      composerDrafts.putBack(sessionId, draft);
      bringCardsBack(parts, sessionId, selectedNodeIds);
    }
  };
  // Since one value names the open menu, opening 'model' while 'mode' is open replaces it, and
  // pressing 'model' again closes it.
  const toggle = (menu: 'mode' | 'model') => () => footer.setOpenMenu(footer.openMenu === menu ? undefined : menu);

  // Has an entry for each value of `blocking` and 'none' for its absence, so the lookup below
  // finds a text in every case. A new reason needs its entry here.
  const placeholders = {
    balance: t('agent.composer.blocked'),
    context: t('agent.composer.contextLoading'),
    none: t(ui.placeholderKey as MessageKey),
  };
  return (
    <>
      <ComposerForm
        composer={composer}
        mentions={props.mentions}
        skills={skills}
        blocked={blocking !== undefined}
        placeholder={placeholders[blocking ?? 'none']}
        hint={
          isCanvas && isNew
            ? t(hasSkills ? 'agent.composer.placeholderNode' : 'agent.composer.placeholderNodeOnly')
            : undefined
        }
        editorRef={editor}
        onSubmit={() => void send()}
        notices={
          <>
            {blocking === 'balance' && <BalanceNotice />}
            {ui.surface === 'material-library' && <SelectedMaterials />}
            {isCanvas && <PaidResultNotice />}
            {openRun && <RunNotice run={openRun} commandBusy={commandBusy} onCancel={stopAndTakeBack} />}
          </>
        }
        footer={
          <ComposerFooter
            blocked={blocking !== undefined}
            sendDisabled={blocking !== undefined || !composer.draft.text.trim() || (commandBusy && !activeRun)}
            appendToRun={activeRun !== undefined}
            onOpenSkills={() => setSkillsOpen(true)}
            mode={{
              mode: approvalMode,
              hasStandingApproval,
              open: footer.openMenu === 'mode',
              locked: Boolean(activeRun ?? approvalRun),
              onToggle: toggle('mode'),
              // The menu closes at once and does not wait for the mode to be stored. The button
              // goes on showing the mode of the session, not the one that was pressed.
              onSelect(mode) {
                footer.setOpenMenu(undefined);
                void agent.setSessionApprovalMode(mode);
              },
            }}
            model={{
              models: modelOptions(providers),
              ...footer.selection,
              open: footer.openMenu === 'model',
              locked: activeRun !== undefined,
              onToggle: toggle('model'),
              onSelect(model, thinkingLevel) {
                footer.select({ model, thinkingLevel });
                // While drafting, the active session is not the conversation that is being
                // written. Setting the model there would change the wrong one, so the choice stays
                // in the footer alone.
                if (!choice.drafting) void agent.setSessionModel(model, thinkingLevel);
              },
            }}
          />
        }
      />
      <PresenceLayer value={skillsOpen || undefined} modal>
        {(_, phase) => (
          <SkillLibraryDialog
            sessionId={sessionId}
            phase={phase}
            onClose={() => setSkillsOpen(false)}
            onChoose={(text) => {
              // If sending is blocked, the dialog stays open and the draft untouched.
              if (blocking) return;
              // The caret goes behind the last character, so that the user writes on after the
              // skill; with a text of six characters it stands at 6.
              composer.edit({ text, caret: text.length });
              setSkillsOpen(false);
              editor.current?.focus();
            }}
          />
        )}
      </PresenceLayer>
    </>
  );
}

/**
 * Gives the cards that go with the next message of this draft. Outside the canvas it gives
 * undefined, but the hooks run all the same, because React needs them in the same order at each
 * drawing.
 */
function useSelectedCards(isCanvas: boolean, draftKey: string): VevaviSelection | undefined {
  const { t } = useLocale();
  // Asked for by draft, because `markSent` notes by draft which cards have gone: a selected card
  // need not go along again.
  const selectedNodeIds = useVevaviView((state) => selectedForMessage(state, draftKey));
  const nodes = useNamedNodes();
  return useMemo(
    () => (isCanvas ? vevaviSelectionReferences({ nodes }, selectedNodeIds, t) : undefined),
    [isCanvas, nodes, selectedNodeIds, t],
  );
}

/**
 * Turns the state of a run into the line above the composer, with the buttons to resume and to
 * stop. Stopping is handed in from the composer, since it also has to put texts back.
 */
function RunNotice({
  run,
  commandBusy,
  onCancel,
}: {
  run: AgentRun;
  commandBusy: boolean;
  onCancel(runId: string): Promise<void>;
}): ReactNode {
  const { locale, t } = useLocale();
  const { agent } = useWindowParts();
  // The turn that this one comes after may belong to a card; only then is there something to name.
  const cardBefore = useActiveSession(({ runs }) => turnBefore(run, runs)?.vevaviNodeId);
  // Without a card before, nothing is found and nothing is shown. A card whose title is missing or
  // empty is named by the word for its kind instead.
  const titleBefore = useNamedNodes().find(({ id }) => id === cardBefore)?.data.title;
  // A paused run that is being woken counts as running already.
  const isWaiting = run.status === 'waiting_approval';
  // A queued run shows as 'queued', but as 'running' once the session is busy with a command. A
  // run that waits for approval is drawn as 'waiting'; its text is still made from this value,
  // which is 'queued' unless the session is busy.
  const status = run.status === 'running' || commandBusy ? 'running' : 'queued';
  const statusText = useActiveSession(({ agentActivity, runs }) =>
    runStatusText(conversationActivities(agentActivity, runs), status, locale),
  );
  return (
    <ComposerRunStatus
      status={isWaiting ? 'waiting' : status}
      statusText={statusText}
      turnAfter={cardBefore && t('agent.run.afterText', { title: titleBefore || t('node.draftKind.text') })}
      startedAt={run.createdAt}
      commandBusy={commandBusy}
      onResume={() => void agent.resumeRun(run.id)}
      onCancel={() => void onCancel(run.id)}
    />
  );
}

/** Tells of what the agent has ordered for no card that is there, and that did not arrive. At a card, that one tells. */
function PaidResultNotice(): ReactNode {
  const { t } = useLocale();
  const { replica } = useWindowParts();
  const order = useWorkspace(({ snapshot }) => {
    const { activeSession, activeVevavi } = snapshot ?? {};
    // The card may have gone since the orders were read.
    const hasCard = ({ targetNodeId }: OpenOrder) => activeVevavi?.nodes.some(({ id }) => id === targetNodeId);
    // Takes the first order that fits; the next one shows when this one is settled. Without an
    // open canvas `hasCard` gives undefined, so each fetchable order counts as having no card.
    return activeSession?.openOrders?.find((open) => open.state === 'fetchable' && !hasCard(open));
  });
  const [isBusy, work] = useWork();
  // May only stand after the hooks: leaving earlier would change their number between drawings.
  if (!order) return null;
  // Makes the handler for either button. Both use the same `work`, so while one is under way both
  // are disabled, and an order is not fetched and given up at once.
  const settle = (by: typeof fetchPaidResult) => () => work(() => by(replica, order));
  return (
    <div className="row balance" role="status">
      <span className="note">{t('directGeneration.notHereYet')}</span>
      <span className="row">
        <button type="button" className="btn btn--small btn--line" disabled={isBusy} onClick={settle(fetchPaidResult)}>
          {t('directGeneration.fetchPaid')}
        </button>
        <button type="button" className="btn btn--small" disabled={isBusy} onClick={settle(giveUpPaidResult)}>
          {t('directGeneration.giveUpPaid')}
        </button>
      </span>
    </div>
  );
}

/**
 * Stands above the editor while `blocking` is 'balance'; the role lets screen readers announce it
 * without taking the focus.
 */
function BalanceNotice(): ReactNode {
  const { t } = useLocale();
  return (
    <div className="row balance" role="status">
      <span>{t('agent.power.exhausted')}</span>
      <span className="note">{t('agent.power.exhaustedHint')}</span>
      <MembershipButton action="top_up" />
    </div>
  );
}
