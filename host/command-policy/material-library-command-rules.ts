/*
 * Checks commands that place assets of the library on a canvas, remove or restore them, mark
 * favorites and fill collections. Every step here requires the active session, and pairs of
 * opposite commands share one constant so that their limits cannot drift apart.
 */
import { commandLimits } from '../../shared/contracts/command-limits.js';
import { distinctIds, exactRecord, flag, id, number, optional, words } from '../../shared/contracts/value-tests.js';
import type { CommandRules } from './command-rule.js';

const projection = 'Invalid Material Library projection parameters';
/**
 * An asset is named by both ids together; favorites add their flag to the same pair.
 */
const asset = { scopeId: id(240), assetId: id(240) };
const removal = [
  { message: 'Invalid Material Library removal parameters', activeSession: true, fields: asset },
] as const;
/**
 * Adding and removing members take the same list, in which an id may not appear twice.
 */
const membership = [
  {
    message: 'Invalid asset collection membership parameters',
    activeSession: true,
    fields: { collectionId: id(240), assetIds: distinctIds(commandLimits.libraryMembers) },
  },
] as const;
/**
 * Serves both axes, with the same bound on either side of zero. A position needs exactly `x` and
 * `y`; a further `z` is refused.
 */
const coordinate = number(-commandLimits.coordinate, commandLimits.coordinate);

export const materialLibraryCommandRules: CommandRules = {
  'material.library.project': [{ message: projection, activeSession: true, fields: { versionId: id(240) } }],
  'material.library.projectMany': [
    {
      message: projection,
      activeSession: true,
      fields: {
        versionIds: distinctIds(commandLimits.libraryVersions),
        position: optional(exactRecord({ x: coordinate, y: coordinate })),
      },
    },
  ],
  'material.library.delete': removal,
  'material.library.restore': removal,
  'material.library.favorite.set': [
    {
      message: 'Invalid Material Library favorite parameters',
      activeSession: true,
      fields: { ...asset, favorite: flag },
    },
  ],
  'material.library.collection.create': [
    {
      message: 'Invalid asset collection creation parameters',
      activeSession: true,
      fields: { scopeId: id(240), name: words(80) },
    },
  ],
  'material.library.collection.members.add': membership,
  'material.library.collection.members.remove': membership,
};
