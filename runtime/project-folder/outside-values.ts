import type { MediaKind } from '../../shared/contracts/foundation.js';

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
