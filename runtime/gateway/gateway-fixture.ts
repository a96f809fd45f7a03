import { onTestFinished } from 'vitest';
import { type LocalServices, startLocalServices } from '../../packages/local-services/index.js';
import type { ParentPort } from '../host-link/parent-port.js';
import { RuntimeAuthTokenClient } from '../host-link/runtime-auth-token-client.js';

export interface TestGateway {
  services: LocalServices;
  authTokenClient: RuntimeAuthTokenClient;
  /** The access tokens that the host has given out, oldest first. */
  tokens: string[];
}

/** The model gateway of the local services, and a host that signs in to them. Both end with the test. */
export async function openTestGateway(): Promise<TestGateway> {
  const services = await startLocalServices({ anyPort: true });
  onTestFinished(() => services.close());
  const tokens: string[] = [];
  const answer = async ({ requestId }: { requestId?: string }) => {
    const { access_token: accessToken, expires_in } = await services.signIn();
    tokens.push(accessToken);
    const expiresAt = Date.now() + expires_in * 1_000;
    const { apiBaseUrl, openApiBaseUrl } = services.addresses;
    const credential = { accessToken, expiresAt, apiBaseUrl, openApiBaseUrl };
    authTokenClient.accept({ kind: 'runtime.host.auth-token.result', requestId, ok: true, ...credential });
  };
  const port: ParentPort = { postMessage: (message) => void answer(message), on: () => {} };
  const authTokenClient = new RuntimeAuthTokenClient({ port });
  return { services, authTokenClient, tokens };
}
