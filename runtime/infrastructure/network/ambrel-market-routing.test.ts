import { afterEach, expect, it, vi } from 'vitest';
import { ambrelOpenApiDestination, ambrelOpenApiRoot } from './ambrel-market-routing.js';

afterEach(() => void vi.unstubAllEnvs());

it('follows the market that the runtime was started for', () => {
  for (const [variable, market] of [
    ['cn', 'cn'],
    ['CN', 'global'],
    [undefined, 'global'],
  ] as const) {
    vi.stubEnv('AMBREL_MARKET', variable);
    expect(ambrelOpenApiDestination()).toBe(ambrelOpenApiDestination(market));
    expect(ambrelOpenApiRoot()).toBe(`https://${ambrelOpenApiDestination(market)}`);
  }
  expect(ambrelOpenApiDestination('cn')).not.toBe(ambrelOpenApiDestination('global'));
});
