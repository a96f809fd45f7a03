/** Pages may ask about the session that they show, and no other. */
export function assertActiveSession(
  sessionId: unknown,
  activeSessionId: string | undefined,
): asserts sessionId is string {
  if (activeSessionId === undefined || sessionId !== activeSessionId) {
    throw new Error('Requested Session is not the active Session');
  }
}
