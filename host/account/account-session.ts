import type { DesktopAccount } from '../../shared/contracts/authentication.js';
import { credentialRefusals } from '../../shared/contracts/credential-refusals.js';
import {
  type AmbrelAccountRequests,
  AmbrelAuthenticationError,
  AmbrelCredentialRejectedError,
  type OAuthTokenResponse,
} from './ambrel-account-requests.js';
import type { AuthCredentialStore, StoredCredentials } from './auth-credential-store.js';

export interface AccessCredential {
  accessToken: string;
  /** Epoch milliseconds. */
  expiresAt: number;
  /** Paid orders, and the leave to place them without a question, belong to it. */
  accountId: string;
}

export interface AccountSessionDependencies {
  requests: AmbrelAccountRequests;
  store: AuthCredentialStore;
  now(): number;
  onAccountRead(): void;
  /**
   * The service no longer accepts the sign-in. That is nobody's wish where an earlier answer got lost. Whoever wanted a token
   * hears of it afterwards.
   */
  onRejected(wasUnanswered: boolean): Promise<void>;
}

/** A request may take its time, so a token is not used in its last minute. */
const accessTokenMarginMs = 60_000;

/**
 * One sign-in, from the browser or the credential file until sign-out. Whatever is still under way when it ends comes to
 * nothing: it neither reports nor saves, and tokens that arrive late are given back.
 */
export class AccountSession {
  readonly #dependencies: AccountSessionDependencies;
  #refreshToken: string;
  #isUnanswered: boolean;
  #account: DesktopAccount;
  #access: AccessCredential | undefined;
  #tokenRefresh: Promise<AccessCredential> | undefined;
  #accountRefresh: Promise<void> | undefined;
  #usageBalanceRevision = 0;
  #ended = false;

  constructor(credentials: StoredCredentials, dependencies: AccountSessionDependencies) {
    this.#dependencies = dependencies;
    this.#refreshToken = credentials.refreshToken;
    this.#isUnanswered = credentials.isUnanswered ?? false;
    this.#account = credentials.account;
  }

  get account(): DesktopAccount {
    return this.#account;
  }

  get refreshToken(): string {
    return this.#refreshToken;
  }

  get ended(): boolean {
    return this.#ended;
  }

  end(): void {
    this.#ended = true;
    this.#access = undefined;
  }

  acceptTokens({ access_token, expires_in, refresh_token }: OAuthTokenResponse): AccessCredential {
    this.#refreshToken = refresh_token;
    this.#isUnanswered = false;
    const expiresAt = this.#dependencies.now() + expires_in * 1_000;
    this.#access = { accessToken: access_token, expiresAt, accountId: this.#account.id };
    return this.#access;
  }

  async getCredential({ forceRefresh = false } = {}): Promise<AccessCredential> {
    if (this.#ended) throw signInExpired();
    const access = this.#access;
    const isUsable = access && this.#dependencies.now() < access.expiresAt - accessTokenMarginMs;
    // A new one that is on its way ends this one.
    if (isUsable && !forceRefresh && !this.#tokenRefresh) return access;
    // One for all who ask: the refresh token works only once.
    this.#tokenRefresh ??= this.#refreshAccessToken().finally(() => {
      this.#tokenRefresh = undefined;
    });
    return this.#tokenRefresh;
  }

  /** Resolves when no new tokens are on their way. */
  async settled(): Promise<void> {
    await this.#tokenRefresh?.catch(() => {}); // whoever wanted them hears of it
  }

  async run<Result>(operation: (accessToken: string) => Promise<Result>): Promise<Result> {
    const { accessToken } = await this.getCredential();
    try {
      return await operation(accessToken);
    } catch (error) {
      if (!(error instanceof AmbrelAuthenticationError)) throw error;
    }
    // Somebody else who was refused may have got a new one already.
    if (this.#access?.accessToken === accessToken) this.#access = undefined;
    return operation((await this.getCredential()).accessToken);
  }

  refreshAccount(): Promise<void> {
    const revision = this.#usageBalanceRevision;
    this.#accountRefresh ??= this.run((accessToken) => this.#readAccount(accessToken, revision)).finally(() => {
      this.#accountRefresh = undefined;
    });
    return this.#accountRefresh;
  }

  /** False when that was no news. */
  observeBalance(amount: number): boolean {
    const account = withObservedBalance(this.#account, amount);
    if (account === this.#account) return false;
    this.#account = account;
    this.#usageBalanceRevision += 1;
    return true;
  }

  async #refreshAccessToken(): Promise<AccessCredential> {
    const tokens = await this.#requestTokens();
    if (this.#ended) {
      await this.#dependencies.requests.revoke(tokens.refresh_token);
      throw signInExpired();
    }
    const access = this.acceptTokens(tokens);
    // The earlier refresh token is used up. Should anything fail from here on, the next start needs this one.
    await this.#save();
    await this.#readAccount(access.accessToken);
    if (this.#ended) throw signInExpired();
    return access;
  }

  async #requestTokens(): Promise<OAuthTokenResponse> {
    const { requests, onRejected } = this.#dependencies;
    const wasUnanswered = this.#isUnanswered;
    this.#isUnanswered = true;
    // Stored first: should this process end before the answer is here, the next start needs to know.
    await this.#save();
    if (this.#ended) throw signInExpired();
    try {
      return await requests.refreshTokens(this.#refreshToken);
    } catch (error) {
      if (error instanceof AmbrelCredentialRejectedError && !this.#ended) await onRejected(wasUnanswered);
      throw error;
    }
  }

  async #readAccount(accessToken: string, revisionBefore = this.#usageBalanceRevision): Promise<void> {
    const account = await this.#dependencies.requests.fetchAccount(accessToken);
    const isOvertaken = this.#usageBalanceRevision !== revisionBefore;
    this.#account = isOvertaken ? withoutRaisedBalance(account, this.#account) : account;
    await this.#save();
    if (!this.#ended) this.#dependencies.onAccountRead();
  }

  async #save(): Promise<void> {
    if (this.#ended) return;
    await this.#dependencies.store.writeStoredCredentials({
      refreshToken: this.#refreshToken,
      account: this.#account,
      ...(this.#isUnanswered && { isUnanswered: true }),
    });
  }
}

export const signInExpired = () => new Error(credentialRefusals.signInExpired);

/** What the runtime saw in a usage answer can only lower a known balance: answers may arrive late. */
function withObservedBalance(account: DesktopAccount, observed: number): DesktopAccount {
  const known = account.powerBalanceAmount;
  const powerBalanceAmount = known === null ? observed : Math.min(known, observed);
  return powerBalanceAmount === known ? account : { ...account, powerBalanceAmount };
}

/**
 * Corrects an account that was asked for before the last observation: the service may have counted before that usage.
 */
function withoutRaisedBalance(account: DesktopAccount, known: DesktopAccount): DesktopAccount {
  if (account.id !== known.id || known.powerBalanceAmount === null) return account;
  const read = account.powerBalanceAmount ?? known.powerBalanceAmount;
  return { ...account, powerBalanceAmount: Math.min(read, known.powerBalanceAmount) };
}
