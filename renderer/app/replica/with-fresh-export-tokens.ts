import { assetTokenOutdated } from '../../../shared/contracts/desktop.js';

/** Tokens last ten minutes; the last one is left for the user who thinks about a file name. */
const freshMs = 9 * 60_000;

const isOutdatedToken = (error: unknown) =>
  error instanceof Error && 'code' in error && error.code === assetTokenOutdated;

/**
 * Saving and copying need a token from the snapshot or library page that names the file. `attempt` reads its tokens
 * anew at each call; `refresh` fetches what holds them. It runs before an attempt with old tokens, and once more when
 * the host calls one outdated.
 */
export async function withFreshExportTokens<Answer>(
  tokens: { receivedAt: number; refresh(): Promise<unknown> },
  attempt: () => Promise<Answer>,
): Promise<Answer> {
  if (Date.now() - tokens.receivedAt >= freshMs) {
    await tokens.refresh();
    return attempt();
  }
  try {
    return await attempt();
  } catch (error) {
    if (!isOutdatedToken(error)) throw error;
    await tokens.refresh();
    return attempt();
  }
}
