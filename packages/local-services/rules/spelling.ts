import type { Language } from './languages/language.js';

/** What the rules look for in English, and what people type in its place. */
const words = ['picture', 'pictures', 'image', 'images', 'video', 'videos', 'music', 'storyboard'];
const short: Readonly<Record<string, string>> = {
  pic: 'picture',
  pics: 'pictures',
  vid: 'video',
  vids: 'videos',
  u: 'you',
  pls: 'please',
  plz: 'please',
};

/** The text as it was meant: "can u make a pitcure". Other languages stay as they are, because "Musik" is no mistake there. */
export const spelled = (text: string, { code }: Language): string =>
  code === 'en'
    ? text.replace(/(?<![\p{L}\d])[a-z]+(?![\p{L}\d])/gu, (word) => {
        if (Object.hasOwn(short, word)) return short[word]!;
        return word.length < 5 || words.includes(word) ? word : (words.find((meant) => isSlip(word, meant)) ?? word);
      })
    : text;

/** Tells whether one letter too many, too few or another one, or two that have changed places, are all that is wrong. */
function isSlip(word: string, meant: string): boolean {
  let start = 0;
  while (start < meant.length && word[start] === meant[start]) start += 1;
  const [rest, wanted] = [word.slice(start), meant.slice(start)];
  return (
    rest.slice(1) === wanted ||
    rest === wanted.slice(1) ||
    rest.slice(1) === wanted.slice(1) ||
    (rest.slice(2) === wanted.slice(2) && rest[0] === wanted[1] && rest[1] === wanted[0])
  );
}
