import { createHash, createHmac, randomBytes, timingSafeEqual } from 'node:crypto';

export interface Tokens {
  access_token: string;
  refresh_token: string;
  token_type: 'Bearer';
  /** Seconds. Nothing here expires by the clock; a test ends a token by scripting a refusal. */
  expires_in: number;
  scope: string;
}

export interface Authorization {
  clientId: string;
  redirectUri: string;
  /** SHA-256 of the verifier that the client shows when it redeems the code. */
  challenge: string;
}

const refreshTokenStart = 'local-refresh-';
const desktopScopes = 'desktop:profile:read desktop:openapi desktop:llm';

/**
 * Who is signed in. Each use of a refresh token ends it and the access token that came with it. Until somebody uses the tokens
 * that took their place, it brings them once more: the answer may have got lost.
 */
export class SignIns {
  readonly #key: string;
  readonly #codes = new Map<string, Authorization>();
  readonly #accessTokens = new Map<string, string>();
  readonly #endedRefreshTokens = new Set<string>();
  /** What a refresh token has brought that nobody has used yet. */
  readonly #unused = new Map<string, Tokens>();

  /** Whoever is signed in stays so after a restart where the key outlives these services. */
  constructor(key = randomText()) {
    this.#key = key;
  }

  authorize(authorization: Authorization): string {
    const code = randomText();
    this.#codes.set(code, authorization);
    return code;
  }

  redeemCode(code: string, verifier: string, client: Omit<Authorization, 'challenge'>): Tokens | undefined {
    const known = this.#codes.get(code);
    this.#codes.delete(code);
    const challenge = createHash('sha256').update(verifier).digest('base64url');
    const fits =
      known?.challenge === challenge && known.clientId === client.clientId && known.redirectUri === client.redirectUri;
    return fits ? this.issue() : undefined;
  }

  /**
   * A token from an earlier run of these services is good too: they remember nothing, and know it by their signature.
   */
  refresh(refreshToken: string): Tokens | undefined {
    const given = this.#unused.get(refreshToken);
    if (given) return given;
    if (!this.#isOwn(refreshToken) || this.#endedRefreshTokens.has(refreshToken)) return undefined;
    this.end(refreshToken);
    const tokens = this.issue();
    this.#unused.set(refreshToken, tokens);
    return tokens;
  }

  end(refreshToken: string): void {
    this.#unused.delete(refreshToken);
    this.#forgetUnused(({ refresh_token }) => refresh_token === refreshToken);
    this.#endedRefreshTokens.add(refreshToken);
    this.#accessTokens.delete(refreshToken);
  }

  issue(): Tokens {
    const text = `${refreshTokenStart}${randomText()}`;
    const refresh = `${text}.${this.#sign(text)}`;
    const access = `local-access-${randomText()}`;
    this.#accessTokens.set(refresh, access);
    return {
      access_token: access,
      refresh_token: refresh,
      token_type: 'Bearer',
      expires_in: 3_600,
      scope: desktopScopes,
    };
  }

  /** Whether the header carries the access token of a sign-in that holds. */
  admits(authorization: string | undefined): boolean {
    this.#forgetUnused(({ access_token }) => authorization === `Bearer ${access_token}`);
    return [...this.#accessTokens.values()].some((token) => authorization === `Bearer ${token}`);
  }

  #isOwn(refreshToken: string): boolean {
    const [text = '', signature = ''] = refreshToken.split('.');
    const [given, own] = [signature, this.#sign(text)].map((value) => Buffer.from(value)) as [Buffer, Buffer];
    return given.length === own.length && timingSafeEqual(given, own);
  }

  #sign(text: string): string {
    return createHmac('sha256', this.#key).update(text).digest('base64url');
  }

  #forgetUnused(isUsed: (tokens: Tokens) => boolean): void {
    for (const [before, tokens] of this.#unused) if (isUsed(tokens)) this.#unused.delete(before);
  }
}

const randomText = () => randomBytes(24).toString('base64url');
