import type { ReactNode } from 'react';
import { useLocale } from '../locale/locale-provider.js';

/** The whole window when it cannot show anything else. */
export function FatalScreen({ message }: { message: string }): ReactNode {
  const { t } = useLocale();
  return (
    <main className="start-screen">
      {/* The sparkle of the icon set, which builds on this room and cannot be imported here. */}
      <svg className="icon" viewBox="0 0 24 24" aria-hidden="true">
        <path stroke="currentColor" strokeLinecap="round" d="M12 5v14m6.065-10.504-12.125 7m0-6.992 12.125 7" />
      </svg>
      <h1>Ambrel Vevavi</h1>
      <p role="alert">{message}</p>
      <button type="button" className="btn btn--solid" onClick={() => window.location.reload()}>
        {t('errorScreen.reload')}
      </button>
    </main>
  );
}
