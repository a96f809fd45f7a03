export interface AuthSnapshot {
  status: 'signed_out' | 'authorizing' | 'refreshing' | 'signed_in' | 'reauth_required';
  error?: string;
  account?: {
    id: string;
    market: 'global' | 'cn';
    email?: string;
    phoneNumber?: string;
    powerBalanceAmount: number | null;
    powerTotalAmount: number | null;
  };
  errorCode?: 'network_unavailable' | 'session_expired';
  signOutReason?: 'user_initiated';
  /**
   * True when the sign-in ended because an answer of the service got lost. Signing in again may have to wait for a better
   * network, so the user keeps their projects until then.
   */
  keepsProjectsOpen?: true;
  /** True where the system has no key store: a sign-in lasts until the application closes. */
  lastsUntilClosed?: true;
}

export type DesktopAccount = NonNullable<AuthSnapshot['account']>;
