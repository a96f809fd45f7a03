/*
 * Draws the shared interface blocks on one page, so that their styles can be judged together:
 * buttons, fields, icons, a failure line, thumbnails, detail rows, a context menu and a dialog.
 * Nearly everything is static, with handlers that do nothing. The one piece of state opens and
 * closes the dialog, which is why a picture of it needs a click on `#open-dialog` first.
 */
import { type ReactNode, useState } from 'react';
import { useLocale } from '../../app/locale/locale-provider.js';
import { DetailRow } from '../../app/ui/detail-row.js';
import { Dialog, DialogHead } from '../../app/ui/dialog.js';
import { Icon, type IconName, WorkingMark } from '../../app/ui/icon.js';
import { iconPaths } from '../../app/ui/icon-paths.js';
import { PresenceLayer } from '../../app/ui/presence-layer.js';
import { VevaviNodeContextMenu } from '../../app/ui/vevavi-node-context-menu.js';
import { nodeKindLabel } from '../../vevavi/rules/node-kind-label.js';
import { VevaviNodeThumbnail } from '../../vevavi/rules/vevavi-node-thumbnail.js';
import { previewSnapshot } from '../preview-workspace.js';

/**
 * The menu entries require a handler, but choosing one has no effect here.
 */
const nothing = () => {};
/**
 * Read once when the module loads, so each render shows the same nodes. Without an open canvas in
 * the preview data the row of thumbnails is simply empty.
 */
const cards = previewSnapshot().activeVevavi?.nodes ?? [];

/** The building blocks of `app/styles` and `app/ui`. */
export default function Blocks(): ReactNode {
  // Most labels borrow existing copy keys, so the blocks can be seen with text of realistic length
  // in each language. Changing or removing such a key affects this page too.
  const { t } = useLocale();
  // Starts closed, so the page first shows the blocks without a modal layer over them.
  const [dialogOpen, setDialogOpen] = useState(false);
  // The icon row is built from the keys of `iconPaths`, so a new icon appears without a change
  // here; the cast is needed because `Object.keys` returns plain strings. The menu stands open at
  // a fixed place, x 700 and y 24, and shows a shortcut, a disabled entry, dividers and a
  // dangerous entry. The last `DetailRow` leaves out its value on purpose to show that case.
  // `dialogOpen || undefined` turns `false` into `undefined`, the absent value for the layer, and
  // the `phase` it hands back must reach the `Dialog`. Confirming has no handler; only cancelling
  // or closing resets the state.
  return (
    <main style={{ display: 'grid', gap: 24, padding: 24, maxWidth: 960 }}>
      <p style={{ display: 'flex', gap: 8 }}>
        <button type="button" className="btn btn--solid" id="open-dialog" onClick={() => setDialogOpen(true)}>
          {t('common.open')}
        </button>
        <button type="button" className="btn btn--line">
          {t('common.rename')}
        </button>
        <button type="button" className="btn">
          {t('common.cancel')}
        </button>
        <button type="button" className="btn btn--danger">
          {t('common.delete')}
        </button>
        <button type="button" className="btn btn--solid" disabled>
          {t('common.create')}
        </button>
        <button type="button" className="icon-btn" aria-label={t('common.search')}>
          <Icon name="search" />
        </button>
      </p>
      <p style={{ display: 'flex', gap: 16, alignItems: 'center' }}>
        <span className="segments">
          <button type="button" aria-pressed="true">
            {t('settings.general.appearance.light')}
          </button>
          <button type="button" aria-pressed="false">
            {t('settings.general.appearance.dark')}
          </button>
        </span>
        <input className="input" style={{ width: 220 }} placeholder={t('projects.search.placeholder')} />
        <span className="chip">
          <span className="chip__kind">
            <Icon name="file" className="icon--small" />
          </span>
          <span className="cut">Brief</span>
        </span>
        <span className="token">@celadon-jar</span>
        <WorkingMark /> <span className="dot" />
        <span className="progress" style={{ width: 120 }}>
          <i />
        </span>
      </p>
      <p style={{ display: 'flex', flexWrap: 'wrap', gap: 12 }}>
        {(Object.keys(iconPaths) as IconName[]).map((name) => (
          <Icon key={name} name={name} />
        ))}
      </p>
      <p className="failure">
        <Icon name="warning" />
        <strong>{t('agentError.network_unavailable.title')}</strong>
        <span>{t('agentError.network_unavailable.message')}</span>
      </p>
      <p style={{ display: 'flex', gap: 8 }}>
        {cards.map((node) => (
          <span key={node.id} style={{ display: 'grid', width: 80, height: 60 }} title={nodeKindLabel(node.kind)}>
            <VevaviNodeThumbnail node={node} />
          </span>
        ))}
      </p>
      <dl className="facts">
        <DetailRow label={t('material.detail.file')} value="celadon-jar.png" />
        <DetailRow label={t('material.detail.dimensions')} value="1200 × 1200" />
        <DetailRow label={t('material.detail.source')} />
      </dl>
      <VevaviNodeContextMenu
        title="celadon-jar.png"
        x={700}
        y={24}
        actions={[
          { id: 'open', icon: 'file', label: t('vevavi.menu.viewEdit'), shortcut: 'Space', onSelect: nothing },
          { id: 'copy', icon: 'collection', label: t('common.open'), disabled: true, onSelect: nothing },
          { id: 'save', icon: 'download', label: t('vevavi.menu.saveAs'), dividerBefore: true, onSelect: nothing },
          {
            id: 'trash',
            icon: 'trash',
            label: t('node.info.moveToTrash'),
            intent: 'danger',
            dividerBefore: true,
            onSelect: nothing,
          },
        ]}
      />
      <PresenceLayer value={dialogOpen || undefined} modal>
        {(_open, phase) => (
          <Dialog phase={phase} onClose={() => setDialogOpen(false)}>
            <DialogHead heading={t('vevaviDelete.heading', { title: 'Shop window' })} />
            <p>{t('vevaviDelete.description')}</p>
            <footer className="dialog__foot">
              <button type="button" className="btn" onClick={() => setDialogOpen(false)}>
                {t('common.cancel')}
              </button>
              <button type="button" className="btn btn--danger">
                {t('vevaviDelete.confirm')}
              </button>
            </footer>
          </Dialog>
        )}
      </PresenceLayer>
    </main>
  );
}
