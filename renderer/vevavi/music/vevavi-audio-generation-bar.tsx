/*
 * Frames the music browser as a labelled section with a close button. It keeps `onDismiss` for
 * that button and passes the rest of its input on, since the browser takes the same input without
 * it.
 */
import type { ReactNode } from 'react';
import { useLocale } from '../../app/locale/locale-provider.js';
import { IconButton } from '../../app/ui/icon-button.js';
import type { AudioGenerationBarInput } from '../context/node-bar-inputs.js';
import { MusicPackageBrowser } from './music-package-browser.js';

/** A card for sound gets a track of the music package. */
export function VevaviAudioGenerationBar({ onDismiss, ...card }: AudioGenerationBarInput): ReactNode {
  const { t } = useLocale();
  const label = `${t('directGeneration.label')} · ${t('node.draftKind.audio')}`;
  return (
    <section className="generation-bar music-bar" aria-label={label}>
      <div className="generation-bar__windows">
        <IconButton icon="close" label={t('directGeneration.close')} small onClick={onDismiss} />
      </div>
      <MusicPackageBrowser {...card} />
    </section>
  );
}
