import { trackTelemetry } from '../../app/replica/track-telemetry.js';

/** Tells how long something took that the user has asked for, and whether it succeeded. */
export async function trackedWithDuration<Answer>(
  event: 'component.update.check' | 'music.package.install',
  work: () => Promise<Answer>,
): Promise<Answer> {
  const started = performance.now();
  const track = (result: 'success' | 'failure') =>
    trackTelemetry(event, { result, duration_ms: Math.round(performance.now() - started) });
  try {
    const answer = await work();
    track('success');
    return answer;
  } catch (error) {
    track('failure');
    throw error;
  }
}
