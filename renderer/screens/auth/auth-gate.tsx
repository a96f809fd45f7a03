import type { ReactNode } from 'react';
import type { AuthSnapshot } from '../../../shared/contracts/authentication.js';
import { ambrelDesktop } from '../../app/bridge/ambrel-desktop.js';
import { FatalScreen } from '../../app/errors/fatal-screen.js';
import { reportClientError, writeErrorLog } from '../../app/errors/report-client-error.js';
import { UpgradeFeedbackDialog } from '../../app/feedback/upgrade-feedback-dialog.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import type { MessageKey } from '../../app/locale/message-catalog.js';
import { BrandLogo } from '../../app/ui/brand-logo.js';
import { WorkingMark } from '../../app/ui/icon.js';
import './auth.css';
import { useAuthSnapshot } from './use-auth-snapshot.js';

/** Shows a window only while somebody is signed in, or was until an answer got lost. Signing out discards everything that the window held. */
export function AuthGate({
  offersFeedback = false,
  children,
}: {
  /** Problems can be reported without an account too. Who cannot sign in is always asked. */
  offersFeedback?: boolean;
  children: ReactNode;
}): ReactNode {
  const { t } = useLocale();
  const [snapshot, setSnapshot] = useAuthSnapshot();
  const desktop = ambrelDesktop();
  if (!desktop) return <FatalScreen message={t('runtime.error.bridgeMissing')} />;
  if (!snapshot || snapshot.status === 'refreshing') return <StatusCard label={t('auth.restoring')} />;
  if (snapshot.account && (snapshot.status === 'signed_in' || snapshot.keepsProjectsOpen)) return children;

  const failure = errorKey(snapshot);
  const signIn = async () => {
    const { account, lastsUntilClosed } = snapshot;
    setSnapshot({
      status: 'authorizing',
      ...(account && { account }),
      ...(lastsUntilClosed && { lastsUntilClosed }),
    });
    try {
      setSnapshot(await desktop.signIn());
    } catch (error) {
      const present = await desktop.getAuthSnapshot().catch(() => undefined);
      // The user has given it up, here or in the other window, and may have begun anew.
      if (present && (present.signOutReason || present.status !== 'signed_out')) {
        setSnapshot(present);
        return;
      }
      writeErrorLog(
        'renderer.auth.sign-in-failed',
        error instanceof Error ? { name: error.name, message: error.message } : { value: String(error) },
      );
      setSnapshot({ status: 'signed_out', error: 'Signing in failed' });
    }
  };
  const cancel = () => {
    desktop.signOut().catch((error) => reportClientError('renderer.auth.cancel-failed', error));
  };
  return (
    <main className="auth-gate">
      <SignInCard snapshot={snapshot} onSignIn={signIn} onCancel={cancel} />
      {(offersFeedback || failure) && (
        <div className="auth-gate__report">
          <UpgradeFeedbackDialog label={t('auth.report')} failureText={t(failure ?? 'auth.title')} />
        </div>
      )}
    </main>
  );
}

function StatusCard({ label }: { label: string }): ReactNode {
  return (
    <main className="auth-gate">
      <div className="auth-gate-card auth-gate-card--status" role="status">
        <WorkingMark />
        <span>{label}</span>
      </div>
    </main>
  );
}

export function SignInCard({
  snapshot,
  onSignIn,
  onCancel,
}: {
  snapshot: AuthSnapshot;
  onSignIn(): void;
  onCancel(): void;
}): ReactNode {
  const { t } = useLocale();
  const signedOut = snapshot.status === 'signed_out' && snapshot.signOutReason === 'user_initiated';
  const error = errorKey(snapshot);
  return (
    <div className="auth-gate-card">
      <BrandLogo surface="dark" />
      <h1>{t(signedOut ? 'auth.signedOut.title' : 'auth.title')}</h1>
      <p>{t(signedOut ? 'auth.signedOut.description' : 'auth.description')}</p>
      {error && (
        <p className="auth-gate__error" role="alert">
          {t(error)}
        </p>
      )}
      <button
        type="button"
        className="btn btn--solid"
        data-diagnostic-action="sign-in"
        disabled={snapshot.status === 'authorizing'}
        onClick={() => onSignIn()}
      >
        {t(buttonKey(snapshot.status, signedOut))}
      </button>
      {snapshot.status === 'authorizing' && (
        // Whoever has closed the browser's page would wait for minutes until they can open it again.
        // It appears under the hand: the second half of a double click on the other button is no wish to give up.
        <button
          type="button"
          className="btn auth-gate__cancel"
          onClick={({ detail }) => {
            if (detail < 2) onCancel();
          }}
        >
          {t('common.cancel')}
        </button>
      )}
      <p className="auth-gate__note">{t('auth.sharedData')}</p>
      {snapshot.lastsUntilClosed && <p className="auth-gate__note">{t('auth.lastsUntilClosed')}</p>}
    </div>
  );
}

function buttonKey(status: AuthSnapshot['status'], signedOut: boolean): MessageKey {
  if (status === 'authorizing') return 'auth.authorizing';
  if (signedOut) return 'auth.signedOut.signIn';
  return status === 'reauth_required' ? 'auth.retry' : 'auth.signIn';
}

/** The host's own error text is for the log, not for the user. */
function errorKey({ errorCode, error }: AuthSnapshot): MessageKey | undefined {
  if (errorCode) return `auth.error.${errorCode}`;
  return error ? 'auth.error.unknown' : undefined;
}
