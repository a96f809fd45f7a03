/*
 * Checks the text that records which external data uses an approval covers, and the hash of that
 * text. Uses are reduced to their declared members and written in one fixed form, so equal grants
 * compare as equal strings; uses that break a rule are refused with an error.
 */
import { describe, expect, it } from 'vitest';
import {
  ambrelOpenApiDestination,
  tovinGatewayDestination,
} from '../../../infrastructure/network/ambrel-market-routing.js';
import { approvalGrantHash, canonicalApprovalGrant, type ExternalDataUse } from './canonical-approval-grant.js';

const policyVersion = 'ambrel.external-data-use.v1';
const generate: ExternalDataUse = {
  purpose: 'generate',
  destination: ambrelOpenApiDestination(),
  dataClass: 'confidential',
  policyVersion,
};
const verify: ExternalDataUse = {
  purpose: 'verify',
  destination: tovinGatewayDestination,
  dataClass: 'internal',
  model: 'eye-1',
  policyVersion,
};
const grant = (...externalDataUse: ExternalDataUse[]) => canonicalApprovalGrant({ externalDataUse });

describe('the grant of an approval', () => {
  it('is an empty list when nothing leaves the machine', () => {
    expect(canonicalApprovalGrant({})).toBe('[]');
    expect(approvalGrantHash('[]')).toBe('edbf4ed666761b7e5d90ba76760cc7c68ef73e304e1ccb36eac11ac3d9cb7210');
  });

  it('names each use once, with nothing that was not declared', () => {
    // An empty model is dropped just like the undeclared note, which leaves exactly the members of
    // generate.
    const stranger = { ...generate, model: '', note: 'left out' };
    expect(JSON.parse(grant(stranger, verify, { ...verify, purpose: 'analyze' }))).toStrictEqual([
      generate,
      verify,
      { ...verify, purpose: 'analyze' },
    ]);
    // The order in which members were set must not show in the text.
    expect(grant(verify)).toBe(grant(Object.fromEntries(Object.entries(verify).reverse()) as typeof verify));
  });

  // Five copies of one use report the count, so that is checked before duplicates. A different
  // dataClass does not make a use distinct, whereas a different purpose does, as above. The
  // purpose toString is a name that plain objects inherit, so a careless lookup would accept it.
  it.each<[string, ExternalDataUse[], string]>([
    ['five uses', Array(5).fill(generate), 'usage count is invalid'],
    ['one use twice', [verify, { ...verify, dataClass: 'confidential' }], 'cannot be duplicated'],
    ['generating at the gateway', [{ ...generate, destination: tovinGatewayDestination }], 'an invalid'],
    ['verifying at the open API', [{ ...verify, destination: generate.destination }], 'an invalid'],
    ['verifying without a model', [{ ...verify, model: ' ' }], 'an invalid'],
    ['a model with a long name', [{ ...verify, model: 'x'.repeat(161) }], 'an invalid'],
    ['an unknown purpose', [{ ...generate, purpose: 'toString' as 'generate' }], 'an invalid'],
    ['an unknown policy', [{ ...generate, policyVersion: 'v2' as typeof policyVersion }], 'an invalid'],
  ])('refuses %s', (_name, uses, problem) => {
    expect(() => grant(...uses)).toThrow(problem);
  });
});
