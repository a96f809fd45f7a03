/*
 * Narrows unknown values to text, non-empty text or a listed media kind, by checks alone and
 * without converting them.
 */
import { type MediaKind, mediaKinds } from '../../shared/files/media-formats.js';

export function isText(value: unknown): value is string {
  return typeof value === 'string';
}

export function isNonEmptyText(value: unknown): value is string {
  return typeof value === 'string' && value !== '';
}

export function isMediaKind(value: unknown): value is MediaKind {
  return (mediaKinds as readonly unknown[]).includes(value);
}
