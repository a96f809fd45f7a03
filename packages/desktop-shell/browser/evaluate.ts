import type { DebuggingSession } from './debugging-pipe.js';

/** Runs a script in the page's main frame, waits for its promise, and gives a copy of the result. */
export async function evaluate<Result>(session: DebuggingSession, script: string): Promise<Result> {
  const { result, exceptionDetails } = await session.send('Runtime.evaluate', {
    expression: script,
    awaitPromise: true,
    returnByValue: true,
    userGesture: true,
  });
  if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
  return result.value as Result;
}
