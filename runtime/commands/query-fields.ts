/*
 * Pairs every type of runtime query with the tests its fields must pass, and turns the table into
 * a single check. Groups of fields that several queries share are spread into their entries. A
 * query type added to the contract does not compile until it has an entry here.
 */
import type { RuntimeQuery } from '../../shared/contracts/runtime-queries.js';
import {
  anything,
  createFieldCheck,
  flag,
  listOf,
  number,
  optional,
  record,
  type TestsOf,
  text,
} from './field-tests.js';

/**
 * The type is left out because it selects the entry and so needs no test there.
 */
type QueryFields<Type extends RuntimeQuery['type']> = TestsOf<Omit<Extract<RuntimeQuery, { type: Type }>, 'type'>>;

const project = { projectId: text };
const session = { sessionId: text };
const page = { cursor: optional(number), limit: optional(number), query: optional(text), kind: optional(text) };

/**
 * The single and the many form share these tests, so a question cannot pass in one and fail in the
 * other.
 */
const artifactAccess = { ...session, itemId: text, assetRef: anything };

const fieldsOfQueries: { readonly [Type in RuntimeQuery['type']]: QueryFields<Type> } = {
  'runtime.migration.report': {},
  'project.deletion.inspect': project,
  'project.folder.resolve': project,
  'artifact.library.list': { ...session, ...page, location: optional(text) },
  'artifact.family.get': { ...session, familyId: text },
  'artifact.access.resolve': artifactAccess,
  'artifact.access.resolveMany': { questions: listOf(record(artifactAccess)) },
  'material.library.list': {
    ...session,
    ...page,
    scopeId: optional(text),
    orientation: optional(text),
    usage: optional(text),
    favoriteOnly: optional(flag),
    collectionId: optional(text),
    sort: optional(text),
  },
  'material.library.access.resolve': { ...session, versionId: text },
  'vevavi.clipboard.files.resolve': { ...session, clipboardId: text },
  'vevavi.node.file.resolve': { ...session, nodeId: text },
  'vevavi.transfer.export': session,
  'workspace.capabilities.get': session,
};

/** Some of the queries are records that a page has written. */
export const checkQueryFields = createFieldCheck('query', fieldsOfQueries);
