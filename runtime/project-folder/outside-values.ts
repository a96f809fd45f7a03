import type { MediaKind } from '../../shared/contracts/foundation.js';

/** For files that come from outside: what a value is before anything is known of it. */
export function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}

export function isText(value: unknown): value is string {
  return typeof value === 'string';
}

export function isNonEmptyText(value: unknown): value is string {
  return typeof value === 'string' && value !== '';
}

const mediaKinds: readonly unknown[] = ['image', 'video', 'audio', 'html', 'file'] satisfies MediaKind[];

export function isMediaKind(value: unknown): value is MediaKind {
  return mediaKinds.includes(value);
}
