/*
 * Checks the options of a search before any of them reaches SQL, and gives them back with defaults
 * filled in. Paging comes first, then the library, the fixed choices, the folder and the text, and
 * the first bad value throws. The library and the folder are looked up in the database too, so the
 * session must be able to read them, but whether the folder lies in that library is not asked.
 */
import { libraryChoices } from '../../../shared/contracts/assets.js';
import { mediaKinds } from '../../../shared/files/media-formats.js';
import type { AssetSearchOptions } from './asset-fabric.js';
import type { AssetFabricContext } from './asset-fabric-context.js';
import { readableScopes, requireScope } from './asset-scopes.js';

/**
 * Each key must be the name of a search option, because the loop below reads the option by it.
 */
const choices = { kind: mediaKinds, ...libraryChoices };

type CheckedSearch = AssetSearchOptions & Required<Pick<AssetSearchOptions, 'cursor' | 'limit' | 'sort'>>;

/** The options come from pages and models as they are, so nothing about them is taken for granted. */
export function checkedSearch(
  context: AssetFabricContext,
  sessionId: string,
  options: AssetSearchOptions,
): CheckedSearch {
  const { cursor = 0, limit = 20, sort = 'recent', scopeId, collectionId } = options;
  if (!Number.isInteger(cursor) || cursor < 0) throw new Error('Asset catalog cursor is invalid');
  if (!Number.isInteger(limit) || limit < 1 || limit > 50) throw new Error('Asset catalog limit must be 1–50');
  // The search returns cursor + limit as the next cursor, which must stay an exact integer. With a
  // limit of 20 the highest cursor is 9007199254740971.
  if (cursor > Number.MAX_SAFE_INTEGER - limit) throw new Error('Asset catalog cursor exceeds the safe range');
  if (scopeId !== undefined) {
    assertIdentity('scopeId', scopeId);
    requireScope(context, sessionId, scopeId);
  }
  for (const [name, allowed] of Object.entries(choices)) {
    const choice: unknown = options[name as keyof typeof choices];
    if (choice !== undefined && !(allowed as readonly unknown[]).includes(choice)) {
      throw new Error(`Asset catalog ${name} is invalid`);
    }
  }
  if (collectionId !== undefined) {
    assertIdentity('collectionId', collectionId);
    requireReadableFolder(context, sessionId, collectionId);
  }
  // Composed characters make equal-looking texts equal. A blank query becomes empty here, and the
  // search then leaves out its condition. The limit of 120 counts what is left after trimming.
  const query = options.query?.normalize('NFC').trim();
  if (query && query.length > 120) throw new Error('Asset catalog query is too long');
  // The checked values must come after the spread, or the raw ones would replace them.
  return { ...options, cursor, limit, sort, query };
}

function assertIdentity(name: string, value: string): void {
  if (!value.trim() || value.length > 240) throw new Error(`Asset catalog ${name} is invalid`);
}

function requireReadableFolder({ database }: AssetFabricContext, sessionId: string, folderId: string): void {
  const isReadable = database
    .prepare(`SELECT 1 FROM asset_fabric_folders WHERE id = @folderId AND scope_id IN (${readableScopes})`)
    .get({ sessionId, folderId });
  // A folder that is missing and one in an unreadable library give the same message.
  if (!isReadable) throw new Error('Asset catalog collection does not exist or is inaccessible');
}
