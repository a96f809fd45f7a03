import { vevaviGenerationAspectRatios } from '../../shared/contracts/image-generation-brief.js';
import type { RuntimeCommandType } from '../../shared/contracts/runtime-commands.js';
import { thinkingLevels } from '../../shared/contracts/thinking-levels.js';
import { type Fields, type FieldTests, oneOf } from '../../shared/contracts/value-tests.js';

/** One step of the check of a command. */
export interface CommandRule {
  /** What the page is told when anything in this step is wrong. */
  message: string;
  /** The command must name the session that the host shows. Canvas commands always must, and first of all. */
  activeSession?: true;
  fields?: FieldTests;
  /** For what one field says about another. The fields have passed their own tests. */
  whole?(command: Fields): boolean;
}

/** The steps for each command that pages may send, in order; the first one that fails gives its message. */
export type CommandRules = { readonly [Type in RuntimeCommandType]?: readonly CommandRule[] };

export const aspectRatio = oneOf(...vevaviGenerationAspectRatios);
export const thinkingLevel = oneOf(...thinkingLevels);
