/*
 * Lays out the dialog for one item, either of a card or of a material, and `node` decides which. A
 * card gets its versions at the side and its outcome in the frame; a material gets its facts at
 * the side and a footer with the outcome and a save button. `useItemWork` is called once here, so
 * the footer and the context menu share the same saving state and message.
 */
import { type ReactNode, useState } from 'react';
import type { ArtifactItem } from '../../../shared/contracts/assets.js';
import type { Point } from '../../../shared/contracts/foundation.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { DetailRow } from '../../app/ui/detail-row.js';
import { Icon } from '../../app/ui/icon.js';
import { nodeTitle } from '../rules/node-title.js';
import { ArtifactContentPane } from './artifact-content-pane.js';
import type { ArtifactDialogProps } from './artifact-dialog.js';
import { NodeRevisionsPanel } from './node-revisions-panel.js';
import { ResourceMenu } from './resource-menu.js';
import { type ItemWork, useItemWork } from './use-item-work.js';
import { ViewerFrame } from './viewer-frame.js';

/** Something to look at or to listen to, and what can be done with its file. */
export function ItemDialog(props: ArtifactDialogProps): ReactNode {
  const { node, item, actions, phase, onClose } = props;
  const { t } = useLocale();
  const work = useItemWork(item, actions, node?.data.title);
  const [menu, setMenu] = useState<Point>();
  const name = item?.name ?? '';
  const title = node ? nodeTitle(node, t) : name;
  // Where it applies, this button takes the place of the last outcome in the frame, since a card
  // has only that one spot for both.
  const newer = node && props.isOutdated && (
    <button type="button" className="btn btn--small btn--line" onClick={() => actions.showPresent(node.id)}>
      {t('artifact.showNewer')}
    </button>
  );
  return (
    <ViewerFrame
      title={title}
      label={node ? t('artifact.nodeDetail', { title }) : t('artifact.preview', { name })}
      phase={phase}
      outcome={newer || (node && work.outcome && t(work.outcome))}
      onClose={onClose}
      onContextMenu={(event) => {
        // Without a token there is nothing to offer, and leaving before `preventDefault` keeps the
        // usual context menu.
        if (!canExport(item)) return;
        event.preventDefault();
        work.forgetOutcome();
        // The place is also the switch: a point opens the menu, `undefined` closes it.
        setMenu({ x: event.clientX, y: event.clientY });
      }}
    >
      <ArtifactContentPane item={item} node={node} plays={props.plays} />
      <Beside {...props} />
      {!node && <MaterialFooter item={item} work={work} />}
      <ResourceMenu name={name} place={menu} onSave={work.save} onCopy={work.copy} onClose={() => setMenu(undefined)} />
    </ViewerFrame>
  );
}

const canExport = (item?: ArtifactItem) => item?.exportToken !== undefined;

/** The versions of a card, or the facts of a material. */
function Beside({ node, historyOnly, details, actions }: ArtifactDialogProps): ReactNode {
  const { t } = useLocale();
  const { setCurrentRevision, stepVersion } = actions;
  // A card never falls through to the facts below. Unless `historyOnly` is set, nothing stands
  // beside it.
  if (node)
    return (
      historyOnly && <NodeRevisionsPanel node={node} onSetCurrentRevision={setCurrentRevision} onStep={stepVersion} />
    );
  return (
    <aside className="viewer__side" aria-label={t('artifact.materialDetails')}>
      <h3>{t('artifact.materialDetails')}</h3>
      <dl className="facts">
        {details?.map(({ label, value }) => (
          <DetailRow key={label} label={label} value={value} />
        ))}
      </dl>
    </aside>
  );
}

/**
 * The status line is never empty: before any work has an outcome it says that the versions are
 * unchanged. The button is blocked only while `running` is `saving`, so other work leaves it
 * usable, and without an export token it is left out.
 */
function MaterialFooter({
  item,
  work: { running, outcome, save },
}: {
  item?: ArtifactItem;
  work: ItemWork;
}): ReactNode {
  const { t } = useLocale();
  return (
    <footer className="row viewer__foot">
      <span className="note" role="status">
        {t(outcome ?? 'artifact.versionsUnchanged')}
      </span>
      {canExport(item) && (
        <button type="button" className="btn btn--line" disabled={running === 'saving'} onClick={save}>
          <Icon name="download" />
          {t(running === 'saving' ? 'node.info.saving' : 'common.saveAs')}
        </button>
      )}
    </footer>
  );
}
