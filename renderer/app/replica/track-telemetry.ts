import { isRuntimeFailure } from '../../../shared/contracts/runtime-messages.js';
import { ambrelDesktop } from '../bridge/ambrel-desktop.js';

/** Never throws: nothing may fail because it was counted. The host drops what its catalogue does not name. */
export function trackTelemetry(name: string, properties: Record<string, string | number | boolean> = {}): void {
  try {
    ambrelDesktop()?.trackTelemetryEvent(name, properties);
  } catch {
    // The event is lost.
  }
}

export function telemetryFailureCategory(error: unknown): string {
  const holder = isRuntimeFailure(error) ? error.error : error;
  const category = typeof holder === 'object' && holder && 'category' in holder ? holder.category : undefined;
  return typeof category === 'string' && /^[a-z][a-z0-9_-]{0,31}$/.test(category) ? category : 'unknown';
}
