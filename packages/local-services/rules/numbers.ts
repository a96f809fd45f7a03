/** What people say for lengths and amounts, in each language. */
const numberWords: Readonly<Record<number, string>> = {
  1: 'one eins un uno a an une una eine einen einer 一',
  2: 'two zwei deux dos 二 两',
  3: 'three drei trois tres 三',
  4: 'four vier quatre cuatro 四',
  5: 'five fünf cinq cinco 五',
  6: 'six sechs seis 六',
  7: 'seven sieben sept siete 七',
  8: 'eight acht huit ocho 八',
  9: 'nine neun neuf nueve 九',
  10: 'ten zehn dix diez',
  12: 'twelve zwölf douze doce',
  15: 'fifteen fünfzehn quinze quince',
  20: 'twenty zwanzig vingt veinte',
  30: 'thirty dreißig trente treinta',
  45: 'forty-five fünfundvierzig quarante-cinq',
  60: 'sixty sechzig soixante sesenta',
  90: 'ninety neunzig noventa',
};
const numbersByWord = new Map(
  Object.entries(numberWords).flatMap(([number, words]) =>
    words.split(' ').map((word) => [word, Number(number)] as const),
  ),
);

const latinNumbers = [...numbersByWord.keys()].filter((word) => /^\p{Script=Latin}{3}/u.test(word));
/** A number in digits or as a word, for regular expressions that ignore case. */
export const numeral = `(?:\\d{1,3}|[一两二三四五六七八九十]+|(?<!\\p{L})(?:${latinNumbers.join('|')})(?!\\p{L}))`;

/** The number from 1 to 99 that the word is. */
export function numberOf(word: string | undefined): number | undefined {
  if (!word) return undefined;
  if (/^[1-9]\d?$/.test(word)) return Number(word);
  const [tens = '', ones = '', ...more] = word.split('十');
  if (word.includes('十') && more.length === 0) return 10 * (numberOf(tens) ?? 1) + (numberOf(ones) ?? 0);
  return numbersByWord.get(word.toLowerCase());
}

/** How the words for first to eighth begin, in the languages that have them. */
const ordinals =
  'first|erst|premi|prime second|zweit|deuxi|segund third|dritt|troisi|tercer fourth|viert|quatri|cuart fifth|fünft|cinqui|quint sixth|sechst|sixi|sext seventh|siebt|septi|séptim eighth|acht|huiti|octav'
    .split(' ')
    .map((beginnings) => new RegExp(`^(?:${beginnings})`, 'i'));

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

/** "The second one", "第二个", or nothing but "3". */
const choice =
  /^\P{L}*?(?<number>\p{Script=Latin}+|[\d一二三四五六])\P{L}*$|(?<ordinal>\p{Script=Latin}+)(?: one)?\P{L}*$|(?:第(?<chinese>.)[个张种条]吧?|(?<japanese>.)[番つ]目)\P{L}*$/u;

/** Which of several things the words take, and say no more. "My first day" tells something. */
export function choiceIn(words: string): number | undefined {
  const { number, ordinal, chinese, japanese } = choice.exec(words)?.groups ?? {};
  return ordinalOf(number ?? ordinal) ?? numberOf(number ?? chinese ?? japanese);
}
