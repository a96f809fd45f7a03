/*
 * Maps each command for talking to the agent, answering its approval questions and running shell
 * commands to the tests that its parameters have to meet. An entry hands `fromPage` up to two
 * groups: `refuse` pairs its tests with an error message, `pass` takes tests without one. The
 * tests above the table are shared, so a change to one of them reaches several commands at once.
 */
import type { InteractionResponse, MaterialLibraryWorkspaceContext } from './agent-execution.js';
import { generationFields } from './card-data.js';
import { thinkingLevel } from './catalog-commands.js';
import { commandLimits } from './command-limits.js';
import { fromPage, pass, refuse, shownSession } from './describe-command.js';
import { isRequestedKind } from './requested-kinds.js';
import {
  anything,
  id,
  ids,
  list,
  matching,
  membersOf,
  oneOf,
  optional,
  record,
  text,
  type ValueOf,
  wholeNumber,
  words,
} from './value-tests.js';

const anyText = text();
/**
 * Resuming, retrying and cancelling share this pair under `pass`. `approval.respond` and
 * `shell.cancel` test the same two names on their own, so a change here does not reach them.
 */
const run = { sessionId: anyText, runId: anyText };
/**
 * One limit for the `prompt`, `command` and `content` of the three agent commands that carry a
 * message.
 */
const message = words(commandLimits.messageLength);
/**
 * Of the members, `type` alone has a real test, and that is for text, not for 'material_library'.
 * The others are taken as they come, so a handler cannot lean on this table for the shape of
 * `selectedItems` or `collections`.
 */
const workspaceContext = optional(
  membersOf<MaterialLibraryWorkspaceContext>({
    type: anyText,
    activeScope: anything,
    activeCollection: anything,
    view: anything,
    collections: anything,
    selectedItems: anything,
    selectedCount: anything,
    visibleItems: anything,
    hasMore: anything,
  }),
);

/** What the agent is to do with one card. */
const nodeWork = record({
  targetNodeId: id(),
  action: oneOf('fill', 'revise', 'replace'),
  requestedKind: optional(isRequestedKind),
  // "[引用1]" is how earlier versions cited a card.
  references: list(record({ token: matching(/^\[(?:\^|引用)\d+\]$/), nodeId: id() }), 0, commandLimits.selectedNodes),
  generation: optional(record(generationFields)),
  displayPrompt: optional(anyText),
});
/**
 * Derived from the test above, so a field changed there changes here too. A reference that passes
 * is, for instance, the token "[^2]" together with the id of its card.
 */
export type VevaviNodeWork = ValueOf<typeof nodeWork>;

/**
 * Spread into the `refuse` group of `agent.run` and of `agent.command`, so a wrong value is
 * reported with the message of that command. `agent.input` does not take these: it has its own
 * `selectedNodeIds`, without the limit on their number.
 */
const requestOptions = {
  thinkingLevel,
  selectedNodeIds: optional(ids(0, commandLimits.selectedNodes)),
  nodeWork: optional(nodeWork),
};

/** The user has pressed "Start" where it says that this uses points, so nobody asks them again. */
const generationMode = optional(oneOf('automatic'));

/** What a person asks of the agent and allows it, and commands for the shell. */
export const agentCommands = {
  'agent.run': fromPage(
    refuse('Invalid Agent request parameters', {
      sessionId: shownSession,
      prompt: message,
      generationMode,
      ...requestOptions,
    }),
    pass({ model: optional(anyText), workspaceContext }),
  ),
  'agent.command': fromPage(
    refuse('Invalid Agent Session command parameters', {
      sessionId: shownSession,
      command: message,
      model: optional(words(200)),
      ...requestOptions,
    }),
    pass({ workspaceContext }),
  ),
  'agent.input': fromPage(
    refuse('Invalid Agent follow-up input parameters', {
      sessionId: shownSession,
      runId: id(128),
      content: message,
      generationMode,
    }),
    pass({ selectedNodeIds: optional(list(anyText)), workspaceContext }),
  ),
  'agent.resume': fromPage(pass(run)),
  'agent.retry': fromPage(pass(run)),
  'agent.cancel': fromPage(pass(run)),
  'approval.respond': fromPage(
    refuse('Invalid approval response parameters', {
      sessionId: id(),
      runId: id(),
      approvalId: matching(/^[\da-f]{64}$/),
      expectedRevision: wholeNumber(1),
      decision: oneOf('deny', 'allow_once', 'allow_session'),
    }),
    pass({
      interactionResponse: optional(
        membersOf<InteractionResponse>({
          source: oneOf('form', 'message'),
          values: record({}),
          message: anything,
          executionMode: anything,
        }),
      ),
    }),
  ),
  'shell.run': fromPage(
    refuse('Invalid Shell command parameters', {
      sessionId: shownSession,
      command: words(12_000),
      cwdId: optional(text(128)),
      access: optional(oneOf('read', 'write')),
      timeoutMs: optional(wholeNumber(1_000, 120_000)),
    }),
  ),
  'shell.cancel': fromPage(
    refuse('Invalid Shell cancellation parameters', { sessionId: shownSession, runId: text(128) }),
  ),
} as const;
