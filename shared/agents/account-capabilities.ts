/** An unknown balance never blocks: the services decide then. */
export function agentMessagingBlocked(account?: { powerBalanceAmount?: number | null }): boolean {
  const balance = account?.powerBalanceAmount;
  return typeof balance === 'number' && Number.isFinite(balance) && balance <= 0;
}
