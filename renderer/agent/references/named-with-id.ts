import type { ComposerReference } from './composer-reference.js';

/** How an answer names a card to the agent, which gets none with it. */
export const namedWithId = ({ token, title }: Pick<ComposerReference, 'token' | 'title'>) => `“${title}” (${token})`;

/** The answer as its user reads it. */
export const withoutIds = (answer: string) => answer.replace(/” \([\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}\)/g, '”');
