import './navigation.css';
import type { ReactNode } from 'react';
import { useLocale } from '../../app/locale/locale-provider.js';
import type { IconName } from '../../app/ui/icon.js';
import { IconButton } from '../../app/ui/icon-button.js';

/** Zoom and the two aids, in the lower left corner of the canvas. */
export function VevaviViewControls({
  zoomPercent,
  navigatorOpen,
  minimapOpen,
  onZoomIn,
  onZoomOut,
  onFitView,
  onToggleNavigator,
  onToggleMinimap,
}: {
  zoomPercent: number;
  navigatorOpen: boolean;
  minimapOpen: boolean;
  onZoomIn(): void;
  onZoomOut(): void;
  onFitView(): void;
  onToggleNavigator(): void;
  onToggleMinimap(): void;
}): ReactNode {
  const { t } = useLocale();
  return (
    <div className="stage-views bar" role="toolbar" aria-label={t('vevaviView.controls')}>
      <Control
        icon="list"
        label={t(navigatorOpen ? 'vevaviView.closeNavigator' : 'vevaviView.openNavigator')}
        tip={t('vevaviView.navigator')}
        pressed={navigatorOpen}
        onPress={onToggleNavigator}
      />
      <span className="bar__rule" />
      <Control icon="minus" label={t('vevaviView.zoomOut')} onPress={onZoomOut} />
      <output aria-live="polite">{zoomPercent}%</output>
      <Control icon="plus" label={t('vevaviView.zoomIn')} onPress={onZoomIn} />
      <Control icon="fit" label={t('vevaviView.fitView')} tip={t('vevaviView.fitViewShort')} onPress={onFitView} />
      <span className="bar__rule" />
      <Control
        icon="map"
        label={t(minimapOpen ? 'vevaviView.closeMinimap' : 'vevaviView.openMinimap')}
        tip={t('vevaviView.minimap')}
        pressed={minimapOpen}
        onPress={onToggleMinimap}
      />
    </div>
  );
}

function Control(props: {
  icon: IconName;
  label: string;
  tip?: string;
  pressed?: boolean;
  onPress(): void;
}): ReactNode {
  const { icon, label, tip = label, pressed, onPress } = props;
  return <IconButton icon={icon} label={label} title={tip} aria-pressed={pressed} onClick={onPress} />;
}
