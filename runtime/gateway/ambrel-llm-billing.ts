/** What a model call cost, as the gateway reports it. Further members are kept. */
export interface AmbrelLLMBilling {
  request_id: string;
  status: 'charged' | 'partial' | 'free' | 'failed';
  rated_power_points: number;
  charged_power_points: number;
  balance_after: number;
}

/** Sent with the value "1", asks the gateway for billing data. */
export const AMBREL_BILLING_VERSION_HEADER = 'X-Ambrel-Billing-Version';

const statuses: readonly unknown[] = ['charged', 'partial', 'free', 'failed'] satisfies AmbrelLLMBilling['status'][];

export function parseAmbrelLLMBilling(value: unknown): AmbrelLLMBilling | undefined {
  if (typeof value !== 'object' || value === null) return undefined;
  const billing = value as Partial<Record<keyof AmbrelLLMBilling, unknown>>;
  const { request_id, status, rated_power_points, charged_power_points, balance_after } = billing;
  const amounts = [rated_power_points, charged_power_points, balance_after];
  const isValid =
    typeof request_id === 'string' &&
    statuses.includes(status) &&
    amounts.every((amount) => Number.isFinite(amount) && (amount as number) >= 0);
  return isValid ? (value as AmbrelLLMBilling) : undefined;
}
