import type { MouseEvent, ReactNode } from 'react';
import { PresenceLayer } from '../../app/ui/presence-layer.js';
import type { VevaviContext, VevaviStageProps } from '../context/vevavi-context.js';
import { restoreNode, toggleTrash } from '../navigation/node-navigation.js';
import { VevaviMenuHost } from '../navigation/vevavi-menu-host.js';
import { VevaviNodeTypeMenu } from '../navigation/vevavi-node-type-menu.js';
import { VevaviTrashPanel } from '../navigation/vevavi-trash-panel.js';
import { beginNode } from '../workspace/begin-node.js';
import { createGroup, importNodes, quickAlign, redo, undo } from '../workspace/vevavi-edits.js';
import { GroupButton } from './group-button.js';
import { NavigableVevavi } from './navigable-vevavi.js';
import { VevaviToolBar } from './vevavi-tool-bar.js';

const edits = { importNodes, quickAlign, undo, redo, toggleTrash };

/**
 * The canvas with what floats over it. While the material library is open the canvas lies hidden below it, so that it
 * keeps its view and selection.
 */
export function VevaviStage({ context, flowView, menu }: VevaviStageProps): ReactNode {
  const { view, t } = context;
  const { libraryOpen } = context.library;
  const { createNodeRequest } = view.state;
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it only leaves the focus where it is.
    <section ref={context.stage} className="stage" onMouseDown={leaveFocusOnVevavi}>
      <div className={`stage__vevavi ${libraryOpen ? 'is-covered' : ''}`} inert={libraryOpen}>
        <NavigableVevavi context={context} flowView={flowView} />
        <GroupButton context={context} onCreateGroup={createGroup} />
        <VevaviMenuHost
          menu={menu}
          createNodeClientPoint={createNodeRequest?.clientPoint}
          createNodeHeading={createNodeRequest?.sourceNodeIds?.length ? t('nodeType.createFromNode') : undefined}
          onCreateNode={(kind) => void beginNode(context, kind)}
        />
      </div>
      <VevaviToolBar
        context={context}
        edits={edits}
        newNodeMenu={<NewNodeMenu context={context} />}
        trashPanel={<TrashPanel context={context} />}
      />
    </section>
  );
}

/** A click on a tool serves the cards: the next key is for them, not for the tool. */
function leaveFocusOnVevavi(event: MouseEvent): void {
  if (event.target instanceof Element && event.target.closest('.bar button')) event.preventDefault();
}

function NewNodeMenu({ context }: { context: VevaviContext }): ReactNode {
  const { createNodeRequest } = context.view.state;
  const isOpen = createNodeRequest !== undefined && !createNodeRequest.clientPoint;
  return (
    <PresenceLayer value={isOpen || undefined}>
      {() => <VevaviNodeTypeMenu onSelect={(kind) => void beginNode(context, kind)} />}
    </PresenceLayer>
  );
}

function TrashPanel({ context }: { context: VevaviContext }): ReactNode {
  const { view, conversation } = context;
  return (
    <PresenceLayer value={view.state.trashOpen || undefined}>
      {(_, phase) => (
        <VevaviTrashPanel
          nodes={conversation?.trash ?? []}
          phase={phase}
          onClose={() => view.update({ trashOpen: false })}
          onRestore={(nodeId) => void restoreNode(context, nodeId)}
        />
      )}
    </PresenceLayer>
  );
}
