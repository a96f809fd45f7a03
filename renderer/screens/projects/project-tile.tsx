/*
 * Draws one project as a tile: a large button with cover and facts, the menu beside it, and a name
 * field that takes their place during a rename. The tile keeps no state of its own. Which tile is
 * renamed, has its menu open or takes the Tab key comes in through the props, and each wish of the
 * user goes back out through a callback. Both the menu button and a right click lead to the same
 * menu.
 */
import type { ReactNode } from 'react';
import type { ProjectSummary } from '../../../shared/contracts/workspace.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { shownProjectName } from '../../app/locale/sample-names.js';
import { textLanguage } from '../../app/locale/text-language.js';
import type { WaitingState } from '../../app/replica/session-sets.js';
import { formatRelativeTime } from '../../app/ui/format-relative-time.js';
import { Icon } from '../../app/ui/icon.js';
import { InlineRename } from '../../app/ui/inline-rename.js';
import { shownFolder } from './listed-projects.js';
import { ProjectMenu, type ProjectMenuActions } from './project-menu.js';
import sampleCover from './sample-cover.webp';

export interface ProjectTileProps {
  project: ProjectSummary;
  vevaviCount: number;
  /** An agent there does nothing without the user. */
  waiting?: WaitingState;
  /** The project that shows what can be made here. */
  sample: boolean;
  /** A data address. */
  cover?: string;
  renaming: boolean;
  menuOpen: boolean;
  /** The one to which the Tab key leads. The arrow keys go on from there. */
  inTabOrder: boolean;
  actions: ProjectMenuActions;
  /**
   * Reports a new name only. The field stays until `onRenameEnd` makes the caller clear
   * `renaming`.
   */
  onRename(name: string): void;
  onRenameEnd(): void;
  onMenuOpenChange(open: boolean): void;
}

export function ProjectTile(props: ProjectTileProps): ReactNode {
  // The bundled picture stands in only when the sample project has no cover of its own. Other
  // projects without one keep undefined and get the icon.
  const { project, cover = props.sample ? sampleCover : undefined } = props;
  const { t } = useLocale();
  // Conditions that fail leave false or undefined in the list, and `filter(Boolean)` drops them
  // before joining. A covered sample with a closed menu gets `project--sample is-covered`.
  const state = [props.sample && 'project--sample', cover && 'is-covered', props.menuOpen && 'has-menu'];
  return (
    <article className={`project ${state.filter(Boolean).join(' ')}`}>
      <button
        type="button"
        className="project__open"
        data-diagnostic-action="open-project"
        data-project-id={project.id}
        hidden={props.renaming}
        tabIndex={props.inTabOrder ? 0 : -1}
        onClick={props.actions.open}
        onContextMenu={(event) => {
          // Keeps the browser's own context menu away. The request is for open and not a toggle,
          // so a second right click leaves the menu open.
          event.preventDefault();
          props.onMenuOpenChange(true);
        }}
      >
        <ProjectCover source={cover} />
        <ProjectFacts {...props} />
      </button>
      <div className="project__menu-place" hidden={props.renaming}>
        <ProjectMenu
          projectName={shownProjectName(project.name, t)}
          open={props.menuOpen}
          inTabOrder={props.inTabOrder}
          actions={props.actions}
          onOpenChange={props.onMenuOpenChange}
        />
      </div>
      {props.renaming && (
        <>
          <ProjectCover source={cover} />
          <InlineRename
            className="project__rename"
            icon="collection"
            label={t('project.create.nameLabel')}
            name={project.name}
            onRename={props.onRename}
            onEnd={props.onRenameEnd}
          />
        </>
      )}
    </article>
  );
}

/**
 * The image has an empty `alt` because the project's name is written next to it. It cannot be
 * dragged, so a press that moves a little does not pick up the picture.
 */
function ProjectCover({ source }: { source?: string }): ReactNode {
  if (!source) {
    return (
      <span className="project__cover picture-box">
        <Icon name="collection" />
      </span>
    );
  }
  return (
    <span className="project__cover">
      <img src={source} alt="" aria-hidden="true" draggable={false} decoding="async" />
    </span>
  );
}

function ProjectFacts({ project, vevaviCount, waiting, sample }: ProjectTileProps): ReactNode {
  const { t, locale } = useLocale();
  const name = shownProjectName(project.name, t);
  // The full path serves as the tooltip, while the visible text is the short form, such as
  // `~/Work/Spring tea`.
  const path = project.folder?.path;
  // The sample shows a hint, a project with a folder shows its path, and one without says so. A
  // folder managed by the application yields undefined from `shownFolder`, and the line is then
  // left out altogether.
  const place = sample ? t('projects.sampleHint') : path ? shownFolder(project) : t('projects.unboundFolder');
  // The hint of the sample says how many there are.
  const count = !sample && t('projects.vevaviCount', { count: vevaviCount });
  // The time is there for each project, so when the sample's `count` is false the note holds the
  // time alone, with no separator before it.
  const time = t('projects.updatedAt', { time: formatRelativeTime(project.updatedAt, locale) });
  return (
    <>
      <strong className="project__name">
        <Icon name="collection" />
        <span className="cut" dir="auto" lang={textLanguage(name)} title={name}>
          {name}
        </span>
      </strong>
      {place && (
        <span className={`project__place ${sample ? '' : 'cut'}`} title={sample ? place : path}>
          {place}
        </span>
      )}
      <span className="note">
        {waiting && (
          <strong className="project__waiting">
            {t(waiting === 'paused' ? 'workspace.sessionPaused' : 'node.status.waitingApproval')}
          </strong>
        )}
        {[count, time].filter(Boolean).join(' · ')}
      </span>
    </>
  );
}
