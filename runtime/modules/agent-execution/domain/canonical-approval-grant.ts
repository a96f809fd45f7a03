import { sha256Hex } from '../../../../platform/sha256-hex.js';
import type { ApprovalRequest } from '../../../../shared/contracts/agent-execution.js';
import {
  ambrelOpenApiDestination,
  externalDataUsePolicyVersion,
  tovinGatewayDestination,
} from '../../../infrastructure/network/ambrel-market-routing.js';
import { canonicalizeProviderInput } from '../../../kernel/canonicalize-provider-input.js';

/** One declared use of data that leaves the machine. */
export type ExternalDataUse = NonNullable<ApprovalRequest['externalDataUse']>[number];

const maxUses = 4;
const maxModelLength = 160;
const purposes: Readonly<Record<ExternalDataUse['purpose'], true>> = { generate: true, verify: true, analyze: true };
const dataClasses: Readonly<Record<ExternalDataUse['dataClass'], true>> = { internal: true, confidential: true };

/**
 * The text that says what a user lets leave the machine. It is stored with the decision; whatever then sends data
 * compares its own route with it.
 */
export function canonicalApprovalGrant({ externalDataUse = [] }: Pick<ApprovalRequest, 'externalDataUse'>): string {
  if (externalDataUse.length > maxUses) throw new Error('Approval external-data usage count is invalid');
  if (!externalDataUse.every(isValidUse)) throw new Error('Approval contains an invalid external-data usage');
  const routes = externalDataUse.map(({ purpose, destination, model }) =>
    JSON.stringify([purpose, destination, model ?? '']),
  );
  if (new Set(routes).size < routes.length) throw new Error('Approval external-data usages cannot be duplicated');
  return canonicalizeProviderInput(
    externalDataUse.map(({ purpose, destination, dataClass, model, policyVersion }) => ({
      purpose,
      destination,
      dataClass,
      policyVersion,
      ...(model && { model }),
    })),
  );
}

/** Stored beside the grant, so that one that was tampered with is found. */
export function approvalGrantHash(grantJson: string): string {
  return sha256Hex(`ambrel.approval-external-data-use.v1\0${grantJson}`);
}

function isValidUse({ purpose, destination, dataClass, model, policyVersion }: ExternalDataUse): boolean {
  const isKnown =
    Object.hasOwn(purposes, purpose) &&
    Object.hasOwn(dataClasses, dataClass) &&
    policyVersion === externalDataUsePolicyVersion;
  if (!isKnown) return false;
  if (purpose === 'generate') return destination === ambrelOpenApiDestination();
  return destination === tovinGatewayDestination && !!model?.trim() && model.length <= maxModelLength;
}
