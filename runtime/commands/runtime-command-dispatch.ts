import type { AppSnapshot } from '../../shared/contracts/application.js';
import type { RuntimeCommand, RuntimeCommandType } from '../../shared/contracts/runtime-commands.js';
import { runtimeCommandCompleted } from '../../shared/contracts/runtime-messages.js';
import { checkCommandFields } from './check-fields.js';

export type HandleCommand = (command: RuntimeCommand) => Promise<unknown>;

export type RuntimeCommandHandling = { handled: false } | { handled: true; value: unknown };

/** One area of commands. It answers `handled: false` for those of others, and throws when one of its own fails. */
export interface RuntimeCommandHandler<Type extends RuntimeCommandType = never> {
  (command: RuntimeCommand): Promise<RuntimeCommandHandling>;
  /** Never there: it tells the compiler which commands are its own. */
  readonly handles?: Type;
}

/** Commands that are carried out by the host, or below. */
type HandledElsewhere = 'bootstrap' | 'app.locale.set' | 'vevavi.clipboard.copy' | 'vevavi.clipboard.paste';
type Unhandled<Type> = Exclude<RuntimeCommandType, Type | HandledElsewhere>;

/** Joins handlers of all commands. While a command has none, the compiler names it. */
export function handlersOfAll<Type extends RuntimeCommandType>(
  handlers: readonly RuntimeCommandHandler<Type>[] &
    ([Unhandled<Type>] extends [never] ? unknown : { nobodyHandles: Unhandled<Type> }),
): readonly RuntimeCommandHandler<Type>[] {
  return handlers;
}

/** The first handler that knows a command carries it out. */
export function createHandleCommand({
  snapshot,
  setAppLocale,
  handlers,
}: {
  snapshot(): AppSnapshot;
  setAppLocale(locale: string): void;
  handlers: readonly RuntimeCommandHandler<RuntimeCommandType>[];
}): HandleCommand {
  return async (command) => {
    checkCommandFields(command);
    if (command.type === 'bootstrap') return snapshot();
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
