import type { DesktopAccount } from '../../shared/contracts/authentication.js';

/** What the runtime saw in a usage answer can only lower a known balance: answers may arrive late. */
export function withObservedBalance(account: DesktopAccount, observed: number): DesktopAccount {
  const known = account.powerBalanceAmount;
  const powerBalanceAmount = known === null ? observed : Math.min(known, observed);
  return powerBalanceAmount === known ? account : { ...account, powerBalanceAmount };
}

/**
 * Corrects an account that was asked for before the last observation: the service may have counted before that usage.
 */
export function withoutRaisedBalance(account: DesktopAccount, known: DesktopAccount): DesktopAccount {
  if (account.id !== known.id || known.powerBalanceAmount === null) return account;
  const read = account.powerBalanceAmount ?? known.powerBalanceAmount;
  return { ...account, powerBalanceAmount: Math.min(read, known.powerBalanceAmount) };
}
