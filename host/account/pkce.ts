import { createHash, randomBytes } from 'node:crypto';

/** RFC 7636: only whoever made the verifier can redeem a code that was asked for with its challenge. */
export function createPkce(): { verifier: string; challenge: string } {
  const verifier = randomText();
  return { verifier, challenge: createHash('sha256').update(verifier).digest('base64url') };
}

/** Comes back with the answer, which shows that it answers our question. */
export function createOAuthState(): string {
  return randomText();
}

/** 43 characters, all of them plain in an address. */
const randomText = () => randomBytes(32).toString('base64url');
