import { onTestFinished } from 'vitest';
import { startLocalServices } from '../../packages/local-services/index.js';
import { createSignedInClient } from './local-sign-in-fixture.js';

/** The model gateway of the local services with somebody signed in. It ends with the test. */
export async function openTestGateway() {
  const services = await startLocalServices({ anyPort: true });
  onTestFinished(() => services.close());
  return { services, ...createSignedInClient(services) };
}
