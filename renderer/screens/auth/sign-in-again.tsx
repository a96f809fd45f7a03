import type { ComponentProps, ReactNode } from 'react';
import { ambrelDesktop } from '../../app/bridge/ambrel-desktop.js';
import { useErrorMessage } from '../../app/errors/use-error-message.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { useWorkspace, useWorkspaceReplica } from '../../app/replica/use-workspace.js';

/** There only while a sign-in has ended and the projects are still open: it stands wherever an account is needed. */
export function SignInAgain({
  children,
  onPress,
  ...button
}: Pick<ComponentProps<'button'>, 'className' | 'role' | 'children'> & { onPress?(): void }): ReactNode {
  const { t } = useLocale();
  const errorMessage = useErrorMessage();
  const { getState, setError } = useWorkspaceReplica();
  const needsSignIn = useWorkspace(({ authSnapshot }) => authSnapshot.keepsProjectsOpen === true);
  if (!needsSignIn) return null;
  const signIn = async () => {
    onPress?.();
    setError(null);
    try {
      await ambrelDesktop()?.signIn();
    } catch (error) {
      // Otherwise the user has begun anew, and this was the attempt before.
      if (getState().authSnapshot.status === 'reauth_required') setError(errorMessage(error, 'auth.error.unknown'));
    }
  };
  return (
    <button type="button" {...button} onClick={() => void signIn()}>
      {children}
      {t('auth.retry')}
    </button>
  );
}
