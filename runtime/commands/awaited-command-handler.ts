import type { RuntimeCommandType } from '../../shared/contracts/runtime-commands.js';
import { notBuiltYet } from '../store/store-context.js';
import type { RuntimeCommandHandler } from './runtime-command-dispatch.js';

/** Whose handlers are still to be written. Each is taken out with the handler that comes for it. */
const awaitedCommands: ReadonlySet<RuntimeCommandType> = new Set(['image.transform.run']);

/** Refuses what this build cannot do yet, before anything is touched. */
export const handleAwaitedCommand: RuntimeCommandHandler = async ({ type }) =>
  awaitedCommands.has(type) ? notBuiltYet(`The command ${type}`) : { handled: false };
