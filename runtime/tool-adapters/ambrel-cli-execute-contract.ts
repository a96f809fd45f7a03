/*
 * Defines what a paid CLI call may ask for and what it may report, and checks both at run time.
 * Unknown values enter through the two normalizers, which throw on anything undeclared or out of
 * range and otherwise build a new object. The tool definition hands these normalizers to the
 * runtime, while the adapter and the delivery code call them directly. Small readers at the end of
 * the file do the checking; they take their limits first, then the value and a label for the error
 * message.
 */
import { exactRecord, list, text as valueText, wholeNumber } from '../../shared/contracts/value-tests.js';
import { usualExecuteTimeoutMs } from '../ambrel-cli/ambrel-cli-approval.js';
import { refuseAssetsInPrompt } from '../ambrel-cli/ambrel-cli-arguments.js';
import { ambrelCliLimits } from '../ambrel-cli/ambrel-cli-limits.js';
import { canonicalToolJson } from '../kernel/tool-json.js';
import type { ToolDefinition } from '../tool-runtime/tool-adapter.js';
import { objectInput } from './adapter-shape.js';

export const AMBREL_CLI_EXECUTE_CAPABILITY = 'ambrel.cli.execute';
export const AMBREL_CLI_AGENT_TOOL_NAME = 'ambrel_cli';
export const AMBREL_CLI_EXECUTE_ITEM_ID = 'execute';
/**
 * Goes into the adapter contract, the manifest and the tool definition alike, so all three change
 * together.
 */
export const AMBREL_CLI_EXECUTE_SPEC_VERSION = 1;
export const AMBREL_CLI_EXECUTE_ADAPTER_ID = 'builtin.ambrel-cli.execute';
export const AMBREL_CLI_EXECUTE_ADAPTER_VERSION = '1';
/** The destination in plans: wherever the finished media lie. */
export const AMBREL_ARTIFACT_DESTINATION = 'provider-returned-public-https-artifact';
/** The process in plans: the CLI, signed in with the account of the user. */
export const AMBREL_PROCESS_CLASS = 'builtin.ambrel-cli.oauth-v1';
/** The charge is the one effect that is carried out. It has all the others in it, in their order. */
export const PRIMARY_EFFECT_ORDINAL = 5;

/** A change of model that the user has agreed to, after the one before has failed again and again. */
export type AmbrelCliFallback = {
  fromModel: string;
  toModel: string;
  reason: string;
  preservedCapabilities: string[];
  lostCapabilities: string[];
  changedCapabilities: string[];
  costDirection: 'lower' | 'same' | 'higher' | 'unknown';
  costSummary: string;
  /**
   * A literal type, backed by `normalizeFallback`, which refuses even `'true'` or `1`.
   */
  userConfirmed: true;
};

/** One paid call, exactly as the user approves it: approval, receipt and journal compare its hash. */
export type AmbrelCliExecuteInput = {
  mode: 'execute';
  args: string[];
  /**
   * Becomes `'session'` when the caller leaves it out.
   */
  cwdId: string;
  /** The argument `{{asset:0}}` stands for the first of them. */
  assetVersionIds: string[];
  sourceNodeIds: string[];
  /**
   * Between 1,000 and the limit in `ambrelCliLimits`; `usualExecuteTimeoutMs` when left out.
   */
  timeoutMs: number;
  /**
   * This and the other optional fields are absent after normalization when they were not given,
   * rather than present as `undefined`.
   */
  fallback?: AmbrelCliFallback;
  title?: string;
  description?: string;
  /** The prompt of a card as its user has written it, with tokens for the cards that it names. */
  writtenPrompt?: string;
  targetNodeId?: string;
  /** The cards as they were when the order was made. */
  basis?: OrderBasis[];
};

/** One thing that an order relies on. */
export type OrderBasis = {
  nodeId: string;
  /** What the card shows, only its files, the cards that lead to it, or what it asks for while it is a draft. */
  aspect: (typeof basisAspects)[number];
  /** A hash. */
  state: string;
};

/** What the service says of an order besides the media that it has made. */
export type AmbrelOrderFacts = {
  powerConsumption?: number;
  /** Some of what was ordered has failed, with these reasons in the words of the service. */
  notMade?: { count: number; reasons: string[] };
};

export type AmbrelCliExecuteOutput = Pick<AmbrelOrderFacts, 'notMade'> & {
  status: 'delivered';
  executionId: string;
  /**
   * The normalizer also accepts this figure under the name `powerConsumption` and always returns
   * it under this one.
   */
  powerPointsConsumption?: number;
  /** The first card that got something. */
  nodeId: string;
  nodeIds: string[];
  /**
   * Equals the length of `artifactVersionIds` and is at least 1, so an order that brought nothing
   * cannot be reported as delivered.
   */
  artifactCount: number;
  artifactVersionIds: string[];
  projectFiles: { cwdId: string; projectRelativePath: string }[];
};

/**
 * Source of both the `aspect` type and its run-time check, so a new aspect needs adding only here.
 */
const basisAspects = ['content', 'files', 'sources', 'request'] as const;
/**
 * A new input field has to be added here and in `normalizeAmbrelCliExecuteInput`. Missing here, it
 * is refused; missing there, it is dropped without an error.
 */
const inputFields = [
  'mode',
  'args',
  'cwdId',
  'assetVersionIds',
  'sourceNodeIds',
  'timeoutMs',
  'title',
  'description',
  'writtenPrompt',
  'targetNodeId',
  'basis',
  'fallback',
];
const fallbackFields = [
  'fromModel',
  'toModel',
  'reason',
  'preservedCapabilities',
  'lostCapabilities',
  'changedCapabilities',
  'costDirection',
  'costSummary',
  'userConfirmed',
];
const outputFields = [
  'status',
  'executionId',
  'powerPointsConsumption',
  'powerConsumption',
  'notMade',
  'nodeId',
  'nodeIds',
  'artifactCount',
  'artifactVersionIds',
  'projectFiles',
];

/**
 * Normalizing a result again gives equal content, which matters because planning and execution
 * each do it for themselves. The text keeps its outer blanks, so the arguments stay as they were
 * approved.
 */
export function normalizeAmbrelCliExecuteInput(value: unknown): AmbrelCliExecuteInput {
  const input = objectInput(value, 'ambrel.cli.execute input');
  refuseOtherFields(input, inputFields, 'ambrel_cli execute contains undeclared fields');
  if (input.mode !== 'execute') throw new Error('ambrel.cli.execute only accepts execute mode');
  const { maxArgs, maxArgBytes, maxManagedAssets, maxTimeoutMs } = ambrelCliLimits;
  const member = <T>(name: string, read: (value: unknown, label: string) => T) =>
    read(input[name], `ambrel_cli ${name}`);
  // Tests for the key, not for a value: a field left out stays out, while one that is present as
  // `undefined` or as blanks throws.
  const optional = (name: string, most: number) =>
    Object.hasOwn(input, name) ? { [name]: member(name, text(most)) } : {};

  const args = member('args', texts(maxArgs, maxArgBytes));
  // `texts` lets an empty list through, which suits the asset and node lists but not a command.
  if (args.length === 0) throw new Error('ambrel_cli args are invalid');
  // The limit on each argument counts string units, this one counts UTF-8 bytes including one
  // separator between neighbours. `['a', 'é']` comes to 1 + 1 + 2 = 4 bytes.
  if (Buffer.byteLength(args.join('\0')) > maxArgBytes) {
    throw new Error('ambrel_cli args exceed the total length limit');
  }
  refuseAssetsInPrompt(args);
  return {
    mode: 'execute',
    args,
    cwdId: Object.hasOwn(input, 'cwdId') ? member('cwdId', text(128)) : 'session',
    assetVersionIds: Object.hasOwn(input, 'assetVersionIds')
      ? member('assetVersionIds', texts(maxManagedAssets, 240))
      : [],
    sourceNodeIds: Object.hasOwn(input, 'sourceNodeIds') ? member('sourceNodeIds', texts(100, 240)) : [],
    timeoutMs: Object.hasOwn(input, 'timeoutMs') ? member('timeoutMs', duration(maxTimeoutMs)) : usualExecuteTimeoutMs,
    ...(Object.hasOwn(input, 'fallback') && { fallback: normalizeFallback(input.fallback) }),
    ...optional('title', 160),
    ...optional('description', 1_200),
    ...optional('writtenPrompt', 7_500),
    ...optional('targetNodeId', 240),
    ...(Object.hasOwn(input, 'basis') && { basis: normalizeBasis(input.basis) }),
  };
}

/**
 * Unlike the input and the fallback, an entry may carry further fields; they are left behind. An
 * empty list is kept as an empty list.
 */
function normalizeBasis(value: unknown): OrderBasis[] {
  if (!Array.isArray(value)) throw new Error('ambrel_cli basis is invalid');
  return value.map((entry) => {
    const { nodeId, aspect, state } = objectInput(entry, 'ambrel_cli basis');
    // Returns the constant instead of the unknown value, which gives `aspect` its narrow type
    // without a cast.
    const known = basisAspects.find((name) => name === aspect);
    if (!known) throw new Error('ambrel_cli basis is invalid');
    const read = text(240);
    return { nodeId: read(nodeId, 'basis.nodeId'), aspect: known, state: read(state, 'basis.state') };
  });
}

/**
 * Every field is required once a fallback is given. The capability lists may be empty, but they
 * have to be there.
 */
function normalizeFallback(value: unknown): AmbrelCliFallback {
  const fallback = objectInput(value, 'ambrel_cli fallback');
  refuseOtherFields(fallback, fallbackFields, 'ambrel_cli fallback contains undeclared fields');
  const member = <T>(name: string, read: (value: unknown, label: string) => T) =>
    read(fallback[name], `fallback.${name}`);
  const fromModel = member('fromModel', text(160));
  const toModel = member('toModel', text(160));
  const reason = member('reason', text(1_200));
  const costSummary = member('costSummary', text(600));
  if (fromModel === toModel) throw new Error('fallback must switch to a different model');
  const { costDirection } = fallback;
  if (!isCostDirection(costDirection)) throw new Error('fallback.costDirection is invalid');
  if (fallback.userConfirmed !== true) throw new Error('fallback is missing user confirmation');
  return {
    fromModel,
    toModel,
    reason,
    preservedCapabilities: member('preservedCapabilities', texts(30, 160)),
    lostCapabilities: member('lostCapabilities', texts(30, 160)),
    changedCapabilities: member('changedCapabilities', texts(30, 160)),
    costDirection,
    costSummary,
    userConfirmed: true,
  };
}

/**
 * `notMade` is held apart from the start and put back at the end. Its reasons are free text from
 * the service, and the search for forbidden names below would reject a delivery over a mere word
 * in them.
 */
export function normalizeAmbrelCliExecuteOutput(value: unknown): AmbrelCliExecuteOutput {
  const { powerConsumption, notMade, ...output } = objectInput(value, 'ambrel.cli.execute output');
  // Anything but an array turns into an empty one, which `isDistinct` then refuses.
  const nodeIds = Array.isArray(output.nodeIds) ? output.nodeIds : [];
  const versionIds = Array.isArray(output.artifactVersionIds) ? output.artifactVersionIds : [];
  // Given only `powerConsumption: 12`, the output says `powerPointsConsumption: 12`. Given both
  // names with 12 and 15, the last test of `isValid` fails.
  const consumption = output.powerPointsConsumption ?? powerConsumption;
  const isValid =
    Object.keys(output).every((name) => outputFields.includes(name)) &&
    output.status === 'delivered' &&
    isFilledText(output.executionId) &&
    isDistinct(nodeIds) &&
    nodeIds.includes(output.nodeId) &&
    Number.isSafeInteger(output.artifactCount) &&
    Number(output.artifactCount) >= 1 &&
    isDistinct(versionIds) &&
    versionIds.length === output.artifactCount &&
    Array.isArray(output.projectFiles) &&
    output.projectFiles.every(isProjectFile) &&
    (notMade === undefined || isNotMade(notMade)) &&
    (powerConsumption === undefined || powerConsumption === consumption);
  if (!isValid) throw new Error('ambrel.cli.execute output is invalid');
  // Zero is a valid price. Negative numbers, `NaN` and numbers written as strings are not.
  if (consumption !== undefined && !(Number.isFinite(consumption) && Number(consumption) >= 0)) {
    throw new Error('ambrel.cli.execute powerPointsConsumption is invalid');
  }
  // The search runs over the serialized text, so it finds a forbidden name at any depth, in keys
  // and in values. The result is parsed from that same text and shares no objects with the caller,
  // apart from `notMade`.
  const text = canonicalToolJson({
    ...output,
    ...(consumption !== undefined && { powerPointsConsumption: consumption }),
  });
  // It goes to the model and into transcripts, which leave this machine.
  if (/localPath|runtimeLocator|absolutePath|signedUrl|authorization|accessToken/i.test(text)) {
    throw new Error('ambrel.cli.execute output contains Runtime data');
  }
  return { ...JSON.parse(text), ...(notMade !== undefined && { notMade }) };
}

/** What a generated file keeps of how it was made. */
export function ambrelCliArtifactRecipeParameters({
  args,
  assetVersionIds,
  sourceNodeIds,
  writtenPrompt,
}: AmbrelCliExecuteInput): Pick<AmbrelCliExecuteInput, 'args' | 'assetVersionIds' | 'sourceNodeIds' | 'writtenPrompt'> {
  return { args, assetVersionIds, sourceNodeIds, ...(writtenPrompt && { writtenPrompt }) };
}

/**
 * The schemas name no properties. Which fields are accepted is decided by the two normalizers
 * below.
 */
export const ambrelCliExecuteToolDefinition: ToolDefinition = {
  spec: {
    capability: AMBREL_CLI_EXECUTE_CAPABILITY,
    specVersion: AMBREL_CLI_EXECUTE_SPEC_VERSION,
    category: 'image',
    model: {
      name: AMBREL_CLI_AGENT_TOOL_NAME,
      description: 'Execute one user-approved, input-frozen, auditable paid Ambrel CLI call.',
      inputSchema: { type: 'object', additionalProperties: false },
    },
    outputSchema: { type: 'object', additionalProperties: false },
  },
  normalizeInput: normalizeAmbrelCliExecuteInput,
  normalizeOutput: normalizeAmbrelCliExecuteOutput,
};

function refuseOtherFields(value: object, fields: readonly string[], message: string): void {
  if (Object.keys(value).some((name) => !fields.includes(name))) throw new Error(message);
}

const isFilledText = (value: unknown): value is string => typeof value === 'string' && value.trim() !== '';

/**
 * The NUL test keeps the joined length above unambiguous, and an operating system could not pass
 * such an argument to a process anyway.
 */
const isText = (value: unknown, most: number): value is string =>
  isFilledText(value) && value.length <= most && !value.includes('\0');

const text =
  (most: number) =>
  (value: unknown, label: string): string => {
    if (!isText(value, most)) throw new Error(`${label} is invalid`);
    return value;
  };

/**
 * Returns a copy, so that a later change to the caller's array does not reach the checked input.
 */
const texts =
  (mostTexts: number, most: number) =>
  (value: unknown, label: string): string[] => {
    if (!Array.isArray(value) || value.length > mostTexts || !value.every((entry) => isText(entry, most))) {
      throw new Error(`${label} is invalid`);
    }
    return [...value];
  };

const duration =
  (most: number) =>
  (value: unknown, label: string): number => {
    // Strings are converted: `'90000'` becomes 90000. `null` converts to 0 and fails the lower
    // bound, while 1000.5 fails as no whole number.
    const ms = Number(value);
    if (!Number.isSafeInteger(ms) || ms < 1_000 || ms > most) throw new Error(`${label} is invalid`);
    return ms;
  };

const isCostDirection = (value: unknown): value is AmbrelCliFallback['costDirection'] =>
  ['lower', 'same', 'higher', 'unknown'].includes(value as string);

const isNotMade = exactRecord({ count: wholeNumber(1), reasons: list(valueText()) });

/**
 * Refuses an empty list as well. For `['a', 'a']` the set has one member against a length of two,
 * so it fails.
 */
const isDistinct = (values: readonly unknown[]): boolean =>
  values.length > 0 && values.every(isFilledText) && new Set(values).size === values.length;

/**
 * Exactly two fields and a path that stays relative: no leading slash or backslash, no drive, no
 * `..` as a whole segment. `media/a..b.png` passes, `media/../b.png` does not.
 */
function isProjectFile(value: unknown): boolean {
  if (typeof value !== 'object' || value === null || Object.keys(value).length !== 2) return false;
  const { cwdId, projectRelativePath: path } = value as Record<string, unknown>;
  return isFilledText(cwdId) && isFilledText(path) && !/^[/\\]|^[a-z]:[/\\]|(?:^|[/\\])\.\.(?:[/\\]|$)/i.test(path);
}
