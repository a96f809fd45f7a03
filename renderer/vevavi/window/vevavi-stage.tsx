import { type DragEvent, type MouseEvent, type ReactNode, useEffect, useEffectEvent, useRef, useState } from 'react';
import { useLocale } from '../../app/locale/locale-provider.js';
import { useActiveVevavi } from '../../app/replica/use-workspace.js';
import { MaterialLibraryScreen } from '../../screens/material-library/material-library-screen.js';
import { materialVersionsType } from '../context/material-drag.js';
import type { VevaviContext } from '../context/vevavi-context.js';
import { useMaterialLibraryState, useVevaviView } from '../context/window-parts.js';
import { showPlacedCards } from '../navigation/node-navigation.js';
import { VevaviMenuHost } from '../navigation/vevavi-menu-host.js';
import { ArrivingFiles } from '../workspace/arriving-files.js';
import { beginNode } from '../workspace/begin-node.js';
import { vevaviContextMenu } from '../workspace/node-menu.js';
import { useMenuDismissal } from '../workspace/use-menu-dismissal.js';
import { useStrayClicks } from '../workspace/use-stray-clicks.js';
import { dragOverVevavi, dropOnVevavi } from '../workspace/vevavi-drops.js';
import { GroupButton } from './group-button.js';
import { NavigableVevavi } from './navigable-vevavi.js';
import { VevaviToolBar } from './vevavi-tool-bar.js';

/**
 * The canvas with what floats over it. While the material library is open the canvas lies hidden below it, so that it
 * keeps its view and selection. It shows once a material is carried away from its place, to be dropped on it.
 */
export function VevaviStage({ context }: { context: VevaviContext }): ReactNode {
  const libraryOpen = useMaterialLibraryState((state) => state.libraryOpen);
  const [isAside, setAside] = useState(false);
  const dragStart = useRef({ clientX: 0, clientY: 0 });
  const isCovered = libraryOpen && !isAside;
  const strayClicks = useStrayClicks();
  useAwayFolder(context);
  useEffect(() => {
    if (!libraryOpen) void showPlacedCards(context);
  }, [libraryOpen, context]);
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it only leaves the focus where it is.
    <section
      ref={context.stage}
      className="stage"
      {...strayClicks}
      onMouseDown={leaveFocusOnVevavi}
      // There is none during a drag: this one has ended, even if the material that was dragged has left the page.
      onPointerMove={isAside ? () => setAside(false) : undefined}
    >
      {/* biome-ignore lint/a11y/noStaticElementInteractions: things may be dropped wherever the canvas shows. */}
      <div
        className={`stage__vevavi ${isCovered ? 'is-covered' : ''}`}
        inert={isCovered}
        onDragEnter={dragOverVevavi}
        onDragOver={dragOverVevavi}
        onDrop={(event) => void dropOnVevavi(context, event)}
      >
        <NavigableVevavi context={context} />
        <ArrivingFiles context={context} />
        <GroupButton context={context} />
        <VevaviMenus context={context} />
      </div>
      {libraryOpen ? (
        // biome-ignore lint/a11y/noStaticElementInteractions: it only hears of the materials in it.
        <div
          className={`stage__library ${isAside ? 'is-aside' : ''}`}
          onDragStart={({ clientX, clientY }) => {
            dragStart.current = { clientX, clientY };
          }}
          onDragOver={(event) => {
            if (isCarriedAway(event, dragStart.current)) setAside(true);
          }}
          onDragEnd={() => setAside(false)}
        >
          <MaterialLibraryScreen />
        </div>
      ) : (
        <VevaviToolBar context={context} />
      )}
    </section>
  );
}

/** A hand that trembles while it clicks carries nothing away. */
const leastWay = 40;

/** Over the list beside the materials, they are for one of the collections there. */
function isCarriedAway(
  { clientX, clientY, dataTransfer, target }: DragEvent,
  start: Pick<DragEvent, 'clientX' | 'clientY'>,
): boolean {
  const way = Math.hypot(clientX - start.clientX, clientY - start.clientY);
  const isOverMaterials = target instanceof Element && target.closest('.library__content') !== null;
  return way > leastWay && isOverMaterials && dataTransfer.types.includes(materialVersionsType);
}

/** Says once that the files of the canvas are missing, before the user works on and wonders. */
function useAwayFolder({ setError }: VevaviContext): void {
  const { t } = useLocale();
  const awayId = useActiveVevavi(({ id, isFolderAway }) => (isFolderAway ? id : undefined));
  const tell = useEffectEvent(() => setError(t('agentError.detail.project_folder_unavailable.message')));
  useEffect(() => {
    if (awayId !== undefined) tell();
  }, [awayId]);
}

/** A click on a tool serves the cards: the next key is for them, not for the tool. */
function leaveFocusOnVevavi(event: MouseEvent): void {
  if (event.target instanceof Element && event.target.closest('.bar button')) event.preventDefault();
}

/** The menus that the canvas opens under the pointer: of cards, of its ground, and for a new card. */
function VevaviMenus({ context }: { context: VevaviContext }): ReactNode {
  const { t } = useLocale();
  const contextMenu = useVevaviView((state) => state.contextMenu);
  const createNodeRequest = useVevaviView((state) => state.createNodeRequest);
  // Nothing of the canvas while no menu is asked for.
  const vevavi = useActiveVevavi(({ nodes, vevaviHistory }) => (contextMenu ? { nodes, vevaviHistory } : undefined));
  useMenuDismissal();
  const { length: sourceCount = 0 } = createNodeRequest?.sourceNodeIds ?? [];
  return (
    <VevaviMenuHost
      menu={contextMenu && vevavi && vevaviContextMenu(context, { ...vevavi, request: contextMenu, t })}
      createNodeClientPoint={createNodeRequest?.clientPoint}
      createNodeHeading={
        sourceCount ? t(sourceCount > 1 ? 'nodeType.createFromNodes' : 'nodeType.createFromNode') : undefined
      }
      onCreateNode={(kind) => void beginNode(context, kind)}
    />
  );
}
