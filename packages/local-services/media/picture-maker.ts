import { drawPicture, type PictureSize, recolorPicture } from './illustrator/draw-picture.js';
import { readPrompt } from './illustrator/read-prompt.js';
import { changesAnyPicture, hasEffect } from './illustrator/revise-wish.js';
import { isClearChange, knownIn, unknownIn } from './illustrator/unknown-words.js';

export type OrderedFormat = 'jpeg' | 'png';

/** Who makes the pictures that users order. Videos are made from them. */
export interface PictureMaker {
  draw(words: string, size: PictureSize, format: OrderedFormat): Promise<Buffer>;
  /** A new version of the picture, as the words want it. It keeps its shape unless a size is ordered. */
  change(source: Uint8Array, words: string, format: OrderedFormat, size?: PictureSize): Promise<Buffer>;
  /** What of the words would not be seen in a new picture. The language is a code such as "en". */
  unknownIn(words: string, language: string): string | undefined;
  /** Everything that the words name and a new picture would show. */
  knownIn(words: string, language: string): readonly string[];
  /** Tells whether the words name a change, and nothing else, that would be seen in a picture made from the prompt. */
  canChange(prompt: string, words: string, language: string): boolean;
}

/** Needs no model: paper cut-outs of what the words name. */
export const illustrator: PictureMaker = {
  draw: drawPicture,
  change: recolorPicture,
  unknownIn: (words, language) => (language === 'en' || language === 'zh' ? unknownIn(words) : words),
  knownIn: (words, language) => (language === 'en' || language === 'zh' ? knownIn(words) : []),
  canChange: (prompt, words) =>
    isClearChange(prompt, words) && (prompt ? hasEffect(readPrompt(prompt), words) : changesAnyPicture(words)),
};
