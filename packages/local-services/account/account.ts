import { randomUUID } from 'node:crypto';
import type { LocalBilling } from '../service-script.js';

export type Market = 'global' | 'cn';

/** What a test or a person may change. `null` is a balance that the service does not know. */
export interface AccountChange {
  /** Another person, who is signed in from then on. Nobody sees the runs of others. */
  id?: string;
  powerBalanceAmount?: number | null;
  powerTotalAmount?: number | null;
  email?: string;
  phoneNumber?: string;
}

const firstBalance = 1_000;

/** The one account that is signed in to these services. */
export class Account {
  readonly market: Market;
  #data: AccountChange = {};

  constructor(market: Market) {
    this.market = market;
    this.reset();
  }

  get id(): string {
    return this.#data.id ?? 'local-account';
  }

  get balance(): number | null {
    return this.#data.powerBalanceAmount ?? null;
  }

  reset(): void {
    const contact = this.market === 'cn' ? { phoneNumber: '13800000000' } : { email: 'guest@ambrel.example' };
    this.#data = { ...contact, powerBalanceAmount: firstBalance, powerTotalAmount: firstBalance };
  }

  change(change: AccountChange): void {
    this.#data = { ...this.#data, ...change };
  }

  describe() {
    return { market: this.market, ...this.#data, id: this.id };
  }

  /** Takes the points off the balance, as far as it reaches, and says how many there were. */
  charge(points: number): number {
    if (this.balance === null) return 0;
    const charged = Math.min(points, this.balance);
    this.change({ powerBalanceAmount: this.balance - charged });
    return charged;
  }

  giveBack(points: number): void {
    if (this.balance !== null) this.change({ powerBalanceAmount: this.balance + points });
  }

  /** Charges for an answer of the model gateway; `undefined` when there is nothing to report. */
  bill(points: number, changes: Partial<LocalBilling> | false = {}): LocalBilling | undefined {
    if (changes === false || this.balance === null) return undefined;
    const charged = this.charge(changes.charged_power_points ?? points);
    const billing: LocalBilling = {
      request_id: randomUUID(),
      status: 'charged',
      rated_power_points: points,
      charged_power_points: charged,
      balance_after: this.balance,
      ...changes,
    };
    // The next look at the account must agree with what a script has claimed.
    this.change({ powerBalanceAmount: billing.balance_after });
    return billing;
  }
}
