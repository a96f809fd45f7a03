/*
 * Builds the tool adapter and the effect handler for commands run in a session's project folder.
 * The adapter plans a single `process.spawn` effect, and its invoke hands the input to the control
 * object to have that effect executed. The handler later compares the effect with the shape that
 * plan gives, runs the command through a callback, normalizes its output and completes the
 * receipt. Both sides must be built with the same process class, or the handler refuses what the
 * adapter has planned.
 */
import type { ConversationCopy, PersistedConversationCopyKey } from '../../shared/copy/persisted-conversation-copy.js';
import type { HostRuntimes } from '../infrastructure/process/host-runtimes.js';
import { stableToolId, type ToolJson } from '../kernel/tool-json.js';
import type { ProjectShellService } from '../project-tools/project-shell.js';
import type { ToolReceiptSQLite } from '../tool-runtime/receipt-sqlite.js';
import type { ToolAdapter } from '../tool-runtime/tool-adapter.js';
import type { ToolEffect, ToolEffectExecution, ToolEffectHandler } from '../tool-runtime/tool-effects.js';
import { adapterContract, completeReceipt, servesExecution } from './adapter-shape.js';
import { normalizeProjectShellOutput, PROJECT_SHELL_SPEC_VERSION } from './project-shell-contract.js';

export interface ShellAdapterParts {
  projectShell: Pick<ProjectShellService, 'agentLocation' | 'run'>;
  hostRuntimes: Pick<HostRuntimes, 'shell'>;
  copy: ConversationCopy;
}

/** How one of the two tools that run commands differs from the other. */
export interface ShellCommandKind {
  capability: string;
  adapterId: string;
  adapterVersion: string;
  processClass: string;
  progress: { percent: number; text: PersistedConversationCopyKey };
  /** Said when the reason is no error. */
  unavailable: string;
  /** What the command holds besides its folder, and what must be passed first. Checks the input. */
  requirements(
    sessionId: string,
    input: ToolJson,
    cwdId: string,
  ): { resourceKeys: string[]; requiredGates: 'user.approval'[] };
}

/** Commands are never run twice: nobody can know what one that was interrupted has done. */
export function createShellCommandAdapter(parts: ShellAdapterParts, kind: ShellCommandKind): ToolAdapter {
  const { projectShell, hostRuntimes, copy } = parts;
  const { capability, adapterId: id, adapterVersion: version, processClass, progress } = kind;
  const contract = adapterContract({
    id,
    version,
    capabilities: [capability],
    specVersion: PROJECT_SHELL_SPEC_VERSION,
    tags: [processClass],
  });
  return {
    ...contract,
    effectEnvelope: ['process.spawn'],

    availability(context) {
      // These two checks give no reason. A reason is given only when the folder lookup below
      // throws.
      if (!contract.availability(context).available || !hostRuntimes.shell().available) return { available: false };
      try {
        // The location itself is dropped here. The call is made to learn whether it throws, and
        // the message of an Error becomes the reason.
        projectShell.agentLocation(context.sessionId);
        return { available: true };
      } catch (error) {
        return { available: false, reason: error instanceof Error ? error.message : kind.unavailable };
      }
    },

    plan({ sessionId, input }) {
      const { id: cwdId } = projectShell.agentLocation(sessionId);
      // Since this checks the input, a throw here means that no plan comes into being.
      const { resourceKeys, requiredGates } = kind.requirements(sessionId, input, cwdId);
      // The key is derived from session and folder alone, so two different commands in the same
      // folder of one session share it.
      const folder = stableToolId('ambrel.project-shell-resource.v1', [sessionId, cwdId]);
      return {
        schema: 'ambrel.tool-effects.v1',
        capability,
        specVersion: PROJECT_SHELL_SPEC_VERSION,
        resourceKeys: [`project-shell:${folder}:mutation`, ...resourceKeys],
        effects: [{ ordinal: 0, type: 'process.spawn', classes: [processClass], access: 'may_write' }],
        idempotency: 'none',
        recovery: 'manual',
        cancellation: 'cooperative',
        requiredGates,
      };
    },

    async invoke({ input, signal }, control) {
      // A call that was stopped beforehand reports no progress and asks for no effect.
      signal.throwIfAborted();
      await control.reportProgress(progress.percent, copy(progress.text));
      // 0 is the ordinal of the one effect in the plan, and isGranted accepts no other.
      return control.executeEffect(0, input);
    },
  };
}

/** Runs the granted command, and notes in the receipt that it has succeeded. */
export function createShellEffectHandler(
  adapter: ToolAdapter,
  receipts: ToolReceiptSQLite,
  command: {
    processClass: string;
    grantError: string;
    eventType: string;
    /** Gives the output of a command that has succeeded, and fails otherwise. */
    run(execution: ToolEffectExecution): Promise<ToolJson>;
  },
): ToolEffectHandler {
  return {
    type: 'process.spawn',
    supports: (execution) => servesExecution(adapter, execution),
    async execute(execution) {
      const { effect, effectKey, effectId } = execution;
      // The key must be exactly 64 lowercase hex digits. Both checks come before the command runs,
      // so a refused grant starts nothing.
      if (!isGranted(effect, command.processClass) || !/^[a-f0-9]{64}$/.test(effectKey)) {
        throw new Error(command.grantError);
      }
      // When run rejects, the error leaves from here and completeReceipt is not reached, so no
      // success is noted for a failed command.
      const value = normalizeProjectShellOutput(await command.run(execution));
      return completeReceipt(receipts, execution, {
        result: { value },
        eventType: command.eventType,
        eventPayload: { effectId, shellRunId: value.runId },
      });
    },
  };
}

/**
 * Compares the effect field by field with what plan writes. The class list must hold just the
 * expected class: a list with that class and a second one has length 2 and is refused.
 */
function isGranted(effect: ToolEffect, processClass: string): boolean {
  return (
    effect.type === 'process.spawn' &&
    effect.ordinal === 0 &&
    effect.access === 'may_write' &&
    effect.classes.length === 1 &&
    effect.classes[0] === processClass
  );
}
