/*
 * Draws a toolbar that zooms, fits the view and switches the navigator and the minimap. The zoom
 * and fit buttons act on the canvas through the context, and the percentage comes back from the
 * view state. The two switches keep nothing themselves: they ask the caller for a change of
 * preferences and show as pressed what the preferences then say.
 */
import './navigation.css';
import type { ReactNode } from 'react';
import { useLocale } from '../../app/locale/locale-provider.js';
import { IconButton } from '../../app/ui/icon-button.js';
import type { VevaviContext } from '../context/vevavi-context.js';
import { useVevaviView } from '../context/window-parts.js';
import type { VevaviPreferences } from '../flow/use-vevavi-preferences.js';
import { fitView, zoomIn, zoomOut } from './node-navigation.js';

/** What shows the canvas in other ways, of which one at most is open. */
export interface VevaviAids {
  context: VevaviContext;
  preferences: VevaviPreferences;
  onPreferences(change: Partial<VevaviPreferences>): void;
}

/** Zoom and the two aids, in the lower left corner of the canvas. */
export function VevaviViewControls({ context, preferences, onPreferences }: VevaviAids): ReactNode {
  // Each switch flips its own flag and sends false for the other in the same change. With the
  // minimap open, the list button sends navigatorOpen true and minimapOpen false, so one replaces
  // the other.
  const { navigatorOpen, minimapOpen } = preferences;
  const { t } = useLocale();
  // Shown in a polite live region, so a screen reader can announce a new zoom without
  // interrupting. While it is undefined the region stays in place, empty.
  const zoomPercent = useVevaviView((state) => state.zoomPercent);
  return (
    <div className="stage-views bar" role="toolbar" aria-label={t('vevaviView.controls')}>
      <IconButton
        icon="list"
        label={t(navigatorOpen ? 'vevaviView.closeNavigator' : 'vevaviView.openNavigator')}
        title={t('vevaviView.navigator')}
        aria-pressed={navigatorOpen}
        onClick={() => onPreferences({ navigatorOpen: !navigatorOpen, minimapOpen: false })}
      />
      <span className="bar__rule" />
      <IconButton icon="minus" label={t('vevaviView.zoomOut')} onClick={() => zoomOut(context)} />
      <output aria-live="polite">{zoomPercent && `${zoomPercent}%`}</output>
      <IconButton icon="plus" label={t('vevaviView.zoomIn')} onClick={() => zoomIn(context)} />
      <IconButton
        icon="fit"
        label={t('vevaviView.fitView')}
        title={t('vevaviView.fitViewShort')}
        onClick={() => fitView(context)}
      />
      <span className="bar__rule" />
      <IconButton
        icon="map"
        label={t(minimapOpen ? 'vevaviView.closeMinimap' : 'vevaviView.openMinimap')}
        title={t('vevaviView.minimap')}
        aria-pressed={minimapOpen}
        onClick={() => onPreferences({ minimapOpen: !minimapOpen, navigatorOpen: false })}
      />
    </div>
  );
}
