/*
 * Answers read-only questions of the host by looking up one function per query type in a table
 * built once for each handler. A query passes three steps: its type is looked up, its fields are
 * checked, and the matching function hands them to a service. The table's type ties each question
 * to the shape of its answer, while the handler itself promises only `unknown`, since the type is
 * known only when a query arrives.
 */
import type {
  RuntimeMigrationReport,
  RuntimeQuery,
  RuntimeQueryAnswers,
} from '../../shared/contracts/runtime-queries.js';
import type { WorkspaceCapabilities } from '../../shared/contracts/workspace.js';
import type { Services } from '../store/store-services.js';
import { checkQueryFields } from './check-fields.js';

export type HandleQuery = (query: RuntimeQuery) => Promise<unknown>;

export interface RuntimeQueryHandlerDependencies {
  migrationReport: RuntimeMigrationReport;
  workspaceCapabilities(sessionId: string): WorkspaceCapabilities;
  services: Services<
    | 'projectDeletion'
    | 'projectWorkspaceQueries'
    | 'artifactLibraryQueries'
    | 'runtimeAssetAccess'
    | 'vevaviClipboard'
    | 'vevaviTransfers'
    | 'materialLibraryQueries'
    | 'materialLibrary'
  >;
}

/**
 * A query type that is added to the union without an entry here fails to compile, and so does an
 * entry whose answer has the wrong shape.
 */
type QueryAnswers = {
  readonly [Type in RuntimeQuery['type']]: (query: Extract<RuntimeQuery, { type: Type }>) => RuntimeQueryAnswers[Type];
};

/** What the host asks. Most of the answers name places on this machine, which the host keeps from pages. */
export function createRuntimeQueryHandler(dependencies: RuntimeQueryHandlerDependencies): HandleQuery {
  const { migrationReport, workspaceCapabilities, services } = dependencies;
  // The two library lists take `type` and `sessionId` out, so that only real options reach the
  // service. Entries may answer directly or with a promise.
  const answers: QueryAnswers = {
    'runtime.migration.report': () => migrationReport,
    'project.deletion.inspect': ({ projectId }) => services.projectDeletion.inspect(projectId),
    'project.folder.resolve': ({ projectId }) => services.projectWorkspaceQueries.getByProjectId(projectId),
    'artifact.library.list': ({ type, sessionId, ...options }) =>
      services.artifactLibraryQueries.listFamilies(sessionId, options),
    'artifact.family.get': ({ sessionId, familyId }) => services.artifactLibraryQueries.getFamily(sessionId, familyId),
    'artifact.access.resolve': ({ sessionId, itemId, assetRef }) =>
      services.runtimeAssetAccess.resolveArtifactAccess(sessionId, itemId, assetRef),
    'artifact.access.resolveMany': ({ questions }) => services.runtimeAssetAccess.findArtifactAccesses(questions),
    'vevavi.clipboard.files.resolve': ({ sessionId, clipboardId }) =>
      services.vevaviClipboard.resolveFiles(sessionId, clipboardId),
    'vevavi.node.file.resolve': ({ sessionId, nodeId }) => services.vevaviClipboard.resolveNodeFile(sessionId, nodeId),
    'vevavi.transfer.export': ({ sessionId }) => services.vevaviTransfers.exportDocument(sessionId),
    'material.library.list': ({ type, sessionId, ...options }) =>
      services.materialLibraryQueries.list(sessionId, options),
    'material.library.access.resolve': ({ sessionId, versionId }) =>
      services.materialLibrary.resolveAccess(sessionId, versionId),
    'workspace.capabilities.get': ({ sessionId }) => workspaceCapabilities(sessionId),
  };
  // A map finds only the entries listed above. Looking up the plain object would also find
  // inherited names, so a type such as `toString` would pass for a known query. The cast is needed
  // because each entry accepts only its own query.
  const answerOf = new Map(Object.entries(answers) as [string, (query: RuntimeQuery) => unknown][]);
  return async (query) => {
    const answer = answerOf.get(query.type);
    if (!answer) throw new Error(`Agent Runtime does not support query: ${query.type}`);
    // The check comes after the lookup, so an unknown type is reported as unsupported and not as a
    // query with bad fields, and before the call, so no service sees fields that fail it.
    checkQueryFields(query);
    // Inside the async function, an error thrown at once by a service also reaches the caller as a
    // rejection.
    return answer(query);
  };
}
