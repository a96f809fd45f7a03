import { isRecord } from '../../shared/values/is-record.js';
import { isUuid } from './desktop-installation-id.js';

export type TelemetryValue = string | number | boolean;

export interface DesktopTelemetryEvent {
  id: string;
  name: string;
  /** Milliseconds since 1970. */
  occurredAt: number;
  properties: Record<string, TelemetryValue>;
}

/** All that may ever leave this machine, by event: no texts, no names, no paths. */
const desktopTelemetryCatalog: ReadonlyMap<string, readonly string[]> = new Map([
  ['app.launch', ['packaged']],
  ['app.ready', ['startup_ms']],
  ['app.close', ['session_duration_ms']],
  ['auth.state.changed', ['status']],
  ['app.update.state', ['state']],
  ['app.update.check', ['result', 'duration_ms', 'state']],
  ['app.update.install', ['result']],
  ['runtime.command.complete', ['command_type', 'duration_ms']],
  ['runtime.command.fail', ['command_type', 'duration_ms', 'failure_category']],
  ['settings.open', ['source']],
  ['settings.section.view', ['section']],
  ['component.update.check', ['result', 'duration_ms']],
  ['music.package.install', ['result', 'duration_ms']],
  ['feedback.submit', ['result', 'include_logs']],
]);

const maxPropertyStringLength = 200;
const maxNumber = 1_000_000_000;

/** One property that the catalogue does not know rules out the whole event. */
export function isTelemetry(name: string, properties: unknown): properties is Record<string, TelemetryValue> {
  const allowed = desktopTelemetryCatalog.get(name);
  return (
    allowed !== undefined &&
    isRecord(properties) &&
    Object.entries(properties).every(([key, value]) => allowed.includes(key) && isTelemetryValue(value))
  );
}

/** Tests what was read from a file, which anybody may have changed. */
export function isTelemetryEvent(value: unknown): value is DesktopTelemetryEvent {
  return (
    isRecord(value) &&
    isUuid(value.id) &&
    typeof value.name === 'string' &&
    Number.isFinite(value.occurredAt) &&
    isTelemetry(value.name, value.properties)
  );
}

function isTelemetryValue(value: unknown): value is TelemetryValue {
  if (typeof value === 'string') return value.length <= maxPropertyStringLength;
  return typeof value === 'boolean' || (Number.isFinite(value) && Math.abs(value as number) <= maxNumber);
}
