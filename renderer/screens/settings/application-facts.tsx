/*
 * Two lines of the settings without buttons, one for the account and one for the version, which
 * follow their snapshots and have a fallback text while there is nothing to name.
 */
import type { ReactNode } from 'react';
import { useLocale } from '../../app/locale/locale-provider.js';
import { useAppInfo } from '../../app/replica/use-app-info.js';
import { useAuthSnapshot } from '../auth/use-auth-snapshot.js';
import { Setting } from './setting.js';

/** Who is signed in, by all that the account is known by. */
export function AccountFact(): ReactNode {
  const { t } = useLocale();
  const [snapshot] = useAuthSnapshot();
  const { email, phoneNumber } = snapshot?.account ?? {};
  // Missing parts drop out before the join, so a lone phone number stands without the dot.
  const identity = [email, phoneNumber].filter(Boolean).join(' · ');
  return <Setting title={t('account.account')} status={identity || t('account.signedIn')} />;
}

export function VersionFact(): ReactNode {
  const { t } = useLocale();
  const info = useAppInfo();
  return (
    <Setting
      title="Ambrel Vevavi"
      status={t('settings.general.appUpdate.currentVersion', { version: info?.version ?? '—' })}
    />
  );
}
