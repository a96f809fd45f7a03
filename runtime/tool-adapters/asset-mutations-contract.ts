/*
 * Sets out the names, checks and model descriptions of the two asset mutations. Input is cut down
 * to a single versionId, while each output is rebuilt from checked fields and then tested for
 * whether it may be stored. toolDefinition joins these checks with the shared input schema into
 * the definitions that the adapter registers. The capability type is derived from the bindings, so
 * that list is the place where a mutation is added.
 */
import type { AssetRef } from '../../shared/contracts/assets.js';
import { flag, oneOf, optional, type ValueTest, wholeNumber } from '../../shared/contracts/value-tests.js';
import type { JsonRecord } from '../kernel/tool-json.js';
import { type AssetCollection, assetCollectToolName } from '../modules/tool-effects/asset-collect-effect-service.js';
import {
  type AssetProjection,
  assetProjectToolName,
  pictureFormats,
} from '../modules/tool-effects/asset-projection-effect-service.js';
import { persistableToolJson } from '../tool-runtime/persistable-tool-json.js';
import type { ObjectSchema, ToolDefinition } from '../tool-runtime/tool-adapter.js';
import { isOpaqueId, objectInput } from './adapter-shape.js';

export const ASSET_COLLECT_CAPABILITY = 'asset.catalog.collect';
export const ASSET_PROJECT_CAPABILITY = 'vevavi.asset.project';
export const ASSET_MUTATION_SPEC_VERSION = 1;

/**
 * With as const the capability strings stay literal, so the type below is a union of exactly these
 * two. Without it the type would widen to string, and the tables keyed by capability would no
 * longer be checked for gaps.
 */
export const assetMutationToolBindings = [
  {
    capability: ASSET_COLLECT_CAPABILITY,
    itemId: 'collect',
    modelToolName: assetCollectToolName,
    stepKind: 'creative',
    titleKey: 'durable.task.assetCollect',
  },
  {
    capability: ASSET_PROJECT_CAPABILITY,
    itemId: 'project',
    modelToolName: assetProjectToolName,
    stepKind: 'vevavi_mutation',
    titleKey: 'durable.task.assetProject',
  },
] as const;
export type AssetMutationCapability = (typeof assetMutationToolBindings)[number]['capability'];

/**
 * 32 * 1024 = 32768, the limit that persistable passes on for either output.
 */
const longestOutput = 32 * 1024;

/**
 * Planning, executing and the tool definition all run this same check, so they agree on what a
 * valid request is. The result is a new object that holds nothing but versionId.
 */
export function normalizeAssetMutationInput(
  capability: AssetMutationCapability,
  value: unknown,
): { versionId: string } {
  const { versionId, ...others } = objectInput(value, `${capability} input`);
  // Extra fields are refused rather than dropped, and before versionId is looked at: an input with
  // a valid versionId and a path fails with this message.
  if (Object.keys(others).length > 0) throw new Error(`${capability} input only allows versionId`);
  if (!isOpaqueId(versionId)) throw new Error(`${capability} versionId is invalid`);
  return { versionId };
}

function normalizeCollection(value: unknown): AssetCollection {
  const { schema, scopeId, assetRef } = objectInput(value, `${ASSET_COLLECT_CAPABILITY} output`);
  if (schema !== 'ambrel.asset.catalog.collect.v1') {
    throw new Error(`${ASSET_COLLECT_CAPABILITY} output schema is invalid`);
  }
  const checkedRef = normalizeAssetRef(assetRef);
  if (!isOpaqueId(scopeId)) throw new Error(`${ASSET_COLLECT_CAPABILITY} scopeId is invalid`);
  // Only the three checked fields are carried over. Unlike in the input, other members of an
  // output are left out without an error.
  return persistable(ASSET_COLLECT_CAPABILITY, { schema, scopeId, assetRef: checkedRef });
}

/**
 * The type requires a rule for each field of AssetProjection except the two that are checked
 * separately. The normalizer copies only the fields named here, so a field without a rule could
 * not reach the output.
 */
const projectionRules: Readonly<Record<Exclude<keyof AssetProjection, 'schema' | 'assetRef'>, ValueTest>> = {
  nodeId: isOpaqueId,
  itemId: isOpaqueId,
  created: flag,
  verificationStatus: oneOf('verified', 'unverified'),
  width: optional(wholeNumber(1)),
  height: optional(wholeNumber(1)),
  format: optional(oneOf(...pictureFormats)),
};

function normalizeProjection(value: unknown): AssetProjection {
  const output = objectInput(value, `${ASSET_PROJECT_CAPABILITY} output`);
  const { schema } = output;
  if (schema !== 'ambrel.vevavi.asset.project.v1') {
    throw new Error(`${ASSET_PROJECT_CAPABILITY} output schema is invalid`);
  }
  const assetRef = normalizeAssetRef(output.assetRef);
  const rules = Object.entries(projectionRules);
  // Each test also runs when its field is missing and then gets undefined, so it is the rule
  // itself that decides whether a field may be absent.
  if (!rules.every(([name, test]) => test(output[name]))) {
    throw new Error(`${ASSET_PROJECT_CAPABILITY} output is invalid`);
  }
  // Absent fields are left out altogether instead of being stored as undefined. The comparison is
  // with undefined, so created: false stays: it yields one pair, while a missing width yields
  // none.
  const fields = rules.flatMap(([name]) => (output[name] === undefined ? [] : [[name, output[name]]]));
  // Object.fromEntries loses the field types, so the cast holds only because the rules have passed
  // above.
  return persistable(ASSET_PROJECT_CAPABILITY, { schema, assetRef, ...Object.fromEntries(fields) } as AssetProjection);
}

function normalizeAssetRef(value: unknown): JsonRecord<AssetRef> {
  const { assetId, versionId, shape } = objectInput(value, 'AssetRef');
  // Listing the three shapes lets the compiler narrow shape through this constant, so the return
  // below needs no cast.
  const isShape = shape === 'file' || shape === 'files' || shape === 'folder';
  if (!isOpaqueId(assetId) || !isOpaqueId(versionId) || !isShape) throw new Error('AssetRef is invalid');
  return { assetId, versionId, shape };
}

function persistable<T>(capability: AssetMutationCapability, output: T): T {
  try {
    // This is called only for the error it may throw. Its result is not used, and the caller gets
    // back the same object it passed in.
    persistableToolJson(`${capability} output`, output, longestOutput);
  } catch (cause) {
    // Whatever the reason for the refusal, the message is the same, and the detail is kept in
    // cause.
    throw new Error(`${capability} output contains forbidden Runtime data`, { cause });
  }
  return output;
}

/**
 * This must stand above the two definitions, because toolDefinition reads it while the module
 * loads. normalizeAssetMutationInput does not consult it, so a change to the accepted fields has
 * to be made in both places.
 */
const inputSchema: ObjectSchema = {
  type: 'object',
  additionalProperties: false,
  required: ['versionId'],
  properties: { versionId: { type: 'string', minLength: 1, maxLength: 240 } },
};

export const assetCatalogCollectToolDefinition = toolDefinition(ASSET_COLLECT_CAPABILITY, {
  category: 'asset',
  name: assetCollectToolName,
  description:
    'Only when the user explicitly asks to collect or save an asset, add one authorized and verified immutable file Asset Version from the current Session to the local personal asset library. Pass only a versionId returned by asset.version.inspect or a catalog query; paths, URLs, scope, hashes, and approvalId are not accepted. User confirmation is required, and this action does not create a Vevavi node.',
  normalizeOutput: normalizeCollection,
});

export const vevaviAssetProjectToolDefinition = toolDefinition(ASSET_PROJECT_CAPABILITY, {
  category: 'vevavi',
  name: assetProjectToolName,
  description:
    'Only when the user explicitly asks to place an asset on the Vevavi, project one authorized immutable file Asset Version from the current Session that passed deterministic integrity checks as an undoable Vevavi asset card. The output explicitly reports verified or unverified status. The current canary does not project files/folder compounds and does not create a Tool trace or Operation.',
  normalizeOutput: normalizeProjection,
});

function toolDefinition(
  capability: AssetMutationCapability,
  tool: Pick<ToolDefinition, 'normalizeOutput'> &
    Pick<ToolDefinition['spec'], 'category'> &
    Pick<ToolDefinition['spec']['model'], 'name' | 'description'>,
): ToolDefinition {
  const { category, name, description, normalizeOutput } = tool;
  return {
    spec: {
      capability,
      specVersion: ASSET_MUTATION_SPEC_VERSION,
      category,
      model: { name, description, inputSchema },
      outputSchema: { type: 'object', additionalProperties: false },
    },
    // The capability is bound here so that error messages name the tool that was called.
    normalizeInput: (input) => normalizeAssetMutationInput(capability, input),
    normalizeOutput,
  };
}
