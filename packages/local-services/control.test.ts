/*
 * Tests the services from outside, over HTTP and HTTPS, with freshly opened services in each test.
 * The first test follows a script, its recorded requests, an account change and a reset through
 * the remote control. The others check who is refused: callers without the secret, and clients
 * that do not trust the certificate.
 */
import { readFileSync } from 'node:fs';
import { request } from 'node:https';
import { describe, expect, it } from 'vitest';
import { controlLocalServices } from './index.js';
import { openServices } from './testing/open-services.js';

describe('the control from another process', () => {
  it('scripts, records and changes as the one inside does, bytes included', async () => {
    const { services } = await openServices();
    const { openApiBaseUrl } = services.addresses;
    const control = controlLocalServices(services.controlUrl);
    const bytes = new Uint8Array([0, 255, 128, 7]);
    // The scripts are used up in order: the first answers the POST, the second breaks the next
    // request, and the third request finds none and gets 404.
    await control.script({ service: 'unknown', body: bytes }, { service: 'unknown', body: bytes, fault: 'disconnect' });

    const url = `${openApiBaseUrl}/somewhere?a=1`;
    const response = await fetch(url, { method: 'POST', body: bytes });
    expect(new Uint8Array(await response.arrayBuffer())).toEqual(bytes);
    const broken = await fetch(url);
    // The headers have already arrived, so `fetch` itself succeeds and only reading the body
    // fails.
    await expect(broken.arrayBuffer()).rejects.toThrow();
    expect((await fetch(url)).status).toBe(404);

    const [first, ...others] = await control.requests();
    expect(first).toMatchObject({ service: 'unknown', method: 'POST', url });
    // The recorded body comes back as a `Buffer`, so it is copied into a plain `Uint8Array` for
    // the comparison.
    expect(new Uint8Array(first?.body as Uint8Array)).toEqual(bytes);
    expect(others).toHaveLength(2);

    await control.setAccount({ powerBalanceAmount: 3 });
    const { access_token } = await control.signIn();
    const readAccount = async () => {
      const headers = { authorization: `Bearer ${access_token}` };
      return (await fetch(`${services.addresses.apiBaseUrl}/v1/desktop/me`, { headers })).json();
    };
    expect(await readAccount()).toMatchObject({ powerBalanceAmount: 3 });
    await control.reset();
    expect(await control.requests()).toEqual([]);
    // The token from before the reset still works, while the balance is back at its initial 1,000.
    expect(await readAccount()).toMatchObject({ powerBalanceAmount: 1_000 });
  });

  it('obeys neither web pages nor other users of the machine, who do not know its address', async () => {
    const { services } = await openServices();
    const control = new URL(services.controlUrl);
    // These are a path without a secret, one with an empty secret and one with a wrong secret. A
    // list of requests would contain a bracket, so its absence shows that nothing leaked.
    for (const path of ['/_control/requests', '/_control//requests', '/_control/guess/requests']) {
      const answer = await fetch(new URL(path, control), { method: 'POST', body: '[]' });
      expect([answer.status, await answer.text()]).toEqual([400, expect.not.stringContaining('[')]);
    }
    const told = await fetch(new URL('/_control/addresses', control));
    // The last part of the control address is the secret.
    expect(await told.text()).not.toContain(control.pathname.split('/').at(-1));
  });
});

it('answers over HTTPS whoever trusts its certificate', async () => {
  const { services } = await openServices();
  const { secureBaseUrl, certificateFile } = services.addresses;
  const ca = readFileSync(certificateFile);
  const status = await new Promise((resolve, reject) => {
    request(secureBaseUrl, { ca }, (response) => resolve(response.statusCode))
      .on('error', reject)
      .end();
  });
  // Even a 404 proves that the TLS handshake succeeded and the server answered.
  expect(status).toBe(404);
  // This `fetch` is not given the certificate, so it fails before any answer.
  await expect(fetch(secureBaseUrl)).rejects.toThrow('fetch failed');
});
