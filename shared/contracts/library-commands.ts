/*
 * Describes the commands of the material library and of files from outside, as a table from
 * command name to field tests. The runtime's whole command table spreads this one in and derives
 * the command types from it, so a changed test here changes the type as well. Commands for pages
 * pair their tests with the words of a refusal, while those for the host give tests alone.
 */
import type { LocalAssetImport } from './assets.js';
import { commandLimits } from './command-limits.js';
import { fromHost, fromPage, refuse, shownSession } from './describe-command.js';
import {
  anything,
  distinctIds,
  exactRecord,
  flag,
  id,
  leftToService,
  list,
  membersOf,
  number,
  oneOf,
  optional,
  record,
  text,
  words,
} from './value-tests.js';

const anyText = text();
const projection = 'Invalid Material Library projection parameters';
/**
 * Spread into the favorite command too, so a field added here is asked of removal, restoring and
 * favorites alike.
 */
const asset = { sessionId: shownSession, scopeId: id(240), assetId: id(240) };
const removal = fromPage(refuse('Invalid Material Library removal parameters', asset));
/**
 * Adding and removing share this one description. The list needs at least one id and no id twice:
 * two equal ids make a set of size 1 against a length of 2, and the test fails.
 */
const membership = fromPage(
  refuse('Invalid asset collection membership parameters', {
    sessionId: shownSession,
    collectionId: id(240),
    assetIds: distinctIds(commandLimits.libraryMembers),
  }),
);
/**
 * The range stays in the test itself, but its `kind` accepts anything, so a check that asks for
 * the kind alone lets a coordinate beyond the limit through.
 */
const coordinate = leftToService(number(-commandLimits.coordinate, commandLimits.coordinate));

/** The material library, and files from outside. */
export const libraryCommands = {
  'material.library.project': fromPage(refuse(projection, { sessionId: shownSession, versionId: id(240) })),
  'material.library.projectMany': fromPage(
    refuse(projection, {
      sessionId: shownSession,
      versionIds: distinctIds(commandLimits.libraryVersions),
      position: optional(exactRecord({ x: coordinate, y: coordinate })),
    }),
  ),
  'material.library.delete': removal,
  'material.library.restore': removal,
  'material.library.recover': fromHost({ sessionId: anyText, damagedDatabase: anyText }),
  'material.library.favorite.set': fromPage(
    refuse('Invalid Material Library favorite parameters', { ...asset, favorite: flag }),
  ),
  'material.library.collection.create': fromPage(
    refuse('Invalid asset collection creation parameters', {
      sessionId: shownSession,
      scopeId: id(240),
      name: words(80),
    }),
  ),
  'material.library.collection.members.add': membership,
  'material.library.collection.members.remove': membership,
  'asset.addMany': fromHost({
    sessionId: anyText,
    assets: list(
      membersOf<LocalAssetImport>({
        id: anyText,
        name: anyText,
        kind: anyText,
        localPath: anyText,
        size: number(),
        width: anything,
        height: anything,
        contentHash: anything,
      }),
    ),
    destination: optional(oneOf('vevavi', 'library')),
    sourceNodeIds: optional(list(anyText)),
    position: optional(record({ x: coordinate, y: coordinate })),
    isMask: optional(flag),
    // The user looks at their message: nothing on the canvas is covered, nor does it move.
    isForMessage: optional(flag),
  }),
} as const;
