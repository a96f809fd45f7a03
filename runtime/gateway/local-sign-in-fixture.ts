import type { LocalServices } from '../../packages/local-services/index.js';
import { RuntimeAuthTokenClient } from '../host-link/runtime-auth-token-client.js';

/** A client whose host signs in to the local services each time it is asked. `tokens` lists what it gave out. */
export function createSignedInClient({ addresses, signIn }: Pick<LocalServices, 'addresses' | 'signIn'>): {
  authTokenClient: RuntimeAuthTokenClient;
  tokens: string[];
} {
  const tokens: string[] = [];
  const answer = async (question: object) => {
    const { access_token: accessToken, expires_in } = await signIn();
    tokens.push(accessToken);
    const credential = { ...addresses, accessToken, expiresAt: Date.now() + expires_in * 1_000 };
    authTokenClient.accept({ ...question, kind: 'runtime.host.auth-token.result', ok: true, ...credential });
  };
  const port = { postMessage: (question: object) => void answer(question), on: () => {} };
  const authTokenClient = new RuntimeAuthTokenClient({ port });
  return { authTokenClient, tokens };
}
