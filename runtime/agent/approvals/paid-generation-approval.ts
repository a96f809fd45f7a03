import {
  ambrelOpenApiDestination,
  externalDataUsePolicyVersion,
} from '../../infrastructure/network/ambrel-market-routing.js';
import type { ApprovalRequestInput } from './approval-runtime.js';

/** The permissions under which a conversation pays for generations without asking again. Stored grants name them. */

/** The key of the consent to what the agent generates. */
export const agentPaidGenerationGrantKey = 'paid-generation:v1';
/** The key of the consent to what the user generates on a card. */
export const vevaviDirectPaidGenerationGrantKey = 'vevavi-direct-paid-generation:v1';

/** What all questions before a paid generation have in common. */
export function paidGenerationApproval() {
  return {
    executionOwner: 'durable_task',
    riskClass: 'R3',
    allowedDecisions: ['deny', 'allow_once', 'allow_session'],
    externalDataUse: [
      {
        purpose: 'generate',
        destination: ambrelOpenApiDestination(),
        dataClass: 'confidential',
        policyVersion: externalDataUsePolicyVersion,
      },
    ],
  } satisfies Partial<ApprovalRequestInput>;
}
