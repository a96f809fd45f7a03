import type { AuthBroker } from '../account/auth-broker.js';
import { type PageAccess, TrustedChannels } from './trusted-channels.js';

export interface DesktopAuthDependencies extends PageAccess {
  getAuthBroker(): Pick<AuthBroker, 'getSnapshot' | 'signIn' | 'signOut' | 'refreshAccount'> | undefined;
  /** Pauses agents before the account goes, as they would fail without it. */
  pauseAgents(): Promise<void>;
}

/** Each answers with the sign-in as it stands afterwards. */
export function registerDesktopAuthIpc({ getAuthBroker, pauseAgents, ...access }: DesktopAuthDependencies): void {
  const pages = new TrustedChannels(access);
  const broker = () => {
    const started = getAuthBroker();
    if (!started) throw new Error('Ambrel authorization service has not started');
    return started;
  };
  pages.handle('getAuthSnapshot', () => broker().getSnapshot());
  pages.handle('signIn', () => broker().signIn());
  pages.handle('signOut', async () => {
    // It also gives up a sign-in that is under way.
    if (broker().getSnapshot().status === 'signed_in') await pauseAgents();
    return broker().signOut();
  });
  pages.handle('refreshAccount', () => broker().refreshAccount());
}
