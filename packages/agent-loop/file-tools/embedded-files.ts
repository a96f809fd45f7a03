/** Pictures within a page say nothing to whoever reads its text, and a single one would fill the answer. */
const embeddedFile = /(?<=;base64,)[\w+/=]{1000,}/g;
/** What an answer holds in their place. */
export const leftOutFile = /;base64,\[\d+ KB left out\]/;

export const withoutEmbeddedFiles = (text: string): string =>
  text.replace(embeddedFile, (file) => `[${Math.ceil((file.length * 3) / 4_000)} KB left out]`);
