import { oneOf } from './value-tests.js';

/** What a draft can be asked to become. */
export const requestedKinds = ['text', 'image', 'audio', 'video', 'html'] as const;
export const isRequestedKind = oneOf(...requestedKinds);
