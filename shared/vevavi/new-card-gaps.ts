/** What new cards keep between them, so that those that come later stand in the same columns. Titles stand above cards. */
export const newCardGaps = { beside: 64, below: 48 };
