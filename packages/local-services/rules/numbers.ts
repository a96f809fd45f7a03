/** The words for one to nine, in each language. */
const numberWords: readonly (readonly string[])[] = [
  ['one', 'two', 'three', 'four', 'five', 'six', 'seven', 'eight', 'nine'],
  ['eins', 'zwei', 'drei', 'vier', 'fünf', 'sechs', 'sieben', 'acht', 'neun'],
  ['un', 'deux', 'trois', 'quatre', 'cinq', 'six', 'sept', 'huit', 'neuf'],
  ['uno', 'dos', 'tres', 'cuatro', 'cinco', 'seis', 'siete', 'ocho', 'nueve'],
  ['一', '二', '三', '四', '五', '六', '七', '八', '九'],
];

/** Further ones that people use for lengths and amounts. */
const roundNumbers: Readonly<Record<number, readonly string[]>> = {
  10: ['ten', 'zehn', 'dix', 'diez'],
  12: ['twelve', 'zwölf', 'douze', 'doce'],
  15: ['fifteen', 'fünfzehn', 'quinze', 'quince'],
  20: ['twenty', 'zwanzig', 'vingt', 'veinte'],
  30: ['thirty', 'dreißig', 'trente', 'treinta'],
  45: ['forty-five', 'fünfundvierzig', 'quarante-cinq'],
  60: ['sixty', 'sechzig', 'soixante', 'sesenta'],
  90: ['ninety', 'neunzig', 'noventa'],
};

const latinNumbers = [...numberWords.slice(0, -1), ...Object.values(roundNumbers)].flat();
/** A number in digits or as a word, for regular expressions that ignore case. */
export const numeral = `(?:\\d{1,3}|[一两二三四五六七八九十]+|(?<!\\p{L})(?:${latinNumbers.join('|')})(?!\\p{L}))`;

/** The number from 1 to 99 that the word is. */
export function numberOf(word: string | undefined): number | undefined {
  if (!word) return undefined;
  if (/^[1-9]\d?$/.test(word)) return Number(word);
  if (word === '两') return 2;
  if (/^(?:an?|une|una|eine[nr]?)$/i.test(word)) return 1;
  const [tens = '', ones = '', ...more] = word.split('十');
  if (word.includes('十') && more.length === 0) return 10 * (numberOf(tens) ?? 1) + (numberOf(ones) ?? 0);
  const latin = word.toLowerCase();
  const index = Math.max(...numberWords.map((words) => words.indexOf(latin)));
  if (index >= 0) return index + 1;
  const round = Object.entries(roundNumbers).find(([, words]) => words.includes(latin))?.[0];
  return round ? Number(round) : undefined;
}

/** How the words for first to eighth begin, in the languages that have them. */
const ordinals = [
  /^(?:first|erst|premi|prime)/i,
  /^(?:second|zweit|deuxi|segund)/i,
  /^(?:third|dritt|troisi|tercer)/i,
  /^(?:fourth|viert|quatri|cuart)/i,
  /^(?:fifth|fünft|cinqui|quint)/i,
  /^(?:sixth|sechst|sixi|sext)/i,
  /^(?:seventh|siebt|septi|séptim)/i,
  /^(?:eighth|acht|huiti|octav)/i,
];

/** The number that a word such as "third" stands for. */
export function ordinalOf(word: string | undefined): number | undefined {
  const index = ordinals.findIndex((ordinal) => word && ordinal.test(word));
  return index >= 0 ? index + 1 : undefined;
}

/** A lone digit, a Han numeral or a word: "4 ideas", "四个" and "four", but neither "3D" nor "2030". */
const numbers = /(?<![\d\p{Script=Latin}])\d(?![\d\p{Script=Latin}])|[两二三四五六七八九]|\p{Script=Latin}+/gu;

/** How many things the text speaks of, if several. */
export const numberIn = (text: string): number | undefined =>
  text
    .match(numbers)
    ?.map(numberOf)
    .find((number) => number !== undefined && number > 1);

/** Which of several things the words take: "the second one", "3", "第二个". */
export const choiceIn = (words: string): number | undefined =>
  words
    .match(/\p{Script=Latin}+|\d+|[一二三四五六]/gu)
    ?.map((word) => ordinalOf(word) ?? numberOf(word))
    .find((number) => number !== undefined);
