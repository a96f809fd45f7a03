import { type CommandDescription, shownSession } from '../../shared/contracts/describe-command.js';
import { type RuntimeCommand, runtimeCommands } from '../../shared/contracts/runtime-commands.js';
import { type Fields, id, words } from '../../shared/contracts/value-tests.js';
import type { VevaviViewport } from '../../shared/contracts/vevavi.js';
import { directImageModels } from '../../shared/generation/direct-image-models.js';
import { directVideoModels } from '../../shared/generation/direct-video-models.js';
import { isRecord } from '../../shared/values/is-record.js';
import { parseVevaviViewport } from '../../shared/vevavi/vevavi-viewport.js';

const pageCommands: ReadonlyMap<unknown, CommandDescription> = new Map(
  Object.entries<CommandDescription>(runtimeCommands).filter(([, { isForPages }]) => isForPages),
);

/** Everything else that the runtime understands is the host's own to send. */
export const rendererCommandTypes: ReadonlySet<unknown> = new Set(pageCommands.keys());

/** Edits of a canvas name the session that the page shows. Others, such as `vevavi.create`, change the list of canvases. */
const isCanvasCommand = (type: string): boolean =>
  type.startsWith('vevavi.') && Object.values(pageCommands.get(type)!.fields).includes(shownSession);

/** The conversations that a page may name. */
export interface ShownSessions {
  readonly activeAssetGrantSessionId: string | undefined;
  readonly shownSessionIds: ReadonlySet<string>;
}

/**
 * Gives back the same command, with whatever fields nobody describes, or throws the one message that tells the page what is
 * wrong. The runtime applies its own rules afterwards.
 */
export function parseRendererCommand(command: unknown, sessions: ShownSessions): RuntimeCommand {
  if (!isRecord(command) || !('type' in command)) throw new Error('Invalid Renderer Runtime Command');
  const { type, sessionId } = command;
  const description = pageCommands.get(type);
  if (!description) throw new Error(`Renderer is not authorized to invoke Runtime Command: ${shownType(type)}`);

  const namesShownSession = staysWithItsCanvas(type as string)
    ? sessions.shownSessionIds.has(sessionId as string)
    : sessionId !== undefined && sessionId === sessions.activeAssetGrantSessionId;
  if (isCanvasCommand(type as string) && !namesShownSession) throw new Error('Vevavi Session is not active');
  for (const { refusal, fields, whole } of description.parts) {
    if (refusal === undefined) continue;
    const passes =
      Object.entries(fields).every(([name, test]) =>
        test === shownSession ? namesShownSession : test(command[name]),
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
  { shownSessionIds }: Pick<ShownSessions, 'shownSessionIds'>,
): { sessionId: string; viewport: VevaviViewport } {
  if (!id()(sessionId)) throw new Error('Invalid Vevavi Session');
  if (!shownSessionIds.has(sessionId as string)) throw new Error('Vevavi Session is not active');
  return { sessionId, viewport: parseVevaviViewport(viewport) };
}

/**
 * What the user did on a canvas may arrive when another one is open already, and is done where it was meant. The other
 * commands bring their conversation to the front, so they are only for the one that is there.
 */
const staysWithItsCanvas = (type: string): boolean =>
  isCanvasCommand(type) ||
  type.startsWith('material.library.') ||
  type === 'music.track.use' ||
  type === 'image.transform.run';

/** The type ends up in logs and on the screen, so only a plain name is repeated. */
const shownType = (type: unknown): string =>
  typeof type === 'string' && /^[\w.:-]{1,80}$/.test(type) ? type : '<invalid-type>';

/** Names and values of the parameters become arguments of a command line, so only known ones pass. */
function fitsDirectModel({ modelId, prompt, parameters }: Fields): boolean {
  const model = [...directImageModels, ...directVideoModels].find((known) => known.id === modelId);
  if (!model || (model.promptRequired !== false && !words(7_500)(prompt))) return false;
  return Object.entries(parameters as Fields).every(([name, value]) =>
    model.options.some((option) => option.name === name && option.values.some((allowed) => allowed === value)),
  );
}
