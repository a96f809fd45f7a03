import { directImageModels } from '../../../shared/generation/direct-image-models.js';
import {
  ambrelOpenApiDestination,
  externalDataUsePolicyVersion,
} from '../../infrastructure/network/ambrel-market-routing.js';
import type { ApprovalRequestInput } from './approval-runtime.js';

/**
 * The permissions under which a conversation pays for generations without asking again. Stored grants name them. Alone, such a
 * key stands for all kinds, as earlier versions have asked for them.
 */

/** How the keys of the consent to what the agent generates begin. */
export const agentPaidGenerationGrantKey = 'paid-generation:v1';
/** How the keys of the consent to what the user generates on a card begin. */
export const vevaviDirectPaidGenerationGrantKey = 'vevavi-direct-paid-generation:v1';

export const paidKinds = ['image', 'video'] as const;
export type PaidKind = (typeof paidKinds)[number];

/** Whoever agrees to pictures has not agreed to films, which cost a multiple. */
export const grantKeyOf = (
  consent: typeof agentPaidGenerationGrantKey | typeof vevaviDirectPaidGenerationGrantKey,
  kind: PaidKind,
): string => `${consent}:${kind}`;

/** The keys of all consents that hold for what this one stands for. */
export function grantKeysFor(key: string): string[] {
  const all = [agentPaidGenerationGrantKey, vevaviDirectPaidGenerationGrantKey].find((consent) =>
    key.startsWith(`${consent}:`),
  );
  return all ? [key, all] : [key];
}

const pictureCommands: ReadonlySet<string> = new Set([
  ...directImageModels.map(({ command }) => command),
  'removebg',
  'expandimage',
]);

/** What a command makes. One that nobody knows yet may cost as much as a film. */
export const paidKindOf = ([command = '']: readonly string[]): PaidKind =>
  pictureCommands.has(command) ? 'image' : 'video';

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
