/*
 * Draws the tools above the canvas and turns a press into a change of the view or an edit. What is
 * open, the mode and whether a step can be undone are read from the stores, so the bar keeps no
 * copy of them. Edits that should be seen on the canvas go through one wrapper, which closes the
 * trash and hides the material library before it starts them. All buttons share one component,
 * which looks after labels, the busy state and the focus.
 */
import { type ReactNode, useState } from 'react';
import { isContentNode } from '../../../shared/contracts/is-content-node.js';
import type { VevaviHistoryEntry } from '../../../shared/contracts/vevavi.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { useActiveVevavi, useWorkspace } from '../../app/replica/use-workspace.js';
import type { IconName } from '../../app/ui/icon.js';
import { IconButton } from '../../app/ui/icon-button.js';
import { PresenceLayer } from '../../app/ui/presence-layer.js';
import { useReturnedFocus } from '../../app/ui/use-returned-focus.js';
import { useWork } from '../../app/ui/use-work.js';
import type { VevaviContext } from '../context/vevavi-context.js';
import { useVevaviView } from '../context/window-parts.js';
import { toggleTrash } from '../navigation/node-navigation.js';
import { VevaviNodeTypeMenu } from '../navigation/vevavi-node-type-menu.js';
import { VevaviTrashPanel } from '../navigation/vevavi-trash-panel.js';
import { beginNode } from '../workspace/begin-node.js';
import { canStep } from '../workspace/can-step.js';
import { restoreNode } from '../workspace/restore-node.js';
import { goThroughHistory, importNodes, quickAlign, redo, undo } from '../workspace/vevavi-edits.js';
import { HistorySteps } from './history-steps.js';

/** The tools of the canvas, in the middle above it. */
export function VevaviToolBar({ context }: { context: VevaviContext }): ReactNode {
  const { view, library } = context;
  const { t } = useLocale();
  // A menu that was opened on the canvas stands at the place where the card is to lie.
  const newNodeOpen = useVevaviView(({ createNodeRequest: request }) => request !== undefined && !request.clientPoint);
  // Each value has a selector of its own and not a shared object, so a change of one leaves the
  // results of the others equal.
  const interactionMode = useVevaviView((state) => state.interactionMode);
  const trashOpen = useVevaviView((state) => state.trashOpen);
  const trashLoading = useVevaviView((state) => state.trashLoading);
  const [aligning, align] = useWork();
  const canUndo = useWorkspace(({ snapshot }) => canStep(snapshot, 'undo'));
  const canRedo = useWorkspace(({ snapshot }) => canStep(snapshot, 'redo'));
  const trash = useActiveVevavi((vevavi) => vevavi.trash);
  // True from two content nodes on. With nodes at 1 and 4 it compares 1 < 4; with a single one at
  // 3 it compares 3 < 3, and with none −1 < −1, both false.
  const canAlign = useActiveVevavi(({ nodes }) => nodes.findIndex(isContentNode) < nodes.findLastIndex(isContentNode));

  // Returns a handler and does not run the edit itself. The view changes first, so the canvas is
  // uncovered by the time the edit begins. The promise ends with the edit, which lets quick align
  // show that it is running for as long as it does.
  const onCanvas = (edit: (context: VevaviContext) => Promise<void>) => async () => {
    view.update({ trashOpen: false });
    library.hideMaterialLibrary();
    await edit(context);
  };
  // The inner function closes over the entry and the context. The last pair of brackets runs the
  // handler at once, and its promise is not awaited.
  const goThrough = (entry: VevaviHistoryEntry) => void onCanvas(() => goThroughHistory(context, entry))();
  // An empty request opens the menu at this tool. If a request with a client point is open on the
  // canvas, it counts as closed here, so the press replaces it with the empty one and the menu
  // moves to the bar.
  const toggleNewNode = () => {
    view.update({ createNodeRequest: newNodeOpen ? undefined : {}, trashOpen: false });
    library.hideMaterialLibrary();
  };
  // Any mode other than select goes back to select. The library is left as it is.
  const switchMode = () =>
    view.update({ interactionMode: interactionMode === 'select' ? 'pan' : 'select', trashOpen: false });

  return (
    <div className="stage__tools bar" role="toolbar" aria-label={t('vevavi.tools')}>
      <span className="stage__tool">
        <Tool icon="plus" label={t('vevavi.newNode')} menu expanded={newNodeOpen} onPress={toggleNewNode} />
        <PresenceLayer value={newNodeOpen || undefined}>
          {() => <VevaviNodeTypeMenu onSelect={(kind) => void beginNode(context, kind)} />}
        </PresenceLayer>
      </span>
      <Tool icon="import" label={t('vevavi.importNode')} onPress={() => importNodes(context)} />
      <Tool
        icon={interactionMode === 'select' ? 'pointer' : 'hand'}
        label={t(interactionMode === 'select' ? 'vevavi.selectNode' : 'vevavi.panVevavi')}
        onPress={switchMode}
      />
      <Tool
        icon="align"
        label={t('quickAlign.label')}
        tip={t(aligning ? 'quickAlign.running' : 'quickAlign.label')}
        busy={aligning}
        disabled={aligning || !canAlign}
        onPress={() => align(onCanvas(quickAlign))}
      />
      <span className="bar__rule" />
      {(['undo', 'redo'] as const).map((direction) => (
        <HistorySteps key={direction} direction={direction} onSelect={goThrough}>
          <Tool
            icon={direction}
            label={t(`vevavi.${direction}ShortcutLabel`)}
            tip={t(`vevavi.${direction}Tooltip`)}
            action={direction}
            disabled={!(direction === 'undo' ? canUndo : canRedo)}
            onPress={onCanvas(direction === 'undo' ? undo : redo)}
          />
        </HistorySteps>
      ))}
      <span className="stage__tool">
        <Tool
          icon="trash"
          label={trash.length > 0 ? t('vevavi.trashWithCount', { count: trash.length }) : t('vevavi.trash')}
          tip={t(trashLoading ? 'vevavi.trashLoading' : 'vevavi.trash')}
          expanded={trashOpen}
          busy={trashLoading}
          disabled={trashLoading}
          onPress={() => toggleTrash(context)}
        />
        <PresenceLayer value={trashOpen || undefined}>
          {(_, phase) => (
            <VevaviTrashPanel
              nodes={trash}
              phase={phase}
              onClose={() => view.update({ trashOpen: false })}
              onRestore={(nodeId) => void restoreNode(context, nodeId)}
            />
          )}
        </PresenceLayer>
      </span>
      <span className="bar__rule" />
      <Tool
        icon="help"
        label={t('vevavi.shortcutsLabel')}
        tip={t('vevavi.shortcuts')}
        onPress={() => view.update({ shortcutsOpen: true })}
      />
    </div>
  );
}

/**
 * A button of the bar. Busy and disabled are separate: busy only marks the work, so a caller that
 * wants to block a second press has to pass both.
 */
function Tool({
  icon,
  label,
  tip = label,
  menu = false,
  expanded,
  action,
  busy = false,
  disabled = false,
  onPress,
}: {
  icon: IconName;
  label: string;
  /**
   * Shown on hover. The label stays the accessible name, so the tip may change while the work
   * runs.
   */
  tip?: string;
  /** Opens a menu, not a panel. */
  menu?: boolean;
  /** Given only for tools that open something. */
  expanded?: boolean;
  /** The name by which the host's self-check finds the button. */
  action?: string;
  busy?: boolean;
  disabled?: boolean;
  /**
   * May return a promise. It is not awaited, so the caller has to show progress through the busy
   * flag.
   */
  onPress(): unknown;
}): ReactNode {
  // While it works it is disabled, and that takes the focus away. Who has clicked goes on with keys on the canvas.
  const [byKeys, setByKeys] = useState(false);
  // Gives the focus back only to those who pressed the button by key.
  useReturnedFocus(busy && byKeys);
  return (
    <IconButton
      icon={icon}
      label={label}
      title={tip}
      aria-haspopup={menu ? 'menu' : undefined}
      aria-expanded={expanded}
      aria-busy={busy || undefined}
      data-diagnostic-action={action}
      disabled={disabled}
      onClick={(event) => {
        // The canvas closes its menus on a click outside them.
        event.stopPropagation();
        // A click made by Enter or Space has a detail of 0, one made by a pointer counts from 1.
        // It is set before the press is handled, so it is known once the tool turns busy.
        setByKeys(event.detail === 0);
        void onPress();
      }}
    />
  );
}
