import { readFileSync } from 'node:fs';
import { request } from 'node:https';
import { describe, expect, it } from 'vitest';
import { controlLocalServices } from './index.js';
import { openServices } from './testing/open-services.js';

describe('the control from another process', () => {
  it('scripts, records and changes as the one inside does, bytes included', async () => {
    const { services } = await openServices();
    const { webBaseUrl, openApiBaseUrl } = services.addresses;
    const control = controlLocalServices(webBaseUrl);
    const bytes = new Uint8Array([0, 255, 128, 7]);
    await control.script({ service: 'unknown', body: bytes }, { service: 'unknown', body: bytes, fault: 'disconnect' });

    const url = `${openApiBaseUrl}/somewhere?a=1`;
    const response = await fetch(url, { method: 'POST', body: bytes });
    expect(new Uint8Array(await response.arrayBuffer())).toEqual(bytes);
    const broken = await fetch(url);
    await expect(broken.arrayBuffer()).rejects.toThrow();
    expect((await fetch(url)).status).toBe(404);

    const [first, ...others] = await control.requests();
    expect(first).toMatchObject({ service: 'unknown', method: 'POST', url });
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
    expect(await readAccount()).toMatchObject({ powerBalanceAmount: 1_000 });
  });

  it('does not obey web pages', async () => {
    const { services } = await openServices();
    const address = `${services.addresses.webBaseUrl}/_control/reset`;
    // What a page of another origin may send without asking first.
    expect((await fetch(address, { method: 'POST', body: '[]' })).status).toBe(400);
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
  expect(status).toBe(404);
  await expect(fetch(secureBaseUrl)).rejects.toThrow('fetch failed');
});
