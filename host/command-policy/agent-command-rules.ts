/*
 * Sets the limits for commands that start, steer or stop the work of the agent and the shell, and
 * for answers to approvals. The rules are plain data: a command type leads to a list of steps, and
 * a step holds a message and a test for each field. Running a prompt and running a command share
 * their optional fields, so a change to those affects both. An empty list lets the type be sent
 * without further checks from this table.
 */
import { commandLimits } from '../../shared/contracts/command-limits.js';
import {
  id,
  ids,
  list,
  matching,
  oneOf,
  optional,
  record,
  text,
  wholeNumber,
  words,
} from '../../shared/contracts/value-tests.js';
import { aspectRatio, type CommandRules, thinkingLevel } from './command-rule.js';

/**
 * `references` must be there even when empty. `generation` is narrower than `requestedKind`: audio
 * and html can be requested, but cannot be the kind of a generation.
 */
const nodeWork = record({
  targetNodeId: id(),
  action: oneOf('fill', 'revise', 'replace'),
  requestedKind: optional(oneOf('text', 'image', 'audio', 'video', 'html')),
  // "[引用1]" is how earlier versions cited a card.
  references: list(record({ token: matching(/^\[(?:\^|引用)\d+\]$/), nodeId: id() }), 0, commandLimits.selectedNodes),
  generation: optional(
    record({
      kind: oneOf('text', 'image', 'video'),
      model: optional(words(200)),
      aspectRatio: optional(aspectRatio),
      resolution: optional(oneOf('1K', '2K', '4K', '720p', '1080p')),
      durationSeconds: optional(wholeNumber(1, 120)),
    }),
  ),
});

/**
 * Spread into `agent.run` and `agent.command`. An empty selection passes, as the lower bound is 0.
 */
const requestOptions = {
  thinkingLevel: optional(thinkingLevel),
  selectedNodeIds: optional(ids(0, commandLimits.selectedNodes)),
  nodeWork: optional(nodeWork),
};

/** What a person asks of the agent and allows it, and commands for the shell. */
export const agentCommandRules: CommandRules = {
  'agent.run': [
    {
      message: 'Invalid Agent request parameters',
      activeSession: true,
      fields: { prompt: words(commandLimits.messageLength), ...requestOptions },
    },
  ],
  'agent.command': [
    {
      message: 'Invalid Agent Session command parameters',
      activeSession: true,
      fields: { command: words(commandLimits.messageLength), model: optional(words(200)), ...requestOptions },
    },
  ],
  'agent.input': [
    {
      message: 'Invalid Agent follow-up input parameters',
      activeSession: true,
      fields: { runId: id(128), content: words(commandLimits.messageLength) },
    },
  ],
  'agent.resume': [],
  'agent.cancel': [],
  'approval.respond': [
    {
      message: 'Invalid approval response parameters',
      fields: {
        sessionId: id(),
        runId: id(),
        approvalId: matching(/^[\da-f]{64}$/),
        expectedRevision: wholeNumber(1),
        decision: oneOf('deny', 'allow_once', 'allow_session'),
      },
    },
  ],
  'shell.run': [
    {
      message: 'Invalid Shell command parameters',
      activeSession: true,
      fields: {
        command: words(12_000),
        cwdId: optional(text(128)),
        access: optional(oneOf('read', 'write')),
        timeoutMs: optional(wholeNumber(1_000, 120_000)),
      },
    },
  ],
  'shell.cancel': [
    { message: 'Invalid Shell cancellation parameters', activeSession: true, fields: { runId: text(128) } },
  ],
};
