const han = /\p{Script=Han}/gu;
const latinWord = /[A-Za-z]+/g;

/**
 * People and agents write in another language than the interface speaks. Said with the text, it gets the right quotation
 * marks and the right voice.
 */
export function textLanguage(text: string): 'zh' | 'en' | undefined {
  const start = text.slice(0, 400);
  const [characters, words] = [start.match(han)?.length ?? 0, start.match(latinWord)?.length ?? 0];
  if (!characters && !words) return undefined;
  return characters >= words ? 'zh' : 'en';
}
