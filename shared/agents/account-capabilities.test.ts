/*
 * Checks which balances stop messages to the agent.
 */
import { expect, it } from 'vitest';
import { agentMessagingBlocked } from './account-capabilities.js';

// Minus infinity is below zero and still does not block, because only finite balances count.
it.each([
  [{ powerBalanceAmount: 0 }, true],
  [{ powerBalanceAmount: -3 }, true],
  [{ powerBalanceAmount: 0.5 }, false],
  [{ powerBalanceAmount: Number.NEGATIVE_INFINITY }, false],
  [{ powerBalanceAmount: null }, false],
  [undefined, false],
])('the account %o blocks messages to the agent: %s', (account, blocked) => {
  expect(agentMessagingBlocked(account)).toBe(blocked);
});
