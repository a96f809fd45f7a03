/*
 * Defines what the catalog tools accept and how they are presented to the model. The list of
 * bindings is the root: the capability type comes from it, and the tables of normalizers, fields,
 * schema properties and descriptions are keyed by that type, so a new capability does not compile
 * until each table has its entry. Input is first tested for unknown fields and then handed to the
 * normalizer of its capability. The schemas tell the model about the limits, while the normalizers
 * enforce them.
 */
import { optional, wholeNumber } from '../../shared/contracts/value-tests.js';
import type { ToolJson } from '../kernel/tool-json.js';
import type { ObjectSchema, ToolDefinition } from '../tool-runtime/tool-adapter.js';
import { isOpaqueId, objectInput } from './adapter-shape.js';
import { boundedSafeOutput } from './safe-asset-output.js';

export const ASSET_CATALOG_SPEC_VERSION = 1;

/**
 * The constant assertion keeps the capability names as literal types, from which
 * AssetCatalogCapability is derived. The order counts as well, because definitions are matched to
 * bindings by index.
 */
export const assetCatalogToolBindings = [
  {
    capability: 'asset.catalog.search',
    itemId: 'search',
    modelToolName: 'asset_catalog_search',
    titleKey: 'durable.task.assetCatalogSearch',
  },
  {
    capability: 'asset.version.inspect',
    itemId: 'inspect',
    modelToolName: 'asset_version_inspect',
    titleKey: 'durable.task.assetVersionInspect',
  },
  {
    capability: 'asset.members.list',
    itemId: 'members',
    modelToolName: 'asset_members_list',
    titleKey: 'durable.task.assetMembersList',
  },
] as const;
export type AssetCatalogCapability = (typeof assetCatalogToolBindings)[number]['capability'];

export type AssetPage = { cursor: number; limit: number };
/**
 * Inputs as they are after normalizing: cursor and limit are filled in by then, while scopeId and
 * query may still be absent.
 */
export type AssetCatalogInputs = {
  'asset.catalog.search': AssetPage & { scopeId?: string; query?: string };
  'asset.version.inspect': { versionId: string };
  'asset.members.list': AssetPage & { versionId: string };
};

/**
 * Serves as the upper limit in both the check and the schema, and as the usual page size for
 * members.
 */
const longestPage = 50;
/**
 * Counted in UTF-16 units after trimming, so an emoji outside the basic plane takes two of the
 * 120.
 */
const longestQuery = 120;
/** Control characters, and those that turn the direction of a text. */
const invisible = /[\p{Cc}\u202a-\u202e\u2066-\u2069]/u;

/**
 * The mapped type ties each capability to its own input shape, which lets the generic call below
 * return the right type without a cast.
 */
const normalizers: {
  readonly [C in AssetCatalogCapability]: (given: Record<string, unknown>) => AssetCatalogInputs[C];
} = {
  'asset.catalog.search'({ scopeId, query, ...page }) {
    const label = 'asset.catalog.search';
    // The rest holds only cursor and limit, since other fields were refused before. A search
    // without a limit gets 20 items.
    const checked = normalizePage(page, 20);
    return {
      ...checked,
      ...(scopeId !== undefined && { scopeId: opaqueId(scopeId, `${label} scopeId`) }),
      ...(query !== undefined && { query: normalizeQuery(query, `${label} query`) }),
    };
  },
  'asset.version.inspect': ({ versionId }) => ({ versionId: opaqueId(versionId, 'asset.version.inspect versionId') }),
  'asset.members.list': ({ versionId, ...page }) => ({
    versionId: opaqueId(versionId, 'asset.members.list versionId'),
    ...normalizePage(page, longestPage),
  }),
};

const fields: Readonly<Record<AssetCatalogCapability, readonly string[]>> = {
  'asset.catalog.search': ['scopeId', 'query', 'cursor', 'limit'],
  'asset.version.inspect': ['versionId'],
  'asset.members.list': ['versionId', 'cursor', 'limit'],
};

export function normalizeAssetCatalogInput<C extends AssetCatalogCapability>(
  capability: C,
  value: unknown,
): AssetCatalogInputs[C] {
  const label = `${capability} input`;
  const input = objectInput(value, label);
  // Goes by the names alone: an unknown field is refused even when its value is undefined.
  if (!Object.keys(input).every((name) => fields[capability].includes(name))) {
    throw new Error(`${label} contains unsupported fields`);
  }
  return normalizers[capability](input);
}

function normalizePage({ cursor = 0, limit }: Record<string, unknown>, usualLimit: number): AssetPage {
  if (!wholeNumber(0)(cursor)) throw new Error('Asset cursor is invalid');
  if (!optional(wholeNumber(1, longestPage))(limit)) {
    throw new Error(`Asset limit must be between 1 and ${longestPage}`);
  }
  // The limit may be missing but not out of range: 0 and 51 are refused, not moved to the nearest
  // allowed value.
  const page = { cursor: cursor as number, limit: (limit as number | undefined) ?? usualLimit };
  // Keeps the end of the page exact when members are sliced. Cursor 9007199254740991 with limit 1
  // passes the checks above, but the sum is no longer a safe integer.
  if (!Number.isSafeInteger(page.cursor + page.limit)) throw new Error('Asset cursor exceeds the safe range');
  return page;
}

function normalizeQuery(value: unknown, label: string): string {
  // Anything but a string becomes empty and is refused below. Trimming comes before the test for
  // control characters, so ' cat\n' is accepted as 'cat', while a tab between two words is
  // refused.
  const query = typeof value === 'string' ? value.normalize('NFC').trim() : '';
  if (query === '' || query.length > longestQuery || invisible.test(query)) throw new Error(`${label} is invalid`);
  return query;
}

/**
 * The id is given back exactly as it came; nothing is trimmed or repaired.
 */
function opaqueId(value: unknown, label: string): string {
  if (isOpaqueId(value)) return value;
  throw new Error(`${label} is invalid`);
}

/**
 * Tells the model the length only; the form of an id is checked by opaqueId.
 */
const id = { type: 'string', minLength: 1, maxLength: 240 };
const page = {
  cursor: { type: 'integer', minimum: 0 },
  limit: { type: 'integer', minimum: 1, maximum: longestPage },
};

const inputProperties: Readonly<Record<AssetCatalogCapability, Record<string, ToolJson>>> = {
  'asset.catalog.search': { scopeId: id, query: { type: 'string', minLength: 1, maxLength: longestQuery }, ...page },
  'asset.version.inspect': { versionId: id },
  'asset.members.list': { versionId: id, ...page },
};

const descriptions: Readonly<Record<AssetCatalogCapability, string>> = {
  'asset.catalog.search':
    'Search the local unified asset library, including content added from all Projects and Sessions. Input may contain only an optional scopeId, text query, cursor, and limit. This is read-only and does not create Vevavi nodes or Artifacts. Returned assetId and versionId values may be used for later version or member inspection.',
  'asset.version.inspect':
    'Read a safe summary of one immutable Asset Version in the local unified asset library. If the version is mirrored into the current Project, also return a cwdId and projectRelativePath suitable for the Shell. Never return an absolute Host path. Pass only a versionId returned by catalog search or a Vevavi AssetRef.',
  'asset.members.list':
    'Page through safe summaries of members in a compound Asset Version from the local unified asset library. Pass only versionId, cursor, and limit. This never returns local paths, locators, or content hashes and does not modify data.',
};

export const assetCatalogToolDefinitions = assetCatalogToolBindings.map(
  ({ capability, modelToolName: name }): ToolDefinition => {
    const properties = inputProperties[capability];
    // Whether versionId is required follows from its presence among the properties, so a search
    // may be called with an empty object.
    const inputSchema: ObjectSchema = {
      type: 'object',
      additionalProperties: false,
      required: 'versionId' in properties ? ['versionId'] : [],
      properties,
    };
    return {
      spec: {
        capability,
        specVersion: ASSET_CATALOG_SPEC_VERSION,
        category: 'asset',
        model: { name, description: descriptions[capability], inputSchema },
        outputSchema: { type: 'object', additionalProperties: false },
      },
      normalizeInput: (input) => normalizeAssetCatalogInput(capability, input),
      normalizeOutput: (output) => boundedSafeOutput(capability, output),
    };
  },
);
