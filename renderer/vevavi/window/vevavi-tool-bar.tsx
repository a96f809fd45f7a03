import { type ReactNode, useState } from 'react';
import { isContentNode } from '../../../shared/contracts/is-content-node.js';
import type { VevaviHistoryEntry } from '../../../shared/contracts/vevavi.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { useActiveVevavi } from '../../app/replica/use-workspace.js';
import type { IconName } from '../../app/ui/icon.js';
import { IconButton } from '../../app/ui/icon-button.js';
import { useReturnedFocus } from '../../app/ui/use-returned-focus.js';
import type { VevaviContext } from '../context/vevavi-context.js';
import { useVevaviView } from '../context/window-parts.js';
import { HistorySteps } from './history-steps.js';

type Edit = (context: VevaviContext) => Promise<void>;

/** The tools of the canvas, in the middle above it. */
export function VevaviToolBar({
  context,
  edits,
  newNodeMenu,
  trashPanel,
}: {
  context: VevaviContext;
  edits: Readonly<Record<'importNodes' | 'quickAlign' | 'undo' | 'redo' | 'toggleTrash', Edit>> & {
    goThroughHistory(context: VevaviContext, entry: VevaviHistoryEntry): Promise<void>;
  };
  /** Stands below its button while it is open, and so does the panel. */
  newNodeMenu: ReactNode;
  trashPanel: ReactNode;
}): ReactNode {
  const { view, library } = context;
  const { t } = useLocale();
  // A menu that was opened on the canvas stands at the place where the card is to lie.
  const newNodeOpen = useVevaviView(({ createNodeRequest: request }) => request !== undefined && !request.clientPoint);
  const interactionMode = useVevaviView((state) => state.interactionMode);
  const trashOpen = useVevaviView((state) => state.trashOpen);
  const trashLoading = useVevaviView((state) => state.trashLoading);
  const [aligning, setAligning] = useState(false);
  const { undoAvailable, redoAvailable } = useActiveVevavi(({ vevaviHistory }) => vevaviHistory);
  const trashCount = useActiveVevavi(({ trash }) => trash.length);
  const canAlign = useActiveVevavi(({ nodes }) => nodes.findIndex(isContentNode) < nodes.findLastIndex(isContentNode));

  const onCanvas = (edit: Edit) => async () => {
    view.update({ trashOpen: false });
    library.hideMaterialLibrary();
    await edit(context);
  };
  const goThroughHistory = (entry: VevaviHistoryEntry) =>
    void onCanvas((current) => edits.goThroughHistory(current, entry))();
  const quickAlign = async () => {
    setAligning(true);
    await onCanvas(edits.quickAlign)();
    setAligning(false);
  };
  const toggleNewNode = () => {
    view.update({ createNodeRequest: newNodeOpen ? undefined : {}, trashOpen: false });
    library.hideMaterialLibrary();
  };
  const switchMode = () =>
    view.update({ interactionMode: interactionMode === 'select' ? 'pan' : 'select', trashOpen: false });

  return (
    <div className="stage__tools bar" role="toolbar" aria-label={t('vevavi.tools')}>
      <span className="stage__tool">
        <Tool icon="plus" label={t('vevavi.newNode')} menu expanded={newNodeOpen} onPress={toggleNewNode} />
        {newNodeMenu}
      </span>
      <Tool icon="import" label={t('vevavi.importNode')} onPress={() => edits.importNodes(context)} />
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
        onPress={quickAlign}
      />
      <span className="bar__rule" />
      <HistorySteps direction="undo" onSelect={goThroughHistory}>
        <Tool
          icon="undo"
          label={t('vevavi.undoShortcutLabel')}
          tip={t('vevavi.undoTooltip')}
          action="undo"
          disabled={!undoAvailable}
          onPress={onCanvas(edits.undo)}
        />
      </HistorySteps>
      <HistorySteps direction="redo" onSelect={goThroughHistory}>
        <Tool
          icon="redo"
          label={t('vevavi.redoShortcutLabel')}
          tip={t('vevavi.redoTooltip')}
          action="redo"
          disabled={!redoAvailable}
          onPress={onCanvas(edits.redo)}
        />
      </HistorySteps>
      <span className="stage__tool">
        <Tool
          icon="trash"
          label={trashCount > 0 ? t('vevavi.trashWithCount', { count: trashCount }) : t('vevavi.trash')}
          tip={t(trashLoading ? 'vevavi.trashLoading' : 'vevavi.trash')}
          expanded={trashOpen}
          busy={trashLoading}
          disabled={trashLoading}
          onPress={() => edits.toggleTrash(context)}
        />
        {trashPanel}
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
  tip?: string;
  /** Opens a menu, not a panel. */
  menu?: boolean;
  /** Given only for tools that open something. */
  expanded?: boolean;
  /** The name by which the host's self-check finds the button. */
  action?: string;
  busy?: boolean;
  disabled?: boolean;
  onPress(): unknown;
}): ReactNode {
  // While it works it is disabled, and that takes the focus away. Who has clicked goes on with keys on the canvas.
  const [byKeys, setByKeys] = useState(false);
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
        setByKeys(event.detail === 0);
        void onPress();
      }}
    />
  );
}
