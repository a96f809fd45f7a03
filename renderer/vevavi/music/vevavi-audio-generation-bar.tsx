import type { ReactNode } from 'react';
import { useLocale } from '../../app/locale/locale-provider.js';
import { Icon } from '../../app/ui/icon.js';
import type { AudioGenerationBarInput } from '../context/node-bar-inputs.js';
import { MusicPackageBrowser } from './music-package-browser.js';

/** A card for sound gets a track of the music package. */
export function VevaviAudioGenerationBar({ sessionId, nodeId, onDismiss }: AudioGenerationBarInput): ReactNode {
  const { t } = useLocale();
  const label = `${t('directGeneration.label')} · ${t('contentKind.audio')}`;
  return (
    <section className="generation-bar music-bar" aria-label={label}>
      <div className="generation-bar__windows">
        <button
          type="button"
          className="icon-btn icon-btn--small"
          title={t('directGeneration.close')}
          aria-label={t('directGeneration.close')}
          onClick={onDismiss}
        >
          <Icon name="close" className="icon--small" />
        </button>
      </div>
      <MusicPackageBrowser sessionId={sessionId} nodeId={nodeId} />
    </section>
  );
}
