import type { RuntimeCommand } from '../../shared/contracts/runtime-commands.js';
import { id, record } from '../../shared/contracts/value-tests.js';
import type { VevaviViewport } from '../../shared/contracts/vevavi.js';
import { isRecord } from '../../shared/values/is-record.js';
import { parseVevaviViewport } from '../../shared/vevavi/vevavi-viewport.js';
import { agentCommandRules } from './agent-command-rules.js';
import { catalogCommandRules } from './catalog-command-rules.js';
import type { CommandRule, CommandRules } from './command-rule.js';
import { generationCommandRules } from './generation-command-rules.js';
import { materialLibraryCommandRules } from './material-library-command-rules.js';
import { vevaviCommandRules } from './vevavi-command-rules.js';

const allRules: CommandRules = {
  ...catalogCommandRules,
  ...vevaviCommandRules,
  ...generationCommandRules,
  ...materialLibraryCommandRules,
  ...agentCommandRules,
};
const rulesByType: ReadonlyMap<unknown, readonly CommandRule[]> = new Map(Object.entries(allRules));

/** Everything else that the runtime understands is the host's own to send. */
export const rendererCommandTypes: ReadonlySet<string> = new Set(Object.keys(allRules));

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
 * Gives back the same command, with whatever fields no rule names, or throws the one message that tells the page what is
 * wrong. The runtime applies its own rules afterwards.
 */
export function parseRendererCommand(command: unknown, activeSessionId: string | undefined): RuntimeCommand {
  if (!isRecord(command) || !('type' in command)) throw new Error('Invalid Renderer Runtime Command');
  const { type, sessionId } = command;
  const rules = rulesByType.get(type);
  if (!rules) throw new Error(`Renderer is not authorized to invoke Runtime Command: ${shownType(type)}`);

  const namesActiveSession = activeSessionId !== undefined && sessionId === activeSessionId;
  if (isCanvasCommand(type as string) && !namesActiveSession) throw new Error('Vevavi Session is not active');
  for (const { message, activeSession, fields = {}, whole } of rules) {
    const passes =
      (!activeSession || namesActiveSession) && record(fields)(command) && (whole === undefined || whole(command));
    if (!passes) throw new Error(message);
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
  return { sessionId: sessionId as string, viewport: parseVevaviViewport(viewport) };
}

const isCanvasCommand = (type: string): boolean =>
  type.startsWith('vevavi.') && !vevaviManagementCommandTypes.has(type);

/** The type ends up in logs and on the screen, so only a plain name is repeated. */
const shownType = (type: unknown): string =>
  typeof type === 'string' && /^[\w.:-]{1,80}$/.test(type) ? type : '<invalid-type>';
