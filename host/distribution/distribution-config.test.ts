/*
 * Covers how environment variables and the bundled profiles become a configuration, and which
 * values are refused. Each case passes its own environment, so variables set on the machine have
 * no influence. Accepted addresses are compared without their trailing slash, refused ones by the
 * full error message.
 */
import { describe, expect, test } from 'vitest';
import { resolveDistributionConfig, resolveMembershipPageUrl } from './distribution-config.js';
import { readDistributionProfiles } from './distribution-profiles.js';

/**
 * The platform is fixed because the client id depends on it: Linux yields the `macos` name, and a
 * case that wants `windows` asks for `win32`.
 */
const configured = (environment: NodeJS.ProcessEnv, platform: NodeJS.Platform = 'linux') =>
  resolveDistributionConfig(environment, platform);

describe('the configuration of a build that runs from its sources', () => {
  test('is the global product in production unless the environment says otherwise', () => {
    // An empty variable counts as unset, so the market falls back to `global`.
    expect(configured({ AMBREL_MARKET: '' })).toMatchObject({
      market: 'global',
      stage: 'prod',
      defaultLocale: 'en-US',
      clientId: 'ambrel-desktop-global-macos',
      updateChannel: 'global-prod',
      skillMediaBaseUrl: 'https://media.ambrel.invalid/desktop',
    });
    expect(configured({ AMBREL_MARKET: 'cn', AMBREL_STAGE: 'pre' }, 'win32')).toMatchObject({
      stage: 'pre',
      defaultLocale: 'zh-CN',
      clientId: 'ambrel-desktop-cn-windows',
      updateChannel: 'cn-pre',
      webBaseUrl: 'https://pre.ambrel-cn.invalid',
    });
  });

  test('uses the services of this machine in development', () => {
    // These addresses come from the profile of the `dev` stage, with no variable naming them.
    expect(configured({ AMBREL_STAGE: 'dev' })).toMatchObject({
      webBaseUrl: 'http://127.0.0.1:3000',
      apiBaseUrl: 'http://127.0.0.1:8080/api',
      openApiBaseUrl: 'http://127.0.0.1:8081/openapi',
    });
  });

  // The plain HTTP address is accepted here because its row also sets the `dev` stage; the
  // refusals below include a local one of the same kind under `prod`. `AMBREL_AUTH_BASE_URL` sets
  // `apiBaseUrl`, in spite of its name.
  test.each([
    [{ AMBREL_WEB_BASE_URL: 'https://try.ambrel.invalid/' }, { webBaseUrl: 'https://try.ambrel.invalid' }],
    [{ AMBREL_AUTH_BASE_URL: 'https://ambrel.invalid/api/' }, { apiBaseUrl: 'https://ambrel.invalid/api' }],
    [{ AMBREL_STAGE: 'dev', AMBREL_WEB_BASE_URL: 'http://127.0.0.1:4321' }, { webBaseUrl: 'http://127.0.0.1:4321' }],
    [
      { AMBREL_UPDATE_BASE_URL: 'https://downloads.ambrel.invalid/trial/global-prod/' },
      { updateBaseUrl: 'https://downloads.ambrel.invalid/trial/global-prod' },
    ],
    [{ AMBREL_SKILL_MEDIA_BASE_URL: 'https://covers.test/a/' }, { skillMediaBaseUrl: 'https://covers.test/a' }],
  ])('takes the address of %o', (environment, expected) => {
    expect(configured(environment)).toMatchObject(expected);
  });

  // The messages end with the refused value, so these hold just the part before it.
  const service = 'Ambrel service URL must use an official HTTPS hostname: ';
  const update = 'Ambrel update URL must be an official HTTPS URL for the current distribution channel: ';
  const media = 'Skill media base URL must be an HTTPS URL without credentials or query parameters: ';
  // `notambrel.invalid` ends in the same letters as the official domain without being a host below
  // it, so a bare comparison of endings would let it through. `openapi` is no URL at all and must
  // give the same message instead of a parser error. The update address ending in `global-pre` has
  // an official host but belongs to another channel than `global-prod`.
  test.each([
    ['AMBREL_MARKET', 'CN', 'AMBREL_MARKET is invalid: '],
    ['AMBREL_STAGE', 'test', 'AMBREL_STAGE is invalid: '],
    ['AMBREL_WEB_BASE_URL', 'http://127.0.0.1:3000', service],
    ['AMBREL_WEB_BASE_URL', 'https://notambrel.invalid', service],
    ['AMBREL_AUTH_BASE_URL', 'http://api.ambrel.invalid', service],
    ['AMBREL_OPENAPI_BASE_URL', 'openapi', service],
    ['AMBREL_UPDATE_BASE_URL', 'https://downloads.ambrel.invalid/desktop-updates/global-pre', update],
    ['AMBREL_UPDATE_BASE_URL', 'https://downloads.ambrel.invalid/desktop-updates/global-prod?a=1', update],
    ['AMBREL_UPDATE_BASE_URL', 'https://elsewhere.invalid/desktop-updates/global-prod', update],
    ['AMBREL_SKILL_MEDIA_BASE_URL', 'https://user@covers.test', media],
  ])('refuses %s=%s', (name, value, message) => {
    // An Error as the expectation compares the whole message, where a string would accept a part
    // of it.
    expect(() => configured({ [name]: value })).toThrow(new Error(message + value));
  });
});

test('the membership page of the global market is on the www host', () => {
  // The first case also shows that the path of the base address is replaced: `/home` gives way to
  // `/member`. A host that already has a subdomain, such as `pre`, gets no `www`.
  const page = (market: 'global' | 'cn', webBaseUrl: string) => resolveMembershipPageUrl({ market, webBaseUrl });
  expect(page('global', 'https://ambrel.invalid/home')).toBe('https://www.ambrel.invalid/member');
  expect(page('global', 'https://pre.ambrel.invalid')).toBe('https://pre.ambrel.invalid/member');
  expect(page('cn', 'https://ambrel-cn.invalid')).toBe('https://ambrel-cn.invalid/member');
});

// The check runs on the schema name alone, so a record with nothing else in it reaches the error.
test('profiles of another schema are refused', () => {
  expect(() => readDistributionProfiles({ schema: 'ambrel.desktop-distribution-profiles.v2' })).toThrow(
    'Ambrel distribution Profile schema is not supported',
  );
});
