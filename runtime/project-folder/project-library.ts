/*
 * Reads the library of a project or of the user from the database, and takes the same shape out of
 * stored data of unknown origin. Both database readers share one pair of queries and differ only
 * in the scope they bind. The parser does not touch the database: it drops what does not fit and
 * keeps the rest, so it gives a library for any input.
 */
import { isRecord } from '../../shared/values/is-record.js';
import type { SQLiteConnection } from '../infrastructure/sqlite/connection.js';
import { isNonEmptyText, isText } from './outside-values.js';
import { isDateText } from './project-package.js';

/** How the user has arranged the materials of a library. */
export interface ProjectLibrary {
  /**
   * Includes those with removedAt, so whoever shows the library has to leave them out.
   */
  materials: ProjectMaterial[];
  collections: ProjectCollection[];
}

export interface ProjectMaterial {
  versionId: string;
  title: string;
  description?: string;
  isFavorite?: boolean;
  /** When the user has taken it out of the library. */
  removedAt?: string;
  createdAt: string;
  updatedAt: string;
}

export interface ProjectCollection {
  name: string;
  /**
   * In the order of the collection. After parsing, an id may have no counterpart in materials, as
   * the two lists are not compared.
   */
  versionIds: string[];
}

export function readProjectLibrary(source: SQLiteConnection, projectId: string): ProjectLibrary {
  // Scopes are found by this text, not by an id column: the id "project" looks for the name
  // "Project project".
  return readLibrary(source, { kind: 'project', name: `Project ${projectId}` });
}

/** Reads that of the user, of which there is one. */
export function readPersonalLibrary(source: SQLiteConnection): ProjectLibrary {
  return readLibrary(source, { kind: 'personal', name: null });
}

function readLibrary(source: SQLiteConnection, scope: { kind: string; name: string | null }): ProjectLibrary {
  // Options that are not set are left out instead of passed on as null, since isMaterial lets a
  // missing removedAt pass but not a null one. A row with favorite 0 and null options yields just
  // the four required fields.
  const materials = source
    .prepare<[typeof scope], Record<'versionId' | 'title' | 'createdAt' | 'updatedAt', string> & MaterialOptions>(
      `SELECT pinned_version_id AS versionId, title, description, favorite, removed_at AS removedAt,
              entry.created_at AS createdAt, updated_at AS updatedAt
       FROM asset_fabric_catalog_entries AS entry JOIN asset_fabric_scopes AS scope ON scope.id = scope_id
       WHERE ${ofLibrary} ORDER BY entry.rowid`,
    )
    .all(scope)
    .map(({ description, favorite, removedAt, ...material }) => ({
      ...material,
      ...(description !== null && { description }),
      ...(favorite === 1 && { isFavorite: true }),
      ...(removedAt !== null && { removedAt }),
    }));
  // Members are stored by asset, so the join finds the version pinned in the scope of the same
  // folder; a member without an entry there falls away. A folder without members gives the text
  // "[]", which parses to an empty list.
  const collections = source
    .prepare<[typeof scope], { name: string; versionIds: string }>(
      `SELECT folder.name, (
         SELECT json_group_array(pinned_version_id ORDER BY ordinal) FROM asset_fabric_folder_members AS member
         JOIN asset_fabric_catalog_entries AS entry
           ON entry.scope_id = folder.scope_id AND entry.asset_id = member.asset_id
         WHERE folder_id = folder.id
       ) AS versionIds
       FROM asset_fabric_folders AS folder JOIN asset_fabric_scopes AS scope ON scope.id = scope_id
       WHERE ${ofLibrary} ORDER BY folder.rowid`,
    )
    .all(scope)
    .map(({ name, versionIds }) => ({ name, versionIds: JSON.parse(versionIds) as string[] }));
  return { materials, collections };
}

interface MaterialOptions {
  description: string | null;
  favorite: number;
  removedAt: string | null;
}

const ofLibrary = 'scope.kind = @kind AND scope.name = coalesce(@name, scope.name)';

/** More than anybody makes by hand. */
const mostCollections = 1_000;

/** What can be read of a library that somebody else may have written. Packages of earlier versions have none. */
export function parseProjectLibrary(stored: unknown): ProjectLibrary {
  // Anything but a record leaves both undefined and gives two empty lists. Collections are
  // filtered before they are cut, so unusable ones do not count towards the limit.
  const { materials, collections } = isRecord(stored) ? stored : {};
  return {
    materials: Array.isArray(materials) ? materials.filter(isMaterial) : [],
    collections: Array.isArray(collections) ? collections.filter(isCollection).slice(0, mostCollections) : [],
  };
}

/**
 * One unfit field drops the whole material, but not its neighbours.
 */
function isMaterial(value: unknown): value is ProjectMaterial {
  return (
    isRecord(value) &&
    isText(value.versionId) &&
    isNonEmptyText(value.title) &&
    (value.description === undefined || isText(value.description)) &&
    (value.removedAt === undefined || isDateText(value.removedAt)) &&
    isDateText(value.createdAt) &&
    isDateText(value.updatedAt)
  );
}

/**
 * A single id that is not text drops the collection, while an empty list of ids passes.
 */
function isCollection(value: unknown): value is ProjectCollection {
  return (
    isRecord(value) && isNonEmptyText(value.name) && Array.isArray(value.versionIds) && value.versionIds.every(isText)
  );
}
