/*
 * Checks how an order is read back from the journal and how a second, equal order is noticed. Both
 * halves start from one whole order and change a single thing at a time, so a failing case points
 * to the rule that broke.
 */
import { expect, it } from 'vitest';
import { ambrelOpenApiDestination, tovinGatewayDestination } from '../infrastructure/network/ambrel-market-routing.js';
import {
  hasActiveAmbrelGenerationDuplicate,
  parseAmbrelProviderExecutionInput,
} from './parse-ambrel-provider-execution-input.js';
import type { ProviderExecution } from './provider-execution.js';

const order = { prompt: 'A boat', aspectRatio: '1:1', batchCount: 2, sourceNodeIds: ['card'], sourceItemIds: [] };
const policyVersion = 'ambrel.external-data-use.v1';
/**
 * Both routes carry the same `approvalId`. A case below gives `verify` another one and expects a
 * refusal.
 */
const generate = { approvalId: 'yes', destination: ambrelOpenApiDestination('global'), policyVersion };
const verify = {
  approvalId: 'yes',
  provider: 'tovin',
  destination: tovinGatewayDestination,
  model: 'vision',
  policyVersion,
};

// `toEqual` would fail on a leftover `other` or `externalRoutes`, so unknown fields must be
// dropped and the routes handed on under their new names.
it('gives an order of the journal with the routes that the user has allowed', () => {
  const input = { ...order, other: 1, externalRoutes: { generate, verify } };
  expect(parseAmbrelProviderExecutionInput(input)).toEqual({
    ...order,
    generatorRoute: generate,
    verifierRoute: verify,
  });
});

it.each<[string, object]>([
  ['business input is corrupted', { batchCount: 0 }],
  ['business input is corrupted', { targetNodeId: ' ' }],
  ['missing its fixed external-data route', { externalRoutes: [] }],
  ['missing its fixed external-generation route', { externalRoutes: { verify } }],
  ['missing its fixed external-verification route', { externalRoutes: { generate } }],
  ['invalid external route', { externalRoutes: { generate, verify: { ...verify, approvalId: 'other' } } }],
  ['invalid external route', { externalRoutes: { generate, verify: { ...verify, provider: 'other' } } }],
  [
    'invalid external route',
    { externalRoutes: { generate: { ...generate, destination: ambrelOpenApiDestination('cn') }, verify } },
  ],
])('leaves to a person what is not whole: %s', (message, change) => {
  // `change` comes last and replaces whole fields: `{ externalRoutes: { verify } }` leaves no
  // `generate` at all.
  const input = { ...order, externalRoutes: { generate, verify }, ...change };
  expect(() => parseAmbrelProviderExecutionInput(input)).toThrow(
    expect.objectContaining({
      name: 'AmbrelProviderRecoveryAttentionError',
      message: expect.stringContaining(message) as string,
    }),
  );
});

it('knows an order that another call of the conversation still waits for', () => {
  // The routes are empty here, so finding a duplicate must not depend on them.
  const execution = (change: Partial<ProviderExecution>) =>
    ({
      agentToolCallId: 'first',
      sessionId: 'one',
      provider: 'ambrel',
      capability: 'image.generate',
      phase: 'polling',
      input: { ...order, externalRoutes: {} },
      ...change,
    }) as ProviderExecution;
  const isDuplicate = (change: Partial<ProviderExecution>) =>
    hasActiveAmbrelGenerationDuplicate([execution(change)], execution({ agentToolCallId: 'second' }));
  expect(isDuplicate({})).toBe(true);
  // Each differs from the match in one field. The first has the asking call's own id, since an
  // order is no duplicate of itself. The last has no input, which must give `false` and not throw.
  const others: Partial<ProviderExecution>[] = [
    { agentToolCallId: 'second' },
    { sessionId: 'two' },
    { phase: 'failed' },
    { capability: 'video.generate' },
    { input: { ...order, prompt: 'A ship' } },
    { input: undefined },
  ];
  for (const change of others) expect(isDuplicate(change)).toBe(false);
});
