import type { Size } from '../contracts/foundation.js';

/** What new cards keep between them, so that those that come later stand in the same columns. Titles stand above cards. */
export const newCardGaps = { beside: 64, below: 48 };

/** The size of a card that has no content yet. */
export const newCardSize: Size = { width: 220, height: 160 };
