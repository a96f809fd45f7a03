import { type ReactNode, useState } from 'react';
import type { ArtifactItem } from '../../../shared/contracts/assets.js';
import type { Point } from '../../../shared/contracts/foundation.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { DetailRow } from '../../app/ui/detail-row.js';
import { Icon } from '../../app/ui/icon.js';
import { nodeTitle } from '../rules/node-title.js';
import { ArtifactContentPane } from './artifact-content-pane.js';
import type { ArtifactDialogProps } from './artifact-dialog.js';
import { ArtifactVersionList } from './artifact-version-list.js';
import { NodeRevisionsPanel } from './node-revisions-panel.js';
import { ResourceMenu } from './resource-menu.js';
import { type ItemWork, useItemWork } from './use-item-work.js';
import { ViewerFrame } from './viewer-frame.js';

/** Something to look at or to listen to, and what can be done with its file. */
export function ItemDialog(props: ArtifactDialogProps): ReactNode {
  const { context, actions, phase, onClose } = props;
  const { t } = useLocale();
  const node = context?.node;
  const [item, showInstead] = useShownItem(props.item);
  const work = useItemWork(item, actions, node?.data.title);
  const [menu, setMenu] = useState<Point>();
  const name = item?.name ?? '';
  const title = node ? nodeTitle(node, t) : name;
  return (
    <ViewerFrame
      title={title}
      label={node ? t('artifact.nodeDetail', { title }) : t('artifact.preview', { name })}
      phase={phase}
      outcome={node && work.outcome && t(work.outcome)}
      onClose={onClose}
      onContextMenu={(event) => {
        if (!canExport(item)) return;
        event.preventDefault();
        work.forgetOutcome();
        setMenu({ x: event.clientX, y: event.clientY });
      }}
    >
      <ArtifactContentPane item={item} node={node} plays={props.plays} />
      <Beside {...props} shownId={item?.id} onShow={showInstead} />
      {!node && <MaterialFooter {...props} shown={item} work={work} />}
      <ResourceMenu name={name} place={menu} onSave={work.save} onCopy={work.copy} onClose={() => setMenu(undefined)} />
    </ViewerFrame>
  );
}

const canExport = (item?: ArtifactItem) => item?.exportToken !== undefined;

/** The given one, until the user looks at another version of it. */
function useShownItem(given: ArtifactItem | undefined): [ArtifactItem | undefined, (item?: ArtifactItem) => void] {
  const [chosen, setChosen] = useState<{ insteadOf?: ArtifactItem; item?: ArtifactItem }>();
  const shown = chosen && chosen.insteadOf === given ? chosen.item : given;
  return [shown, (item) => setChosen({ insteadOf: given, item })];
}

/** The versions of a card, the facts of a material, or the versions of a generated file. */
function Beside({
  item,
  context,
  historyOnly,
  details,
  actions,
  shownId,
  onShow,
}: ArtifactDialogProps & { shownId?: string; onShow(item?: ArtifactItem): void }): ReactNode {
  const { t } = useLocale();
  if (context) {
    return historyOnly && <NodeRevisionsPanel node={context.node} onSetCurrentRevision={actions.setCurrentRevision} />;
  }
  if (details) {
    return (
      <aside className="viewer__side" aria-label={t('artifact.materialDetails')}>
        <h3>{t('artifact.materialDetails')}</h3>
        <dl className="facts">
          {details.map(({ label, value }) => (
            <DetailRow key={label} label={label} value={value} />
          ))}
        </dl>
      </aside>
    );
  }
  const versions = item?.versionHistory ?? [];
  if (versions.length < 2) return null;
  return <ArtifactVersionList versions={versions} itemId={shownId} onSelect={(version) => onShow(version.item)} />;
}

function MaterialFooter({
  item,
  onVevaviItemIds,
  shown,
  work,
}: ArtifactDialogProps & { shown?: ArtifactItem; work: ItemWork }): ReactNode {
  const { t } = useLocale();
  const { running, outcome, save, restore } = work;
  const entry = item?.versionHistory?.find(({ itemId }) => itemId === shown?.id);
  const familyId = entry?.familyId ?? shown?.versionFamilyId;
  const version = entry?.version ?? shown?.version;
  const canRestore = familyId && version !== undefined && shown && !onVevaviItemIds.includes(shown.id);
  return (
    <footer className="viewer__foot">
      <span className="note" role="status">
        {t(outcome ?? 'artifact.versionsUnchanged')}
      </span>
      {canRestore && (
        <button
          type="button"
          className="btn btn--line"
          disabled={running === 'restoring'}
          onClick={() => restore(familyId, version)}
        >
          {t(running === 'restoring' ? 'common.restoring' : 'artifact.restoreToVevavi')}
        </button>
      )}
      {canExport(shown) && (
        <button type="button" className="btn btn--line" disabled={running === 'saving'} onClick={save}>
          <Icon name="download" />
          {t(running === 'saving' ? 'node.info.saving' : 'node.info.saveAs')}
        </button>
      )}
    </footer>
  );
}
