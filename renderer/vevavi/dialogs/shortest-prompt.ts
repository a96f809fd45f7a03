/** In characters. Less says nothing about a picture. */
export const shortestPrompt = 4;
