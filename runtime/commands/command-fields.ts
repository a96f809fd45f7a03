/*
 * Declares, for each listed runtime command, which test every field has to pass, and builds the
 * exported check from that table. Small field sets that several commands share stand first and are
 * spread into the entries, and tests for nested values are composed from the imported ones. The
 * table is typed against the command contract, so the two are compared when the code is compiled,
 * while the check itself works on the values that arrive at run time.
 */
import type { RuntimeCommandOf, RuntimeCommandType } from '../../shared/contracts/runtime-commands.js';
import {
  anything,
  createFieldCheck,
  flag,
  listOf,
  number,
  oneOf,
  optional,
  record,
  type TestsOf,
  text,
} from './field-tests.js';

/**
 * Leaves out `type`, since that is the key under which a command's tests are found and not a field
 * to be tested.
 */
type CommandFields<Type extends RuntimeCommandType> = TestsOf<Omit<RuntimeCommandOf<Type>, 'type'>>;

/** A service that has words of its own for a bad number, such as a place that is none, shall say them. */
const measure = anything;

/**
 * The sets from here on are shared by reference or by spread, so a field added to one is at once
 * asked of all commands that use it. Adding one here would reach nearly the whole table.
 */
const session = { sessionId: text };
const vevavi = { vevaviId: text };
const node = { sessionId: text, nodeId: text };
/**
 * Takes a list where `node` takes a single id. The two have different field names, so a command
 * that sends `nodeId` cannot use this set.
 */
const nodes = { sessionId: text, nodeIds: listOf(text) };
const group = { sessionId: text, groupId: text };
/**
 * The coordinates are left to the service, so a position with a bad number passes here and is
 * refused, if at all, further on.
 */
const point = record({ x: measure, y: measure });
/**
 * A plain set and not a `record`, because it is spread both into the resize commands and into the
 * record of each measurement.
 */
const size = { width: measure, height: measure };
/**
 * Serves the positions of a move and also the optional `others` of a node dropped on a group, so
 * both take the same shape.
 */
const moves = listOf(record({ nodeId: text, x: measure, y: measure }));
/**
 * Named like the field it tests, so that connect and disconnect can take it in shorthand. Renaming
 * it means spelling out the field in both.
 */
const relations = listOf(record({ source: text, target: text }));
/**
 * One asset within a scope, as the favorite, delete and restore commands address it. The
 * collection commands name several assets and have their own set.
 */
const libraryEntry = { sessionId: text, scopeId: text, assetId: text };
const collectionMembers = { sessionId: text, collectionId: text, assetIds: listOf(text) };
/**
 * What `agent.run` and `agent.command` have in common; they add `prompt` or `command` to it.
 * `agent.input` speaks to an existing run and does not use this set, so a field added here does
 * not reach it. Within `nodeWork` only `displayPrompt` is optional: work that names a target must
 * also bring its action and its list of references.
 */
const agentWork = {
  ...session,
  model: optional(text),
  thinkingLevel: optional(text),
  selectedNodeIds: optional(listOf(text)),
  nodeWork: optional(
    record({
      targetNodeId: text,
      action: oneOf('fill', 'revise', 'replace'),
      displayPrompt: optional(text),
      references: listOf(record({ token: text, nodeId: text })),
    }),
  ),
};

/**
 * The keys are optional, so a new command without an entry still compiles and has to be added by
 * hand. A misspelled command name does not compile, but TypeScript reports no surplus field that
 * comes in through a spread. Similar fields can differ on purpose in strictness:
 * `expectedRevision` must be a number for an approval, while for a move it is a `measure` that the
 * service judges. The table has to stay above the exported check, which reads it while the module
 * loads.
 */
const fieldsOfCommands: { readonly [Type in RuntimeCommandType]?: CommandFields<Type> } = {
  'app.locale.set': { locale: text },
  'music.track.use': { ...session, trackId: text, targetNodeId: optional(text), sourceNodeIds: optional(listOf(text)) },
  'skill.create': { ...session, name: text, description: text, instructions: text },
  'skill.package.check': session,
  'skill.package.update': session,

  'project.create': { name: text, folder: optional(record({ path: text, name: text })) },
  'project.rename': { projectId: text, name: text },
  'project.delete': { projectId: text },
  'vevavi.create': { projectId: optional(text), title: optional(text) },
  'vevavi.rename': { ...vevavi, title: text },
  'vevavi.setPinned': { ...vevavi, pinned: flag },
  'vevavi.archive': vevavi,
  'vevavi.restore': vevavi,
  'vevavi.delete': { ...vevavi, deleteWorkspaceDirectory: anything },
  'vevavi.setActive': vevavi,

  'session.create': { ...vevavi, title: optional(text), model: optional(text), agentDefinitionId: optional(text) },
  'session.setActive': session,
  'session.model.set': { ...session, model: text, thinkingLevel: optional(text) },

  'session.approvalMode.set': { ...session, mode: text },
  'agent.run': { ...agentWork, prompt: text, workspaceContext: optional(record({ type: text })) },
  'agent.command': { ...agentWork, command: text, workspaceContext: optional(record({ type: text })) },
  'agent.input': {
    ...session,
    runId: text,
    content: text,
    selectedNodeIds: optional(listOf(text)),
    workspaceContext: optional(record({ type: text })),
  },
  'agent.resume': { ...session, runId: text },
  'agent.cancel': { ...session, runId: text },
  'approval.respond': {
    ...session,
    runId: text,
    approvalId: text,
    expectedRevision: number,
    decision: oneOf('deny', 'allow_once', 'allow_session'),
    interactionResponse: optional(record({ source: oneOf('form', 'message'), values: record({}) })),
  },

  'shell.run': {
    ...session,
    command: text,
    cwdId: optional(text),
    access: optional(oneOf('read', 'write')),
    timeoutMs: optional(number),
  },
  'shell.cancel': { ...session, runId: text },

  'material.library.project': { ...session, versionId: text },
  'material.library.projectMany': { ...session, versionIds: listOf(text), position: optional(point) },
  'material.library.favorite.set': { ...libraryEntry, favorite: flag },
  'material.library.collection.create': { ...session, scopeId: text, name: text },
  'material.library.collection.members.add': collectionMembers,
  'material.library.collection.members.remove': collectionMembers,
  'material.library.delete': libraryEntry,
  'material.library.restore': libraryEntry,
  'asset.addMany': {
    ...session,
    assets: listOf(record({ id: text, name: text, kind: text, localPath: text, size: number })),
    destination: optional(oneOf('vevavi', 'library')),
    sourceNodeIds: optional(listOf(text)),
    position: optional(point),
  },

  'vevavi.node.create': {
    ...session,
    kind: oneOf('instruction'),
    title: text,
    description: optional(text),
    draft: optional(flag),
    sourceNodeIds: optional(listOf(text)),
    position: optional(point),
    generation: optional(record({ kind: text, aspectRatio: text, branchCount: number })),
    // The host leaves these alone, and they are stored as they come.
    requestedKind: optional(oneOf('text', 'image', 'audio', 'video', 'html')),
    draftGeneration: optional(record({ kind: oneOf('text', 'image', 'video') })),
    draftImageTransform: optional(
      record({ mode: oneOf('resize', 'crop', 'split', 'upscale', 'orient'), sourceVersionId: text }),
    ),
    draftApiTool: optional(record({ kind: oneOf('remove-background', 'expand-image'), sourceVersionId: text })),
  },
  'vevavi.node.update': { ...node, title: optional(text), description: optional(text) },
  'vevavi.node.fillText': { ...node, text, sourceNodeIds: listOf(text) },
  'vevavi.node.remove': nodes,
  'vevavi.node.restore': nodes,
  'vevavi.node.revision.setCurrent': { ...node, revisionId: text },
  'vevavi.node.regenerate': { ...node, model: optional(text) },
  'vevavi.node.splitItems': node,
  'vevavi.node.resize': { ...node, ...size, position: optional(point) },
  'vevavi.group.resize': { ...node, ...size },
  'vevavi.node.resizeMode.set': { ...node, mode: oneOf('preserve', 'free') },
  'vevavi.nodes.move': {
    ...session,
    positions: moves,
    expectedRevision: measure,
  },
  'vevavi.moveNode': { ...node, position: point, expectedRevision: measure },
  'vevavi.nodeGeometry.report': {
    ...session,
    measurements: listOf(record({ nodeId: text, geometryKey: text, ...size })),
  },
  'vevavi.viewport.persist': { ...session, viewport: anything },
  'vevavi.edge.connect': { ...session, relations },
  'vevavi.edge.disconnect': { ...session, relations },
  'vevavi.autoLayout': session,
  'vevavi.undo': session,
  'vevavi.redo': session,
  'vevavi.history.restore': { ...session, revisionId: text, direction: text },
  'vevavi.group.create': { ...nodes, title: text, position: optional(point) },
  'vevavi.group.updateMembers': {
    ...session,
    assignments: listOf(record({ nodeId: text, groupId: optional(textOrNull) })),
  },
  'vevavi.group.dropNode': { ...node, position: point, groupId: optional(textOrNull), others: optional(moves) },
  'vevavi.group.remove': { ...session, groupIds: listOf(text) },
  'vevavi.group.setCollapsed': { ...group, collapsed: flag },
  'vevavi.fragment.copy': { ...nodes, clipboardId: text },
  'vevavi.fragment.paste': { ...session, clipboardId: text, placement: anything },
  'vevavi.transfer.import': { ...session, document: anything },
  'artifact.version.restore': { ...session, familyId: text, version: measure },
};

/**
 * Before a command touches anything. The host passes on what it has no rule for, and a service that gets no text where it
 * expects one may have written half of its change by then.
 */
export const checkCommandFields = createFieldCheck('command', fieldsOfCommands);

/**
 * The table above uses this function while the module loads. That works because a function
 * declaration is hoisted; as a `const` down here it would throw a ReferenceError at import.
 */
function textOrNull(value: unknown): boolean {
  // Null passes at once, and any other value is left to `text`. Both uses wrap this in `optional`,
  // so a `groupId` may be a text, null or left out, and a service can tell null from a missing
  // field.
  return value === null || text(value);
}
