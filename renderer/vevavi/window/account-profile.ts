/*
 * Reduces a sign-in snapshot to the few facts that a profile menu shows; without an account the
 * answer is just signedIn: false.
 */
import type { AuthSnapshot } from '../../../shared/contracts/authentication.js';
import type { AccountProfile } from '../context/window-parts.js';

export function accountProfile({ account, keepsProjectsOpen }: AuthSnapshot): AccountProfile {
  if (!account) return { signedIn: false };
  const { market, phoneNumber, email, powerBalanceAmount } = account;
  // In China people know an account by its phone number.
  const identity = market === 'cn' ? phoneNumber || email : email || phoneNumber;
  // A null balance becomes undefined, while a balance of 0 stays 0.
  return {
    identity,
    signedIn: true,
    ...(keepsProjectsOpen && { needsSignIn: true }),
    remainingUsage: powerBalanceAmount ?? undefined,
  };
}
