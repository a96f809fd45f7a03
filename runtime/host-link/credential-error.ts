import { credentialRefusals } from '../../shared/contracts/credential-refusals.js';
import type { RuntimeErrorCode } from '../../shared/failures/agent-error-category.js';

/** The host has no credential for us. */
export class CredentialError extends Error {
  override readonly name = 'CredentialError';
  /** Nothing is wrong but that nobody has signed in yet: the host tells when somebody has. */
  readonly awaitsSignIn: boolean;
  /** The code by which pages ask the user to sign in, where that is what helps. */
  declare readonly code?: RuntimeErrorCode;

  constructor(reason: string) {
    super(reason || 'Ambrel authentication is required');
    const needsSignIn =
      !reason || reason === credentialRefusals.signInRequired || reason === credentialRefusals.signInExpired;
    this.awaitsSignIn = needsSignIn || reason === credentialRefusals.notStarted;
    if (needsSignIn) this.code = 'ambrel_auth_required';
  }
}
