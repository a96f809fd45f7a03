/*
 * Shows the projects as tiles that can be searched, sorted, renamed and reached by keyboard.
 * Search and order produce one list of ids, and the tiles, the restored focus and the Tab stop all
 * follow it. The ids of the open menu and of the renamed project are kept here rather than in the
 * tiles. Opening, renaming and creating go to `actions`, while covers and deletion go up to the
 * parent, which has the dialogs for them.
 */
import {
  type KeyboardEvent,
  type ReactNode,
  type RefObject,
  useDeferredValue,
  useEffect,
  useId,
  useMemo,
  useRef,
  useState,
} from 'react';
import type { VevaviSummary } from '../../../shared/contracts/vevavi.js';
import type { ProjectSummary, SessionSummary } from '../../../shared/contracts/workspace.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { waitingStates } from '../../app/replica/session-sets.js';
import { boxAfterKey } from '../../app/ui/box-after-key.js';
import { claimFocus } from '../../app/ui/claim-focus.js';
import { Icon } from '../../app/ui/icon.js';
import { SearchField } from '../../app/ui/search-field.js';
import { hasProjectFolder, listedProjects, type ProjectOrder } from './listed-projects.js';
import type { ProjectCovers } from './local-project-cover-store.js';
import { ProjectTile } from './project-tile.js';
import type { ProjectsHomeActions } from './projects-home.js';
import { SortMenu } from './sort-menu.js';

export function RecentProjects(props: {
  projects: ProjectSummary[];
  canvases: VevaviSummary[];
  sessions: SessionSummary[];
  covers: ProjectCovers;
  sampleProjectId?: string;
  leftProjectId?: string;
  actions: ProjectsHomeActions;
  onChooseCover(project: ProjectSummary): void;
  onRemoveCover(projectId: string): void;
  onDelete(project: ProjectSummary): void;
}): ReactNode {
  const { projects, canvases, covers, actions, onChooseCover } = props;
  const { t, locale } = useLocale();
  const headingId = useId();
  const [search, setSearch] = useState('');
  const [order, setOrder] = useState<ProjectOrder>('updated');
  // A single id, so opening one menu closes any other. The id of the renamed project works the
  // same way.
  const [menuProjectId, setMenuProjectId] = useState<string>();
  const [renamedId, setRenamedId] = useState<string>();
  // Counted again only when the list of canvases is replaced, not at each letter typed into the
  // search.
  const vevaviCounts = useMemo(() => countByProject(canvases), [canvases]);
  const waiting = waitingStates(props.sessions, 'projectId');
  // Hundreds of tiles must not hold up the typing.
  const shownSearch = useDeferredValue(search);
  const listed = listedProjects(projects, { search: shownSearch, order, locale });
  const ids = listed.map(({ id }) => id);
  const tiles = useProjectFocus(ids, props.leftProjectId);
  const keys = useKeysOnTiles(ids);

  return (
    <section className="home__section" aria-labelledby={headingId}>
      <header className="home__head">
        <p className="eyebrow">{t('projects.recent.eyebrow')}</p>
        <h2 id={headingId}>{t('projects.recent.heading')}</h2>
        <SearchField
          type="search"
          value={search}
          placeholder={t('projects.search.placeholder')}
          aria-label={t('projects.search.label')}
          onSearch={setSearch}
        />
        <SortMenu order={order} onChange={setOrder} />
      </header>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the tiles are buttons, and this only moves between them. */}
      <div ref={tiles} className="projects" onFocus={keys.arrive} onKeyDown={keys.press}>
        <button type="button" className="project project--new" onClick={actions.createProject}>
          <span className="project__cover picture-box">
            <Icon name="plus" />
          </span>
          <strong className="project__name">{t('sidebar.newProject')}</strong>
          <span className="project__place">{t('projects.newHint')}</span>
        </button>
        {projects.length === 0 && (
          <section className="empty">
            <h3>{t('projects.empty.heading')}</h3>
            <button type="button" className="btn btn--solid" onClick={actions.createProject}>
              <Icon name="plus" />
              {t('sidebar.newProject')}
            </button>
          </section>
        )}
        {listed.map((project) => {
          const { id } = project;
          // The same lookup gives the tile its picture and decides on the removal entry, which
          // exists only for a stored cover. The sample's bundled picture therefore cannot be
          // removed.
          const cover = covers[id];
          return (
            <ProjectTile
              key={id}
              project={project}
              vevaviCount={vevaviCounts.get(id) ?? 0}
              waiting={waiting.get(id)}
              sample={id === props.sampleProjectId}
              cover={cover?.dataUrl}
              renaming={id === renamedId}
              menuOpen={id === menuProjectId}
              inTabOrder={id === keys.place}
              actions={{
                open: () => actions.openProject(id),
                rename: () => setRenamedId(id),
                ...(hasProjectFolder(project) && { revealFolder: () => actions.revealProjectFolder(id) }),
                chooseCover: () => onChooseCover(project),
                ...(cover && { removeCover: () => props.onRemoveCover(id) }),
                delete: () => props.onDelete(project),
              }}
              onRename={(name) => actions.renameProject(id, name)}
              onRenameEnd={() => setRenamedId(undefined)}
              onMenuOpenChange={(open) => setMenuProjectId(open ? id : undefined)}
            />
          );
        })}
        {projects.length > 0 && listed.length === 0 && (
          <p className="count" role="status">
            {t('projects.noResults')}
          </p>
        )}
      </div>
    </section>
  );
}

/** The user goes on at the project from which they come, or in the place of one that is gone. */
function useProjectFocus(ids: string[], leftProjectId?: string): RefObject<HTMLDivElement | null> {
  const tiles = useRef<HTMLDivElement>(null);
  const known = useRef<string[]>(undefined);
  // A string compares by content, while `ids` is a new array at each render. The effect thus runs
  // only when the ids or their order change; the ids must not contain commas.
  const newest = ids.join();
  useEffect(() => {
    // Splitting an empty string gives one empty entry, which the filter takes out.
    const listed = newest.split(',').filter(Boolean);
    // The first run looks up the project the user has left, later runs the first id that has
    // vanished since. Going from `tea,radio,ferry` to `tea,ferry` gives place 1, where `ferry` now
    // stands.
    const place = known.current
      ? known.current.findIndex((id) => !listed.includes(id))
      : listed.indexOf(leftProjectId ?? '-');
    known.current = listed;
    // Additions and a new order give -1 and leave the focus alone. `known` is already updated by
    // then, so the next comparison starts from the present list.
    if (place < 0) return;
    return claimFocus(() => {
      // Matches come in document order, and the button for a new project stands first, so the rest
      // line up with the places in `listed`.
      const [create, ...projects] = tiles.current?.querySelectorAll<HTMLElement>(tileSelector) ?? [];
      // If the last project went, its place is past the end and the new last one is taken. With no
      // projects left, the button for a new one is.
      return projects[place] ?? projects.at(-1) ?? create;
    });
  }, [newest, leftProjectId]);
  return tiles;
}

const tileSelector = '.project--new, .project__open';

/** The projects are one stop for the Tab key, and the arrow keys lead from one to the next: there may be hundreds. */
function useKeysOnTiles(ids: string[]) {
  // The remembered tile is the Tab stop while it is listed; otherwise the first one is, so a
  // search that hides it does not leave the tiles out of reach. It counts again once it is back in
  // the list.
  const [lastPlace, setLastPlace] = useState<string>();
  return {
    place: lastPlace !== undefined && ids.includes(lastPlace) ? lastPlace : ids[0],
    arrive({ target }: React.FocusEvent) {
      // Focus on the menu button inside a tile counts for that tile too. The button for a new
      // project contains no `.project__open` and changes nothing.
      const tile = target.closest('.project')?.querySelector<HTMLElement>('.project__open');
      if (tile) setLastPlace(tile.dataset.projectId);
    },
    press(event: KeyboardEvent<HTMLElement>) {
      // Combinations with these keys are left to the browser and the system.
      if (event.ctrlKey || event.altKey || event.metaKey) return;
      const tiles = [...event.currentTarget.querySelectorAll<HTMLElement>(tileSelector)];
      // The choice rests on where the tiles are on screen, since the number in a row changes with
      // the width of the window.
      const next = boxAfterKey(
        tiles.map((tile) => tile.getBoundingClientRect()),
        tiles.indexOf(event.target as HTMLElement),
        { key: event.key, viewHeight: window.innerHeight },
      );
      // Without a target the key keeps its usual effect.
      if (next === undefined) return;
      event.preventDefault();
      // Moving the focus also runs `arrive`, which makes this tile the new Tab stop.
      tiles[next]!.focus();
    },
  };
}

function countByProject(canvases: VevaviSummary[]): ReadonlyMap<string, number> {
  const counts = new Map<string, number>();
  // Two canvases of one project take its count from 0 to 1 to 2. Projects without canvases get no
  // entry, so the reader supplies the zero.
  for (const { projectId } of canvases) counts.set(projectId, (counts.get(projectId) ?? 0) + 1);
  return counts;
}
