import { isDeepStrictEqual } from 'node:util';
import type { SecretStore, ShellNetwork } from '../../packages/desktop-shell/index.js';
import type { AuthSnapshot } from '../../shared/contracts/authentication.js';
import type { AppLocale } from '../../shared/copy/locale.js';
import { messageOf } from '../../shared/values/message-of.js';
import type { DistributionConfig } from '../distribution/distribution-config.js';
import { type AccessCredential, AccountSession, signInExpired } from './account-session.js';
import { AmbrelAccountRequests } from './ambrel-account-requests.js';
import { AuthCredentialStore, type StoredCredentials } from './auth-credential-store.js';
import { authorizeInSystemBrowser } from './browser-authorization.js';

export type { AccessCredential } from './account-session.js';

export interface AuthBrokerDependencies {
  config: Pick<DistributionConfig, 'apiBaseUrl' | 'webBaseUrl' | 'clientId' | 'market'>;
  credentialPath: string;
  onChange(snapshot: AuthSnapshot): void;
  fetchImpl: ShellNetwork['fetch'];
  secrets: SecretStore;
  getLocale(): AppLocale;
  /** Opens the address in the user's browser. */
  openUrl(url: string): Promise<void>;
  /** Pauses agents before the account goes, as they would fail without it. */
  pauseAgents(): Promise<void>;
  isUserThere(): boolean;
  now?(): number;
}

const defaultAccountRefreshIntervalMs = 3_000;
/** Nobody sees the balance then, and the sign-in need not be known at once. */
const refreshIntervalWithoutUserMs = 60_000;
/** The user does not wait longer for their own projects, whatever the network is like. */
const startPatienceMs = 1_500;

/** Signs the user in and out. Tokens stay in the host: pages see the snapshot, the runtime gets access tokens only. */
export class AuthBroker {
  readonly #dependencies: AuthBrokerDependencies;
  readonly #requests: AmbrelAccountRequests;
  readonly #store: AuthCredentialStore;
  #snapshot: AuthSnapshot = { status: 'signed_out' };
  #session: AccountSession | undefined;
  #cannotRemember = false;
  /** A sign-in under way. Until it ends, only it and a sign-out may change the snapshot. */
  #authorization: AbortController | undefined;
  #accountRefreshTimer: NodeJS.Timeout | undefined;

  constructor(dependencies: AuthBrokerDependencies) {
    this.#dependencies = dependencies;
    this.#requests = new AmbrelAccountRequests(dependencies);
    this.#store = new AuthCredentialStore(dependencies.credentialPath, dependencies.secrets);
  }

  getSnapshot(): AuthSnapshot {
    return structuredClone(this.#snapshot);
  }

  /**
   * Takes up the sign-in of the last start. Never fails; without network the user stays signed in, and an answer that is slow
   * counts when it comes.
   */
  async initialize(): Promise<AuthSnapshot> {
    const stored = await this.#store.readStoredCredentials();
    if (!stored && !(await this.#dependencies.secrets.isPresent())) this.#announceForgetting();
    if (!stored || this.#session) return this.getSnapshot();
    const session = this.#openSession(stored);
    this.#publishSession({ status: 'refreshing', account: session.account });
    const answered = session.getCredential().catch(() => {}); // the snapshot tells
    const patience = new Promise((resolve) => setTimeout(resolve, startPatienceMs).unref());
    await Promise.race([answered, patience]);
    if (this.#snapshot.status === 'refreshing') {
      this.#publishSession({ status: 'signed_in', account: session.account, errorCode: 'network_unavailable' });
    }
    return this.getSnapshot();
  }

  async signIn(): Promise<AuthSnapshot> {
    const { account, keepsProjectsOpen } = this.#snapshot;
    const lost: AuthSnapshot | undefined = keepsProjectsOpen && { ...lostSession, account };
    // Beside open projects nothing offers to give up: who asks again has closed the page in the browser.
    if (this.#authorization && !lost) return this.getSnapshot();
    this.#authorization?.abort(authorizationCancelled());
    const authorization = new AbortController();
    this.#authorization = authorization;
    this.#publish({ ...lost, status: 'authorizing' });
    try {
      await this.#authorize(authorization.signal);
      return this.getSnapshot();
    } catch (reason) {
      const error = messageOf(reason, 'Ambrel authorization failed');
      if (!authorization.signal.aborted) {
        this.#authorization = undefined;
        this.#publish(lost ?? { status: 'signed_out', error });
      }
      throw new Error(error);
    }
  }

  async signOut(): Promise<AuthSnapshot> {
    this.#authorization?.abort(authorizationCancelled());
    this.#authorization = undefined;
    const refreshToken = this.#session?.refreshToken;
    try {
      this.#endSession({ status: 'signed_out', signOutReason: 'user_initiated' });
    } finally {
      // All the more when the file could not be deleted: this makes it worthless.
      if (refreshToken) await this.#requests.revoke(refreshToken);
    }
    return this.getSnapshot();
  }

  async refreshAccount(): Promise<AuthSnapshot> {
    await this.#currentSession().refreshAccount();
    return this.getSnapshot();
  }

  async getAccessToken(): Promise<string> {
    return (await this.getAccessCredential()).accessToken;
  }

  async getAccessCredential(options: { forceRefresh?: boolean } = {}): Promise<AccessCredential> {
    return this.#currentSession().getCredential(options);
  }

  /** Runs the operation again with a new token when it fails with an `AmbrelAuthenticationError`. */
  async runWithAccessCredential<Result>(operation: (accessToken: string) => Promise<Result>): Promise<Result> {
    return this.#currentSession().run(operation);
  }

  observeUsagePowerBalance(amount: number): AuthSnapshot {
    if (!Number.isFinite(amount) || amount < 0) throw new Error('Observed power balance is invalid');
    const session = this.#session;
    if (this.#snapshot.status === 'signed_in' && session?.observeBalance(amount)) {
      this.#publish({ ...this.#snapshot, account: session.account });
    }
    return this.getSnapshot();
  }

  /** `onChange` hears the first failure of several, and nothing but `undefined` when they are over. */
  startPeriodicAccountRefresh(
    onChange: (failure: unknown) => void,
    intervalMs: number = defaultAccountRefreshIntervalMs,
  ): void {
    if (!Number.isFinite(intervalMs) || intervalMs < 1_000) throw new Error('Account refresh interval is invalid');
    let isFailing = false;
    const hear = (failure?: unknown) => {
      if (isFailing !== (failure !== undefined)) onChange(failure);
      isFailing = failure !== undefined;
    };
    let waitedMs = 0;
    this.#accountRefreshTimer ??= setInterval(() => {
      waitedMs += intervalMs;
      if (this.#snapshot.status !== 'signed_in') return;
      if (waitedMs < refreshIntervalWithoutUserMs && !this.#dependencies.isUserThere()) return;
      waitedMs = 0;
      this.refreshAccount().then(() => hear(), hear);
    }, intervalMs).unref();
  }

  /**
   * Resolves when the service has nothing under way any more, for the end of the application. With its first use the
   * service forgets a refresh token: without the one that comes in its place, the next start would find the user signed
   * out.
   */
  async settled(): Promise<void> {
    await this.#session?.settled();
  }

  dispose(): void {
    clearInterval(this.#accountRefreshTimer);
    this.#accountRefreshTimer = undefined;
  }

  async #authorize(signal: AbortSignal): Promise<void> {
    const { config, getLocale, openUrl } = this.#dependencies;
    const code = await authorizeInSystemBrowser({ config, locale: getLocale(), openUrl, signal });
    const tokens = await this.#requests.redeemCode(code);
    try {
      signal.throwIfAborted();
      // Nobody gets these tokens before their account is known to be the right kind.
      const account = await this.#requests.fetchAccount(tokens.access_token);
      signal.throwIfAborted();
      // An earlier sign-in ends here, or it could still write its own credentials over the new ones.
      this.#session?.end();
      this.#session = undefined;
      const credentials = { refreshToken: tokens.refresh_token, account };
      await this.#store.writeStoredCredentials(credentials);
      signal.throwIfAborted();
      this.#authorization = undefined;
      const session = this.#openSession(credentials);
      session.acceptTokens(tokens);
      this.#publishSession({ status: 'signed_in', account });
    } catch (reason) {
      if (signal.aborted) await this.#requests.revoke(tokens.refresh_token);
      throw reason;
    }
  }

  #openSession(credentials: StoredCredentials): AccountSession {
    const session = new AccountSession(credentials, {
      requests: this.#requests,
      store: this.#store,
      now: this.#dependencies.now ?? Date.now,
      onAccountRead: () => this.#publishSession({ status: 'signed_in', account: session.account }),
      onRejected: async (wasUnanswered) => {
        if (this.#snapshot.status === 'signed_in') await this.#dependencies.pauseAgents();
        if (session.ended) return;
        if (wasUnanswered) this.#loseSession(session);
        else this.#endSession({ status: 'reauth_required', account: session.account, errorCode: 'session_expired' });
      },
    });
    this.#session = session;
    return session;
  }

  #currentSession(): AccountSession {
    if (!this.#session) throw signInExpired();
    return this.#session;
  }

  /** The stored credentials stay: with them the next start, too, shows the user their projects. */
  #loseSession(session: AccountSession): void {
    session.end();
    this.#session = undefined;
    this.#publishSession({ ...lostSession, account: session.account });
  }

  /** Forgets the credentials everywhere. */
  #endSession(snapshot: AuthSnapshot): void {
    this.#session?.end();
    this.#session = undefined;
    try {
      this.#store.clearCredentials();
    } finally {
      this.#publishSession(snapshot);
    }
  }

  /** Tells the user before they sign in: at the next start they would wonder. */
  #announceForgetting(): void {
    this.#cannotRemember = true;
    this.#publish(this.#snapshot);
  }

  /** What an earlier sign-in has to tell must not end the wait for the browser. */
  #publishSession(snapshot: AuthSnapshot): void {
    if (!this.#authorization) this.#publish(snapshot);
  }

  #publish(change: AuthSnapshot): void {
    const isAsked = this.#cannotRemember && change.status !== 'signed_in';
    const snapshot: AuthSnapshot = isAsked ? { ...change, lastsUntilClosed: true } : change;
    if (isDeepStrictEqual(snapshot, this.#snapshot)) return;
    this.#snapshot = snapshot;
    this.#dependencies.onChange(this.getSnapshot());
  }
}

const lostSession = {
  status: 'reauth_required',
  errorCode: 'session_expired',
  keepsProjectsOpen: true,
} as const satisfies AuthSnapshot;

const authorizationCancelled = () => new Error('Ambrel authorization was cancelled');
