import { agentCommands } from './agent-commands.js';
import { canvasCommands } from './canvas-commands.js';
import { catalogCommands } from './catalog-commands.js';
import { generationCommands } from './generation-commands.js';
import { libraryCommands } from './library-commands.js';
import type { ValuesOf } from './value-tests.js';

/** Everything that the runtime can be told to do. Types, the checks of host and runtime, and their words come from here. */
export const runtimeCommands = {
  ...catalogCommands,
  ...agentCommands,
  ...libraryCommands,
  ...canvasCommands,
  ...generationCommands,
} as const;

export type RuntimeCommandType = keyof typeof runtimeCommands;
export type RuntimeCommand = {
  [Type in RuntimeCommandType]: { type: Type } & ValuesOf<(typeof runtimeCommands)[Type]['fields']>;
}[RuntimeCommandType];
export type RuntimeCommandOf<T extends RuntimeCommandType> = Extract<RuntimeCommand, { type: T }>;
/** What pages may send: the host refuses them everything else. */
export type PageCommand = {
  [Type in RuntimeCommandType]: (typeof runtimeCommands)[Type]['isForPages'] extends true
    ? RuntimeCommandOf<Type>
    : never;
}[RuntimeCommandType];

export interface RuntimeCommandCompleted {
  status: 'completed';
  commandType: string;
  sessionId?: string;
  projectId?: string;
  vevaviId?: string;
  nodeIds?: string[];
  groupIds?: string[];
  /** Copied cards that were left out because their files are gone. */
  lostTitles?: string[];
  /** How many files of an imported canvas are not to be had here. */
  missingFileCount?: number;
  /** Files of the user that cannot be read, and were left out of an import. */
  unreadNames?: string[];
  /** What the user had written to an agent that they have stopped, and it has not heard. */
  unheardTexts?: string[];
  /** Undo has left what was generated on its card, or redo has only taken back such an undo. */
  keepsContent?: boolean;
}
