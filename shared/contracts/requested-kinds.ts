import type { RequestedKind } from './foundation.js';

/** What a draft can be asked to become. */
export const vevaviRequestedKinds: ReadonlySet<unknown> = new Set<RequestedKind>([
  'text',
  'image',
  'audio',
  'video',
  'html',
]);
