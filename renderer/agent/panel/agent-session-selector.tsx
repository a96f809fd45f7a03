/*
 * Draws the panel's head: a button with the title of the shown conversation, the list that it
 * opens, and a button for a new one. Whether the list is open, and what happens on a choice, is up
 * to the caller through the props. Button and list take their sessions from the same
 * `useListedSessions`, so a dot on the button stands for a conversation that can be found in the
 * list. Running and unread marks come from the workspace state and are combined with each
 * session's stored status.
 */
import type { ReactNode } from 'react';
import type { SessionSummary } from '../../../shared/contracts/workspace.js';
import { supportedLocales } from '../../../shared/copy/locale.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { textLanguage } from '../../app/locale/text-language.js';
import { type Translate, translate } from '../../app/locale/translate.js';
import { useActiveSession, useWorkspace } from '../../app/replica/use-workspace.js';
import { ChoiceList, ListedChoice } from '../../app/ui/choice-list.js';
import { formatCompactRelativeTime } from '../../app/ui/format-relative-time.js';
import { Icon, WorkingMark } from '../../app/ui/icon.js';
import { IconButton } from '../../app/ui/icon-button.js';
import { PresenceLayer } from '../../app/ui/presence-layer.js';
import { useMenuAtButton } from '../../app/ui/use-menu-at-button.js';
import { vevaviSessionsByMembership } from '../../vevavi/context/shown-conversation.js';
import { useMaterialLibraryState } from '../../vevavi/context/window-parts.js';

export interface AgentSessionSelectorProps {
  surface: string;
  /** A new conversation is being written: none of the listed ones is shown. */
  drafting: boolean;
  /**
   * Held by the caller; the button and the menu hook ask for a change through `onOpenChange`.
   */
  open: boolean;
  onOpenChange(open: boolean): void;
  onSelect(sessionId: string): void;
  onCreate(): void;
}

/** What conversations of the library are called when they begin, stored in the language of that time. */
const libraryTitles = new Set(supportedLocales.map((locale) => translate(locale, 'material.agentTitle')));

/**
 * A library title stored in any supported language is shown in the present one, so a conversation
 * begun in Chinese reads in English after a switch. Any other title stays as written apart from
 * outer spaces, and a blank one falls back to the name for a new conversation.
 */
export function sessionDisplayTitle(title: string, t: Translate): string {
  if (libraryTitles.has(title)) return t('material.agentTitle');
  return title.trim() || t('agent.session.new');
}

/** The head of the panel: which conversation this is, the way to the others and to a new one. */
export function AgentSessionSelector(props: AgentSessionSelectorProps): ReactNode {
  const { drafting, open, onOpenChange } = props;
  const { t } = useLocale();
  const { id: shownId, title: shownTitle } = useActiveSession((session) => ({ id: session.id, title: session.title }));
  const unreadSessionIds = useWorkspace((state) => state.unreadCompletedSessionIds);
  const { container, button } = useMenuAtButton(open, () => onOpenChange(false));
  const title = drafting ? t('agent.session.new') : sessionDisplayTitle(shownTitle, t);
  // The open conversation is left out even while a new one is being drafted. In the list it can
  // then carry an unread mark, since nothing counts as shown there.
  const hasNews = useListedSessions().some(({ id }) => id !== shownId && unreadSessionIds.has(id));
  return (
    <header className="row agent-panel__head">
      <div ref={container} className="session-selector">
        <button
          ref={button}
          type="button"
          className="btn"
          aria-haspopup="listbox"
          aria-expanded={open}
          title={title}
          onClick={() => onOpenChange(!open)}
        >
          {props.surface === 'material-library' && <Icon name="library" />}
          <span className="cut" lang={textLanguage(title)}>
            {title}
          </span>
          {hasNews && <span className="dot" role="img" aria-label={t('agent.session.unreadOther')} />}
          <Icon name="chevron" className="icon--small icon--down" />
        </button>
        <PresenceLayer value={open || undefined}>{() => <SessionList {...props} />}</PresenceLayer>
      </div>
      <IconButton icon="plus" label={t('agent.session.new')} onClick={props.onCreate} />
    </header>
  );
}

function useListedSessions(): SessionSummary[] {
  const vevaviId = useActiveSession((session) => session.vevaviId);
  const { libraryOpen, agentSessionIds: librarySessionIds } = useMaterialLibraryState((state) => state);
  // Before there is a snapshot the list is built from no sessions, so callers get an array in
  // either case.
  return useWorkspace(({ snapshot }) =>
    vevaviSessionsByMembership({ sessions: snapshot?.sessions ?? [], vevaviId, libraryOpen, librarySessionIds }),
  );
}

function SessionList(props: AgentSessionSelectorProps): ReactNode {
  const { drafting } = props;
  const shownId = useActiveSession((session) => session.id);
  const busySessionIds = useWorkspace((state) => state.busySessionIds);
  const unreadSessionIds = useWorkspace((state) => state.unreadCompletedSessionIds);
  const { t, locale } = useLocale();
  // An unreadable date gives NaN, which `|| 0` turns into the oldest possible place here; NaN in
  // the comparison would leave the order undefined. `toSorted` copies, so the array from the hook
  // is not reordered.
  const listed = useListedSessions().toSorted(
    (left, right) => (Date.parse(right.updatedAt) || 0) - (Date.parse(left.updatedAt) || 0),
  );
  // Taken once per render, so that all ages in the list are measured from the same moment.
  const now = Date.now();
  return (
    <ChoiceList label={t('agent.session.switch')} className="session-menu">
      {listed.map(({ id, title: storedTitle, status, updatedAt }) => {
        const title = sessionDisplayTitle(storedTitle, t);
        const isShown = !drafting && id === shownId;
        // The busy set covers the time in which a command from this window awaits its answer; the
        // status covers a run that the snapshot already knows. Either is enough.
        const isRunning = busySessionIds.has(id) || status === 'running';
        const isUnread = unreadSessionIds.has(id) && !isShown;
        // The first match wins, so news is named only for a conversation that is not running,
        // waiting or paused. The dot follows its own rule: a paused conversation with unread
        // results reads as paused and still has the dot, while a running one shows the working
        // mark instead.
        const state = isRunning
          ? t('agent.session.inProgress')
          : status === 'waiting_approval'
            ? t('agent.tool.waitingApproval')
            : status === 'paused'
              ? t('workspace.sessionPaused')
              : isUnread
                ? t('agent.tool.completed')
                : formatCompactRelativeTime(updatedAt, now, locale);
        return (
          <ListedChoice
            key={id}
            isChosen={isShown}
            className="menu__item--two"
            title={title}
            onClick={() => props.onSelect(id)}
          >
            <span className="cut" lang={textLanguage(title)}>
              {title}
              <small>{state}</small>
            </span>
            {isRunning && <WorkingMark />}
            {isUnread && !isRunning && <span className="dot" />}
          </ListedChoice>
        );
      })}
    </ChoiceList>
  );
}
