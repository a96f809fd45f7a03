import { agentMessagingBlocked } from '../../shared/agents/account-capabilities.js';
import type { DesktopInvokeResult } from '../../shared/contracts/desktop.js';
import type { RuntimeCommand, RuntimeCommandCompleted } from '../../shared/contracts/runtime-commands.js';
import type { RuntimeFailure } from '../../shared/contracts/runtime-messages.js';
import type { AppLocale } from '../../shared/copy/locale.js';
import { presentAgentError } from '../../shared/failures/present-agent-error.js';
import type { AuthBroker } from '../account/auth-broker.js';
import { RuntimeFailureError } from '../asset-access/runtime-failure-error.js';
import type { RuntimeLink } from '../asset-access/runtime-link.js';
import { parseRendererCommand, type ShownSessions } from '../command-policy/renderer-command-policy.js';

type CommandOf<Type extends RuntimeCommand['type']> = Extract<RuntimeCommand, { type: Type }>;

/** The two canvas commands that need the system's clipboard, and so the host. */
export interface VevaviClipboard {
  copyVevaviSelection(command: CommandOf<'vevavi.clipboard.copy'>): Promise<RuntimeCommandCompleted>;
  pasteVevaviSelection(command: CommandOf<'vevavi.clipboard.paste'>): Promise<RuntimeCommandCompleted>;
}

export interface RendererCommandDependencies {
  runtime: Pick<RuntimeLink, 'invoke'>;
  grants: ShownSessions;
  getAuthBroker(): Pick<AuthBroker, 'getSnapshot'> | undefined;
  clipboard: VevaviClipboard;
  refreshAccountAfterUsage(source: 'Agent'): void;
  setLocale(locale: AppLocale): void;
}

const sendsMessage = new Set<string>(['agent.run', 'agent.command', 'agent.input', 'agent.retry']);
/** `agent.input` joins a run whose own command brings the new balance. */
const usesPowerPoints = new Set<string>(['agent.run', 'agent.command', 'agent.resume', 'agent.retry']);

/** Carries a page's command out, if the page may send it. */
export async function invokeRendererCommand(
  value: unknown,
  dependencies: RendererCommandDependencies,
): Promise<unknown> {
  const { grants, getAuthBroker, refreshAccountAfterUsage, setLocale } = dependencies;
  const command = parseRendererCommand(value, grants);
  if (command.type === 'app.locale.set') setLocale(command.locale);
  if (sendsMessage.has(command.type) && agentMessagingBlocked(getAuthBroker()?.getSnapshot().account)) {
    // With the code that the services answer then, so that pages show the same words.
    const reason = new Error('Agent messaging is unavailable because the account has no power points');
    throw Object.assign(reason, { code: '40011' });
  }
  const data = await carryOut(command, dependencies);
  if (usesPowerPoints.has(command.type)) refreshAccountAfterUsage('Agent');
  return data;
}

function carryOut(command: RuntimeCommand, { runtime, clipboard }: RendererCommandDependencies): Promise<unknown> {
  switch (command.type) {
    case 'vevavi.clipboard.copy':
      return clipboard.copyVevaviSelection(command);
    case 'vevavi.clipboard.paste':
      return clipboard.pasteVevaviSelection(command);
    default:
      return runtime.invoke(command);
  }
}

/** A page gets every failure as a value: an error object would reach it as its message alone. */
export async function asInvokeResult(operation: () => Promise<unknown>): Promise<DesktopInvokeResult> {
  try {
    return { ok: true, data: await operation() };
  } catch (reason) {
    return { ok: false, failure: reason instanceof RuntimeFailureError ? reason.failure : presentFailure(reason) };
  }
}

function presentFailure(reason: unknown): RuntimeFailure {
  const message = reason instanceof Error ? reason.message : '';
  return {
    diagnostic: message || 'Desktop Runtime operation failed',
    error: presentAgentError(reason, 'system'),
  };
}
