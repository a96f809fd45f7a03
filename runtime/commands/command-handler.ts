import type {
  RuntimeCommandCompleted,
  RuntimeCommandOf,
  RuntimeCommandType,
} from '../../shared/contracts/runtime-commands.js';
import { runtimeCommandCompleted } from '../../shared/contracts/runtime-messages.js';
import type { RuntimeCommandHandler } from './runtime-command-dispatch.js';

/** What the answer names besides the conversation of the command. */
export type CommandDetails = Omit<RuntimeCommandCompleted, 'status' | 'commandType'>;

// biome-ignore lint/suspicious/noConfusingVoidType: a command with nothing more to name just returns.
type CommandOutcome = CommandDetails | void;

/** What each command of an area does. */
export type CommandActions = {
  readonly [Type in RuntimeCommandType]?: (command: RuntimeCommandOf<Type>) => CommandOutcome | Promise<CommandOutcome>;
};

type AnyAction = (command: object) => CommandOutcome | Promise<CommandOutcome>;

export function createCommandHandler<Actions extends CommandActions>(
  actions: Actions,
): RuntimeCommandHandler<keyof Actions & RuntimeCommandType> {
  const actionOf = new Map(Object.entries(actions) as [string, AnyAction][]);
  return async (command) => {
    const action = actionOf.get(command.type);
    if (!action) return { handled: false };
    const details = await action(command);
    const session = 'sessionId' in command ? { sessionId: command.sessionId } : {};
    return { handled: true, value: runtimeCommandCompleted(command.type, { ...session, ...details }) };
  };
}

/** Tells pages once a command has succeeded. */
export function publishAfter<Actions extends CommandActions>(publish: () => void, actions: Actions): Actions {
  return withEach(actions, async (act) => {
    const details = await act();
    publish();
    return details;
  });
}

/**
 * Tells pages whatever comes of a command, for one that can fail after it has changed something. Only for a publication
 * that looks for changes itself.
 */
export function publishAnyway<Actions extends CommandActions>(publish: () => void, actions: Actions): Actions {
  return withEach(actions, async (act) => {
    try {
      return await act();
    } finally {
      publish();
    }
  });
}

function withEach<Actions extends CommandActions>(
  actions: Actions,
  around: (act: () => CommandOutcome | Promise<CommandOutcome>) => Promise<CommandOutcome>,
): Actions {
  const wrapped = (Object.entries(actions) as [string, AnyAction][]).map(([type, action]) => [
    type,
    (command: object) => around(() => action(command)),
  ]);
  return Object.fromEntries(wrapped) as Actions;
}
