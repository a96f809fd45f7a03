import { type CommandDescription, shownSession } from '../../shared/contracts/describe-command.js';
import { type RuntimeCommand, runtimeCommands } from '../../shared/contracts/runtime-commands.js';
import { id } from '../../shared/contracts/value-tests.js';
import type { VevaviViewport } from '../../shared/contracts/vevavi.js';
import { isRecord } from '../../shared/values/is-record.js';
import { parseVevaviViewport } from '../../shared/vevavi/vevavi-viewport.js';
import { fitsDirectModel } from './fits-direct-model.js';

const pageCommands: ReadonlyMap<unknown, CommandDescription> = new Map(
  Object.entries<CommandDescription>(runtimeCommands).filter(([, { isForPages }]) => isForPages),
);

/** Everything else that the runtime understands is the host's own to send. */
export const rendererCommandTypes: ReadonlySet<unknown> = new Set(pageCommands.keys());

/** These look like canvas commands, but change the list of canvases and need no session. */
export const vevaviManagementCommandTypes: ReadonlySet<string> = new Set([
  'vevavi.create',
  'vevavi.rename',
  'vevavi.setPinned',
  'vevavi.archive',
  'vevavi.restore',
  'vevavi.delete',
  'vevavi.setActive',
]);

/**
 * Gives back the same command, with whatever fields nobody describes, or throws the one message that tells the page what is
 * wrong. The runtime applies its own rules afterwards.
 */
export function parseRendererCommand(command: unknown, activeSessionId: string | undefined): RuntimeCommand {
  if (!isRecord(command) || !('type' in command)) throw new Error('Invalid Renderer Runtime Command');
  const { type, sessionId } = command;
  const description = pageCommands.get(type);
  if (!description) throw new Error(`Renderer is not authorized to invoke Runtime Command: ${shownType(type)}`);

  const namesActiveSession = activeSessionId !== undefined && sessionId === activeSessionId;
  if (isCanvasCommand(type as string) && !namesActiveSession) throw new Error('Vevavi Session is not active');
  for (const { refusal, fields, whole } of description.parts) {
    if (refusal === undefined) continue;
    const passes =
      Object.entries(fields).every(([name, test]) =>
        test === shownSession ? namesActiveSession : test(command[name]),
      ) &&
      (whole?.(command as never) ?? true) &&
      (type !== 'vevavi.directGenerateImage' || fitsDirectModel(command));
    if (!passes) throw new Error(refusal);
  }
  return command as RuntimeCommand;
}

export function parseRendererVevaviViewportPersistence(
  sessionId: unknown,
  viewport: unknown,
  activeSessionId: string | undefined,
): { sessionId: string; viewport: VevaviViewport } {
  if (!id()(sessionId)) throw new Error('Invalid Vevavi Session');
  if (sessionId !== activeSessionId) throw new Error('Vevavi Session is not active');
  return { sessionId, viewport: parseVevaviViewport(viewport) };
}

const isCanvasCommand = (type: string): boolean =>
  type.startsWith('vevavi.') && !vevaviManagementCommandTypes.has(type);

/** The type ends up in logs and on the screen, so only a plain name is repeated. */
const shownType = (type: unknown): string =>
  typeof type === 'string' && /^[\w.:-]{1,80}$/.test(type) ? type : '<invalid-type>';
