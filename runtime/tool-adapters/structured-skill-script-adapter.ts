/*
 * Plans, runs and polices calls that prepare a skill's dependencies or run one of its scripts. The
 * adapter turns normalized input into a manifest with one `process.spawn` effect, the policy
 * recognizes that manifest by its form, and the effect handler checks the grant against the input
 * before it calls the script service and completes the receipt. Process class, resource keys and
 * gates are written in one place and matched by patterns in another, so a change to the plan needs
 * the same change in isSingleScript. The durable tool at the end chooses the retry settings by
 * action.
 */
import {
  type ConversationCopy,
  defaultPersistedConversationCopy,
  type PersistedConversationCopyKey,
} from '../../shared/copy/persisted-conversation-copy.js';
import { hashToolJson, stableToolId } from '../kernel/tool-json.js';
import type {
  StructuredSkillScriptInput,
  StructuredSkillScriptService,
} from '../modules/skill-runtime/structured-skill-script-service.js';
import type { ToolReceiptSQLite } from '../tool-runtime/receipt-sqlite.js';
import type { ToolAdapter } from '../tool-runtime/tool-adapter.js';
import type { ToolEffectExecution, ToolEffectHandler, ToolManifest } from '../tool-runtime/tool-effects.js';
import { adapterContract, completeReceipt, servesExecution } from './adapter-shape.js';
import { type DurableTool, durableTool } from './durable-tool.js';
import { SingleAdapterPolicy } from './single-adapter-policy.js';
import {
  normalizeStructuredSkillScriptInput,
  normalizeStructuredSkillScriptOutput,
  STRUCTURED_SKILL_SCRIPT_CAPABILITY,
  STRUCTURED_SKILL_SCRIPT_ITEM_ID,
  STRUCTURED_SKILL_SCRIPT_SPEC_VERSION,
  structuredSkillScriptToolDefinition,
} from './structured-skill-script-contract.js';

export * from './structured-skill-script-contract.js';

const STRUCTURED_SKILL_SCRIPT_ADAPTER_ID = 'builtin.skill-script.structured';
const STRUCTURED_SKILL_SCRIPT_ADAPTER_VERSION = '1';

/**
 * Carries language and action into the manifest, for example
 * `builtin.skill-runtime.structured.python.run-v1`. isSingleScript reads the action back out of
 * this text, and isGranted builds it again from the input.
 */
const processClass = ({ language, action }: StructuredSkillScriptInput) =>
  `builtin.skill-runtime.structured.${language}.${action}-v1`;

/** Installing again does no harm, and is finished after a crash. A script is never run twice. */
export function createStructuredSkillScriptAdapter(
  copy: ConversationCopy = defaultPersistedConversationCopy,
): ToolAdapter {
  return {
    ...adapterContract({
      id: STRUCTURED_SKILL_SCRIPT_ADAPTER_ID,
      version: STRUCTURED_SKILL_SCRIPT_ADAPTER_VERSION,
      capabilities: [STRUCTURED_SKILL_SCRIPT_CAPABILITY],
      specVersion: STRUCTURED_SKILL_SCRIPT_SPEC_VERSION,
    }),
    effectEnvelope: ['process.spawn'],
    plan({ sessionId, input: given }) {
      const input = normalizeStructuredSkillScriptInput(given);
      // The action decides the recovery: a preparation is replayed under its effect key, while a
      // run is left to manual recovery. A preparation needs approval in every case, a run only if
      // permissions are left after normalization. `{ localNetwork: false, filesystem: [] }` is
      // normalized to undefined and so asks for none.
      const isPreparation = input.action === 'prepare';
      return {
        schema: 'ambrel.tool-effects.v1',
        capability: STRUCTURED_SKILL_SCRIPT_CAPABILITY,
        specVersion: STRUCTURED_SKILL_SCRIPT_SPEC_VERSION,
        resourceKeys: resourceKeys(sessionId, input),
        effects: [{ ordinal: 0, type: 'process.spawn', classes: [processClass(input)], access: 'may_write' }],
        idempotency: isPreparation ? 'effect_key' : 'none',
        recovery: isPreparation ? 'replay' : 'manual',
        cancellation: 'cooperative',
        requiredGates: isPreparation || input.permissions ? ['user.approval'] : [],
      };
    },
    async invoke({ input: given, signal }, { reportProgress, executeEffect }) {
      signal.throwIfAborted();
      // The effect gets the normalized input with its defaults filled in, not the input as given.
      const input = normalizeStructuredSkillScriptInput(given);
      const [begin, end] =
        input.action === 'prepare'
          ? (['durable.progress.skillDependencyPreparing', 'durable.progress.skillDependencyReady'] as const)
          : (['durable.progress.skillScriptStarting', 'durable.progress.skillScriptCompleted'] as const);
      await reportProgress(20, copy(begin));
      const outcome = await executeEffect(0, input);
      // Reached only if the effect has succeeded. When it rejects, the closing text is not
      // reported.
      await reportProgress(95, copy(end));
      return outcome;
    },
  };
}

/**
 * Names what a call touches. A run that may use the local network and read one folder gets four
 * keys: execution, workspace, `network:local` and a `path:` key ending in `:read`.
 */
function resourceKeys(sessionId: string, input: StructuredSkillScriptInput): string[] {
  // The name is hashed because users choose it freely. A hash has a fixed form, which the policy's
  // patterns can match and which no colon in a name can upset.
  const skill = `skill:${stableToolId('ambrel.skill-script.resource.v1', [input.skillName])}`;
  // A preparation holds neither the workspace nor any permission key, and the policy insists on
  // that.
  if (input.action === 'prepare') return [`${skill}:dependencies`];
  const { localNetwork, filesystem = [] } = input.permissions ?? {};
  return [
    `${skill}:execution`,
    `session:${sessionId}:workspace`,
    ...(localNetwork ? ['network:local'] : []),
    ...filesystem.map(
      ({ directory, access }) => `path:${stableToolId('ambrel.skill-script.path-resource.v1', [directory])}:${access}`,
    ),
  ];
}

export function createStructuredSkillScriptEffectHandler(
  scripts: Pick<StructuredSkillScriptService, 'execute'>,
  adapter: ToolAdapter,
  receipts: Pick<ToolReceiptSQLite, 'transition'>,
): ToolEffectHandler {
  return {
    type: 'process.spawn',
    supports: (execution) => servesExecution(adapter, execution),
    async execute(execution) {
      // Must come before the grant check, because process class and input hash are both computed
      // from the normalized form.
      const input = normalizeStructuredSkillScriptInput(execution.request);
      if (!isGranted(execution, input)) throw new Error('skill.script.execute effect grant is invalid');
      const { receiptId: invocationId, sessionId, signal, onOutput } = execution;
      // The output is checked before the receipt is completed, so a result of the wrong form fails
      // the call instead of being recorded. `onOutput` is left out altogether when the execution
      // has none.
      const value = normalizeStructuredSkillScriptOutput(
        await scripts.execute({ invocationId, sessionId, input, signal, ...(onOutput && { onOutput }) }),
      );
      return completeReceipt(receipts, execution, {
        result: { value },
        eventType: input.action === 'prepare' ? 'skill-script.prepared' : 'skill-script.completed',
      });
    },
  };
}

/**
 * Besides the form of the effect, this compares the hash of the input with the one in the
 * execution. A request whose `timeoutMs` went from 1000 to 2000 after hashing would still have the
 * right class, but not the right hash.
 */
function isGranted({ effect, inputHash }: ToolEffectExecution, input: StructuredSkillScriptInput): boolean {
  return (
    effect.type === 'process.spawn' &&
    effect.ordinal === 0 &&
    effect.access === 'may_write' &&
    effect.classes.length === 1 &&
    effect.classes[0] === processClass(input) &&
    hashToolJson('ambrel.tool-input.v1', input) === inputHash
  );
}

/** Allows exactly what the adapter plans. */
export class StructuredSkillScriptPolicy extends SingleAdapterPolicy {
  readonly version = 'ambrel.structured-skill-script-policy.v1';
  protected readonly capability = STRUCTURED_SKILL_SCRIPT_CAPABILITY;
  protected readonly refusal =
    'Structured Skill policy only allows fixed Runtimes, discovered Skills, restricted arguments, and the exact local environment';

  protected admits(manifest: ToolManifest): boolean {
    return isSingleScript(manifest);
  }
}

/**
 * Judges the manifest without seeing the input. The action is read from the process class, and
 * from it follow the keys, recovery and gates that the manifest must have.
 */
function isSingleScript(manifest: ToolManifest): boolean {
  const { effects, resourceKeys: keys, idempotency, recovery, cancellation, requiredGates } = manifest;
  const [effect] = effects;
  if (effects.length !== 1 || effect?.type !== 'process.spawn') return false;
  // An empty class list yields an empty string, which fails the pattern below and is refused like
  // an unknown class.
  const [ofClass = '', ...otherClasses] = effect.classes;
  const action = /^builtin\.skill-runtime\.structured\.(?:javascript|python)\.(prepare|run)-v1$/.exec(ofClass)?.[1];
  if (!action || otherClasses.length > 0 || effect.ordinal !== 0 || effect.access !== 'may_write') return false;
  const isPreparation = action === 'prepare';
  const skillKey = isPreparation ? /^skill:[a-f0-9]{64}:dependencies$/ : /^skill:[a-f0-9]{64}:execution$/;
  const workspaceKey = /^session:.+:workspace$/;
  // What is neither the skill's nor the workspace's key must stand for a permission. With
  // `network:local` in the list, `others` has one entry, so a run without the `user.approval` gate
  // is denied. Unknown keys land here too and fail the pattern in the return expression, as do
  // permission keys on a preparation. A key that occurs twice is refused by the comparison with
  // the Set.
  const others = keys.filter((key) => !skillKey.test(key) && !workspaceKey.test(key));
  const needsApproval = isPreparation || others.length > 0;
  return (
    new Set(keys).size === keys.length &&
    keys.filter((key) => skillKey.test(key)).length === 1 &&
    keys.filter((key) => workspaceKey.test(key)).length === (isPreparation ? 0 : 1) &&
    others.every((key) => !isPreparation && /^(?:network:local|path:[a-f0-9]{64}:read(?:_write)?)$/.test(key)) &&
    idempotency === (isPreparation ? 'effect_key' : 'none') &&
    recovery === (isPreparation ? 'replay' : 'manual') &&
    cancellation === 'cooperative' &&
    requiredGates.join() === (needsApproval ? 'user.approval' : '')
  );
}

const toolFor = (titleKey: PersistedConversationCopyKey, maxAttempts: number): DurableTool =>
  durableTool({
    definition: structuredSkillScriptToolDefinition,
    family: 'structured-skill-script',
    label: 'skill_script',
    itemId: STRUCTURED_SKILL_SCRIPT_ITEM_ID,
    titleKey,
    retry: { maxAttempts, backoffMs: 250 },
    stepKind: 'creative',
    recoveryDetailKey: 'durable.recovery.skillScript',
    isOnCanvas: false,
  });
/**
 * A preparation may be attempted twice because repeating it is harmless. A run gets one attempt,
 * in keeping with its manual recovery.
 */
const preparation = toolFor('durable.task.skillDependency', 2);
const run = toolFor('durable.task.skillScript', 1);

/**
 * Takes everything from `run` except createSpec, which first normalizes the input to learn the
 * action. Invalid input therefore throws before a spec is made.
 */
export const structuredSkillScriptTool: DurableTool = {
  ...run,
  createSpec(sessionId, input, copy) {
    const { action } = normalizeStructuredSkillScriptInput(input);
    return (action === 'prepare' ? preparation : run).createSpec(sessionId, input, copy);
  },
};
/**
 * createSpec can be taken out of its object like this because it refers to `preparation` and `run`
 * directly and not to `this`.
 */
export const {
  createSpec: createStructuredSkillScriptDurableTaskSpec,
  decodeInput: decodeStructuredSkillScriptDurableTaskInput,
  taskId: structuredSkillScriptDurableTaskId,
} = structuredSkillScriptTool;
