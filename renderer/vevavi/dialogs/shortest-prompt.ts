/** How many characters are needed to say anything about a picture. */
export const shortestPrompt = 4;
