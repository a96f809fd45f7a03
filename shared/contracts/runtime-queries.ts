/*
 * Describes the questions that the runtime answers, as a table from query name to field tests,
 * beside an interface that gives each query its answer. The query type is derived from the table,
 * so tests and types cannot drift apart. The table must also have exactly the keys of the answers:
 * a query added on one side alone does not compile.
 */
import type { MigrationReport } from '../compatibility/migration.js';
import { mediaKinds } from '../files/media-formats.js';
import {
  type ArtifactFamilyDetail,
  type ArtifactFamilyPage,
  type AssetAccessDescriptor,
  type AssetRef,
  libraryChoices,
  type MaterialLibraryPage,
} from './assets.js';
import {
  anything,
  type FieldTests,
  flag,
  leftToService,
  list,
  number,
  oneOf,
  optional,
  record,
  shaped,
  text,
  type ValuesOf,
} from './value-tests.js';
import type { VevaviClipboardFileSet, VevaviNodeFileLocation, VevaviTransferDocument } from './vevavi.js';
import type { ProjectFolder, WorkspaceCapabilities } from './workspace.js';

/**
 * Has no limit of length, and an empty text passes too.
 */
const anyText = text();
const project = { projectId: anyText };
const session = { sessionId: anyText };
/**
 * Shared by both lists. Cursor and limit may be negative or fractional, but NaN and the infinities
 * fail, since the range ends at the largest finite numbers. For `kind`, the type names the media
 * kinds, while the test's own `kind` takes any text, so an unknown word can get through to the
 * service.
 */
const page = {
  ...session,
  cursor: optional(number()),
  limit: optional(number()),
  query: optional(anyText),
  kind: optional(leftToService(oneOf(...mediaKinds), anyText)),
};
/**
 * The reference is typed as an `AssetRef` but accepted unseen, even when it is absent. Whoever
 * resolves it cannot rely on its shape.
 */
const artifactAccess = { ...session, itemId: anyText, assetRef: shaped<AssetRef>(anything) };

/** One file on a canvas, as a session asks for it. */
export type ArtifactAccessQuestion = ValuesOf<typeof artifactAccess>;

/** Everything that the runtime can be asked. */
export const runtimeQueries = {
  'runtime.migration.report': {},
  'project.deletion.inspect': project,
  'project.folder.resolve': project,
  'artifact.library.list': {
    ...page,
    location: optional(leftToService(oneOf('on_vevavi', 'off_vevavi'), anyText)),
  },
  'artifact.family.get': { ...session, familyId: anyText },
  'artifact.access.resolve': artifactAccess,
  'artifact.access.resolveMany': { questions: shaped<readonly ArtifactAccessQuestion[]>(list(record(artifactAccess))) },
  'material.library.list': {
    ...page,
    scopeId: optional(anyText),
    orientation: optional(leftToService(oneOf(...libraryChoices.orientation), anyText)),
    usage: optional(leftToService(oneOf(...libraryChoices.usage), anyText)),
    favoriteOnly: optional(flag),
    collectionId: optional(anyText),
    sort: optional(leftToService(oneOf(...libraryChoices.sort), anyText)),
  },
  'material.library.access.resolve': { ...session, versionId: anyText },
  'vevavi.clipboard.files.resolve': { ...session, clipboardId: anyText },
  'vevavi.node.file.resolve': { ...session, nodeId: anyText },
  'vevavi.transfer.export': session,
  'workspace.capabilities.get': session,
} as const satisfies { readonly [Type in keyof RuntimeQueryAnswers]: FieldTests };

/**
 * Builds one variant for each key, with the key as its `type`. A query with no fields, such as the
 * migration report, becomes a record of `type` alone.
 */
export type RuntimeQuery = {
  [Type in keyof typeof runtimeQueries]: { type: Type } & ValuesOf<(typeof runtimeQueries)[Type]>;
}[keyof typeof runtimeQueries];

export type RuntimeMigrationReport = { resource: 'workspace-db' } & MigrationReport;

/**
 * Adding a query means adding its answer here and its field tests in the table above.
 */
export interface RuntimeQueryAnswers {
  'runtime.migration.report': RuntimeMigrationReport;
  'project.deletion.inspect': { projectId: string; projectName: string; directory?: string; sessionIds: string[] };
  'project.folder.resolve': { id: string; name: string; folder?: ProjectFolder };
  'artifact.library.list': ArtifactFamilyPage;
  'artifact.family.get': ArtifactFamilyDetail;
  'artifact.access.resolve': AssetAccessDescriptor;
  /** One answer for each question, in order; nothing where the file cannot be had. Asked for alone, it says why. */
  'artifact.access.resolveMany': (AssetAccessDescriptor | undefined)[];
  'material.library.list': MaterialLibraryPage;
  'material.library.access.resolve': AssetAccessDescriptor;
  'vevavi.clipboard.files.resolve': VevaviClipboardFileSet;
  'vevavi.node.file.resolve': VevaviNodeFileLocation;
  'vevavi.transfer.export': VevaviTransferDocument;
  'workspace.capabilities.get': WorkspaceCapabilities;
}
