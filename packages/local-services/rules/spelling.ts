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

/**
 * What people in China say where they are at home, and which characters an input method puts for others of the same
 * sound.
 */
const chinese: readonly (readonly [RegExp, string])[] = [
  [/^((?:请|帮我|给我|再)*)[搞弄整](?=[一两几]?[个张段条部支点首])/, '$1做'],
  [/^((?:请|帮我|给我|再)*)化(?=[一两几][个张只条幅座])/, '$1画'],
  [/图[篇骗]/g, '图片'],
  [/视屏|试频/g, '视频'],
  [/整里/g, '整理'],
  [/啥/g, '什么'],
  [/咋(?!舌)(?:么|(?=样))?/g, '怎么'],
  [/侬好/g, '你好'],
  [/啦(?=$|[，。！？!?])/g, '了'],
];

/** The text as it was meant: "can u make a pitcure". Other languages stay as they are, because "Musik" is no mistake there. */
export function spelled(text: string, { code }: Language): string {
  if (code === 'zh') return chinese.reduce((words, [written, meant]) => words.replace(written, meant), text);
  if (code !== 'en') return text;
  return text.replace(/(?<![\p{L}\d])[a-z]+(?![\p{L}\d])/gu, (word) => {
    if (Object.hasOwn(short, word)) return short[word]!;
    return word.length < 5 || words.includes(word) ? word : (words.find((meant) => isSlip(word, meant)) ?? word);
  });
}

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
