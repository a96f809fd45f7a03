import type { RuntimeCommand } from '../../shared/contracts/runtime-commands.js';
import { runtimeCommandCompleted } from '../../shared/contracts/runtime-messages.js';
import { checkCommandFields } from './check-fields.js';

export type HandleCommand = (command: RuntimeCommand) => Promise<unknown>;

export type RuntimeCommandHandling = { handled: false } | { handled: true; value: unknown };

/** One area of commands. It answers `handled: false` for those of others, and throws when one of its own fails. */
export type RuntimeCommandHandler = (command: RuntimeCommand) => Promise<RuntimeCommandHandling>;

/** The first handler that knows a command carries it out. */
export function createHandleCommand({
  setAppLocale,
  handlers,
}: {
  setAppLocale(locale: string): void;
  handlers: readonly RuntimeCommandHandler[];
}): HandleCommand {
  return async (command) => {
    checkCommandFields(command);
    if (command.type === 'app.locale.set') {
      // Only texts that are stored from now on are in the new language.
      setAppLocale(command.locale);
      return runtimeCommandCompleted(command.type);
    }
    for (const handler of handlers) {
      const handling = await handler(command);
      if (handling.handled) return handling.value;
    }
    throw new Error(`Agent Runtime does not support command: ${command.type}`);
  };
}
