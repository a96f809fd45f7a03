/*
 * Posts telemetry and bug reports to running services, first with valid or absent authorization
 * and then with a made-up token. The last request goes over the limit on events.
 */
import { expect, it } from 'vitest';
import { openServices } from '../testing/open-services.js';

it('takes telemetry and bug reports with and without an account, but no token that does not hold', async () => {
  const { services, authorization } = await openServices();
  const { apiBaseUrl, openApiBaseUrl } = services.addresses;
  // `headers` is spread last, so a caller can add authorization or replace a default.
  const post = async (url: string, body: unknown, headers: Record<string, string>) => {
    const json = { 'content-type': 'application/json', platform: 'Desktop', did: 'installation' };
    const response = await fetch(url, { method: 'POST', headers: { ...json, ...headers }, body: JSON.stringify(body) });
    return [response.status, await response.json()];
  };
  const report = `${openApiBaseUrl}/v1/desktop/bug-feedback`;
  for (const headers of [{}, { authorization }] as Record<string, string>[]) {
    expect(await post(`${apiBaseUrl}/log`, [{ eid: 'app.launch' }], headers)).toEqual([200, { success: true }]);
    const accepted = { success: true, data: { reportId: 'r-1' } };
    expect(await post(report, { reportId: 'r-1' }, headers)).toEqual([200, accepted]);
  }
  const stranger = { authorization: 'Bearer made-up' };
  // An empty list is valid telemetry, so only the token can be the reason for the refusal.
  expect(await post(`${apiBaseUrl}/log`, [], stranger)).toEqual([401, { success: false, code: 'UNAUTHORIZED' }]);
  expect((await post(report, { reportId: 'r-1' }, stranger))[0]).toBe(401);
  // One event more than the 25 allowed, and no token, so the 400 comes from the count.
  expect((await post(`${apiBaseUrl}/log`, Array(26).fill({}), {}))[0]).toBe(400);
});
