/*
 * Puts together the sidebar of a project: the way back, the list of canvases, and the buttons for
 * library, community and account. Canvases and conversations come in as props; listedVevavies
 * derives a state for each canvas, and useHeldOrder then keeps the places steady. The component's
 * own state covers only what passes: the open menu, the canvas being renamed, the last refused
 * name and the canvas in question for deletion. Changes go out through the handlers, and the list
 * shows them once the parent passes new props.
 */
import { shownProjectName, shownVevaviTitle } from '../../app/locale/sample-names.js';
import { textLanguage } from '../../app/locale/text-language.js';
import './sidebar.css';
import { Fragment, type ReactNode, useEffect, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import type { AppSnapshot } from '../../../shared/contracts/application.js';
import type { Point } from '../../../shared/contracts/foundation.js';
import type { SessionSummary } from '../../../shared/contracts/workspace.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { isWaitingStatus, waitingStates } from '../../app/replica/session-sets.js';
import { BrandHeader } from '../../app/ui/brand-logo.js';
import { Icon } from '../../app/ui/icon.js';
import { IconButton } from '../../app/ui/icon-button.js';
import { InlineRename } from '../../app/ui/inline-rename.js';
import { PresenceLayer } from '../../app/ui/presence-layer.js';
import { writeAhead } from '../../app/ui/write-ahead.js';
import type { AccountProfile, WindowActions } from '../context/window-parts.js';
import { useHeldOrder } from './use-held-order.js';
import { VevaviDeleteDialog } from './vevavi-delete-dialog.js';
import { VevaviMenu } from './vevavi-menu.js';
import { VevaviRow } from './vevavi-row.js';
import { listedVevavies, openLibrarySessions } from './vevavi-task-state.js';
import { WorkspaceProfileMenu } from './workspace-profile-menu.js';

type Vevavi = AppSnapshot['canvases'][number];

export interface WorkspaceSidebarProps {
  projectName: string;
  canvases: Vevavi[];
  sessions: SessionSummary[];
  /**
   * This set and the unread one may name conversations that are not in `sessions`; those leave
   * their canvas idle.
   */
  busySessionIds: ReadonlySet<string>;
  unreadSessionIds: ReadonlySet<string>;
  activeVevaviId?: string;
  /**
   * While the library is open, no row is marked as the current one, even though activeVevaviId may
   * still be set.
   */
  libraryOpen: boolean;
  profile: AccountProfile;
  actions: WindowActions;
  onBack(): void;
  onSelectVevavi(vevaviId: string): void;
  /** Answers the new canvas, if there is one. */
  onCreateVevavi(): Promise<Vevavi | undefined>;
  /** Answers whether it could be: not while somebody works in its folder. */
  onRenameVevavi(vevaviId: string, title: string): Promise<boolean>;
  onDeleteVevavi(vevaviId: string, deleteFolder: boolean): void;
  /** Says that a canvas cannot be deleted while a task in it goes on. */
  onRefuseDeletion(): void;
  onFetchPaidResults(vevaviId: string): void;
  /** Opens the library; absent where there is none. */
  onOpenLibrary?(): void;
}

export function WorkspaceSidebar(props: WorkspaceSidebarProps): ReactNode {
  const { canvases, actions } = props;
  const { t } = useLocale();
  const projectName = shownProjectName(props.projectName, t);
  // The title for display only. Renaming starts from the stored title of the canvas.
  const titleOf = ({ title }: Vevavi) => shownVevaviTitle(title, props.projectName, t);
  const [profileOpen, setProfileOpen] = useState(false);
  // One value for the whole list, so two canvases can never have their menus open at once.
  const [menu, setMenu] = useState<{ vevavi: Vevavi; place: Point }>();
  // `written` is set only for a canvas just created and holds what was typed while it was being
  // made; `proposed` is a name that was refused before.
  const [renamed, setRenamed] = useState<Vevavi & { written?: string; proposed?: string }>();
  /** What the user has typed for nothing stands in the field the next time. */
  const [refused, setRefused] = useState<{ id: string; title: string }>();
  const [deleted, setDeleted] = useState<Vevavi>();
  // The states are derived anew on each render, but a canvas that changes its state keeps its
  // place.
  const listed = useHeldOrder(listedVevavies(props));
  const list = useActiveRowInView(props.activeVevaviId);
  // The conversations may belong to canvases of other projects. If one waits whose vevaviId is not
  // in this list, the mark goes to the way back.
  const waitsElsewhere = [...waitingStates(props.sessions, 'vevaviId').keys()].some(
    (vevaviId) => !canvases.some(({ id }) => id === vevaviId),
  );
  // These are the conversations that listedVevavies leaves out of the states of the canvases, so
  // their questions are marked here instead of at the open row.
  const libraryWaits = openLibrarySessions(props).some(({ status }) => isWaitingStatus(status));
  const libraryText = t('sidebar.materialLibrary');
  const libraryName = libraryWaits
    ? t('workspace.vevaviWithState', { title: libraryText, state: t('node.status.waitingApproval') })
    : libraryText;
  const backText = t('workspace.backToProjectsFrom', { project: projectName });
  // The reason to go back comes first, and the line break sets it apart in the tooltip.
  const backName = waitsElsewhere ? `${t('workspace.waitingElsewhere')}\n${backText}` : backText;

  const closeMenu = () => setMenu(undefined);
  // Closes the account menu, as opening that one closes this: the two must not be open together.
  const openMenu = (vevavi: Vevavi, place: Point) => {
    setProfileOpen(false);
    setMenu({ vevavi, place });
  };
  // Opens the field for a new name. An idle or finished canvas gets it at once. For one that is
  // running, waiting or paused, or no longer in the list, its present name is sent first, and an
  // answer of `false` ends the attempt without a field.
  const rename = async (vevavi: Vevavi) => {
    const state = listed.find((entry) => entry.vevavi.id === vevavi.id)?.state;
    const mayBeRefused = state !== 'idle' && state !== 'completed';
    // Given its own name again, a canvas that cannot be renamed now says so before anybody has typed another one.
    if (mayBeRefused && !(await props.onRenameVevavi(vevavi.id, vevavi.title))) return;
    // A refused name is proposed only for its own canvas: after "Summer" was refused for A, the
    // field of B opens without it.
    setRenamed({ ...vevavi, proposed: refused?.id === vevavi.id ? refused.title : undefined });
  };
  // Running and waiting canvases are refused here, before any dialog. A paused one goes on to the
  // question like an idle one.
  const askToDelete = (vevavi: Vevavi) => {
    const state = listed.find((entry) => entry.vevavi.id === vevavi.id)?.state;
    // Nobody is asked about what cannot be done. Some paused tasks are no hindrance.
    if (state === 'running' || state === 'waiting') props.onRefuseDeletion();
    else setDeleted(vevavi);
  };

  return (
    <aside className="sidebar">
      <BrandHeader />
      <button type="button" className="sidebar__project" aria-label={backName} title={backName} onClick={props.onBack}>
        <Icon name="chevron" className="icon--small icon--back" />
        <strong className="cut" lang={textLanguage(projectName)}>
          {projectName}
        </strong>
        {waitsElsewhere && <Icon name="harness" className="icon--waiting" />}
      </button>
      <header className="note row sidebar__head">
        <h2>{t('workspace.canvases')}</h2>
        <span className="count">{canvases.length}</span>
        <IconButton
          icon="plus"
          label={t('sidebar.newVevavi')}
          className="icon-btn--small"
          onClick={async () => {
            // Starts before the canvas is asked for, so that the user can type its name while it
            // is being made. What was typed comes back from end() and goes on into the real field.
            const ahead = writeAhead(t('sidebar.vevaviName'), 'is-new');
            const created = await props.onCreateVevavi();
            // Whoever has left the field meanwhile is not drawn back into naming. The field is
            // ended in any case, also when no canvas was made.
            const isLeft = ahead.isLeft();
            const written = await ahead.end();
            // Later, a letter would fall between the two fields.
            if (created && !isLeft) flushSync(() => setRenamed({ ...created, written }));
          }}
        />
      </header>
      <nav ref={list} className="sidebar__list" aria-label={t('workspace.canvasesOf', { project: projectName })}>
        {listed.map((entry) => {
          const { vevavi } = entry;
          // The row stays mounted and is only hidden, while the field stands beside it at the same
          // place in the list.
          const renaming = renamed?.id === vevavi.id;
          return (
            <Fragment key={vevavi.id}>
              <VevaviRow
                listed={entry}
                title={titleOf(vevavi)}
                active={!props.libraryOpen && vevavi.id === props.activeVevaviId}
                hidden={renaming}
                menuOpen={menu?.vevavi.id === vevavi.id}
                onSelect={() => props.onSelectVevavi(vevavi.id)}
                onRename={() => void rename(vevavi)}
                onOpenMenu={(place) => openMenu(vevavi, place)}
                onCloseMenu={closeMenu}
              />
              {renaming && (
                <InlineRename
                  className={`vevavi-row vevavi-row--rename ${renamed.written === undefined ? '' : 'is-new'}`}
                  icon="vevavi"
                  label={t('sidebar.vevaviName')}
                  name={renamed.title}
                  written={renamed.written}
                  proposed={renamed.proposed}
                  onRename={async (title) => {
                    // There is room for one refused name. The next answer to a submitted name
                    // replaces or clears it, whichever canvas it is for.
                    const isDone = await props.onRenameVevavi(vevavi.id, title);
                    setRefused(isDone ? undefined : { id: vevavi.id, title });
                  }}
                  onEnd={() => setRenamed(undefined)}
                />
              )}
            </Fragment>
          );
        })}
      </nav>
      <footer className="sidebar__foot">
        {props.onOpenLibrary && (
          <button
            type="button"
            className="btn"
            data-diagnostic-action="open-material-library"
            aria-pressed={props.libraryOpen}
            aria-expanded={props.libraryOpen}
            aria-label={libraryName}
            title={libraryName}
            onClick={props.onOpenLibrary}
          >
            <Icon name="library" />
            <span className="cut">{libraryText}</span>
            {libraryWaits && <Icon name="harness" className="icon--waiting" />}
          </button>
        )}
        <button
          type="button"
          className="btn"
          title={t('account.joinDiscordCommunity')}
          onClick={() => {
            // The account menu would otherwise stay open, as this button does not belong to it.
            setProfileOpen(false);
            actions.openCommunity();
          }}
        >
          <Icon name="community" />
          <span className="cut">{t('account.joinDiscordCommunity')}</span>
        </button>
        <WorkspaceProfileMenu
          profile={props.profile}
          open={profileOpen}
          onOpenChange={(open) => {
            setProfileOpen(open);
            // Only opening touches the other menu; closing the account menu leaves the menu of a
            // canvas alone.
            if (open) closeMenu();
          }}
          actions={actions}
        />
      </footer>

      <PresenceLayer value={menu}>
        {({ vevavi, place }, phase) => (
          <VevaviMenu
            // One that moves to another canvas takes the focus anew.
            key={vevavi.id}
            title={titleOf(vevavi)}
            place={place}
            phase={phase}
            onClose={closeMenu}
            onRename={() => void rename(vevavi)}
            onDelete={() => askToDelete(vevavi)}
          />
        )}
      </PresenceLayer>
      <PresenceLayer value={deleted} modal>
        {(vevavi, phase) => (
          <VevaviDeleteDialog
            title={titleOf(vevavi)}
            directory={vevavi.directory}
            paidResults={vevavi.paidResults}
            phase={phase}
            onFetchPaid={() => {
              // The dialog goes before the results are fetched, and nothing is deleted on this
              // way.
              setDeleted(undefined);
              props.onFetchPaidResults(vevavi.id);
            }}
            onCancel={() => setDeleted(undefined)}
            onConfirm={(deleteFolder) => {
              // The canvas is the one handed over by the layer, so its id is still at hand once
              // the state has been cleared.
              setDeleted(undefined);
              props.onDeleteVevavi(vevavi.id, deleteFolder);
            }}
          />
        )}
      </PresenceLayer>
    </aside>
  );
}

/** A project may have more canvases than the sidebar shows at once. */
function useActiveRowInView(activeVevaviId: string | undefined) {
  const list = useRef<HTMLElement>(null);
  // Runs after the rows are in the document and again only when another canvas becomes active, so
  // other renders do not undo the user's own scrolling.
  useEffect(() => {
    // The row is found by the class that VevaviRow sets. With no active canvas, or with the
    // library open, there is no such row and nothing scrolls.
    const row = activeVevaviId && list.current?.querySelector('.is-active');
    if (!row) return;
    // Asked right away, the browser would lay out the whole canvas for the answer, and then once more.
    const observer = new IntersectionObserver(([entry]) => {
      // One answer is enough. An observer left running would report again when the user scrolls
      // the row away, and would pull it back.
      observer.disconnect();
      // A ratio of 1 means that the row is wholly visible. At 0.4, for example, the list scrolls,
      // and "nearest" moves it no further than needed.
      if (entry && entry.intersectionRatio < 1) row.scrollIntoView({ block: 'nearest' });
    });
    observer.observe(row);
    // If another canvas becomes active or the sidebar goes before the answer has come, the old row
    // is no longer scrolled to.
    return () => observer.disconnect();
  }, [activeVevaviId]);
  return list;
}
