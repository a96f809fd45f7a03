import { onTestFinished } from 'vitest';
import { type LocalServices, type LocalServicesOptions, startLocalServices } from '../index.js';

export interface SignedInServices {
  services: LocalServices;
  /** The header of requests that need a sign-in. */
  authorization: string;
}

/** Services of this test's own that end with it, and somebody who is signed in. */
export async function openServices(options: LocalServicesOptions = {}): Promise<SignedInServices> {
  const services = await startLocalServices({ anyPort: true, ...options });
  onTestFinished(() => services.close());
  const { access_token } = await services.signIn();
  return { services, authorization: `Bearer ${access_token}` };
}
