/*
 * Lists, per canvas command, the checks that its parameters have to pass. Each command name leads
 * to an array of parts, and a part joins a refusal message with tests by field name; it may add
 * `whole`, which looks at several fields together. Shapes that several commands need, such as a
 * position, a list of moves or a resize range, are built once above the table and reused in it. An
 * empty array means that the table sets no parameter rules for that command.
 */
import { commandLimits } from '../../shared/contracts/command-limits.js';
import { isImageGenerationBrief } from '../../shared/contracts/image-generation-brief.js';
import {
  absent,
  anyOf,
  exactRecord,
  flag,
  id,
  ids,
  list,
  number,
  oneOf,
  optional,
  record,
  text,
  wholeNumber,
  words,
} from '../../shared/contracts/value-tests.js';
import {
  VEVAVI_ASSET_RESIZE_BOUNDS,
  VEVAVI_GROUP_RESIZE_BOUNDS,
  type VevaviResizeBounds,
} from '../../shared/vevavi/vevavi-node-geometry.js';
import type { CommandRules } from './command-rule.js';

const nodeEditing = 'Invalid Vevavi node editing parameters';
/**
 * Kept as a part of its own so that a bad position is refused with its own message, not with that
 * of the node's other fields. A command without a position passes; one that has it needs both x
 * and y.
 */
const position = {
  message: 'Invalid Vevavi node position',
  fields: { position: optional(record({ x: number(), y: number() })) },
};
/**
 * Removing and restoring share this rule, so a refused restore carries the removal message too. An
 * empty list of ids is refused.
 */
const removal = [
  { message: 'Invalid Vevavi node removal parameters', fields: { nodeIds: ids(1, commandLimits.nodes) } },
];
/**
 * Revision 0 is valid, and a move that names no revision passes.
 */
const expectedRevision = optional(wholeNumber(0));

/**
 * Returns an array, so that a group can use it alone while a node spreads it and adds `position`
 * behind it.
 */
const resize = ({ minWidth, maxWidth, minHeight, maxHeight }: VevaviResizeBounds) => [
  {
    message: 'Invalid Vevavi node dimensions',
    fields: { nodeId: id(), width: number(minWidth, maxWidth), height: number(minHeight, maxHeight) },
  },
];

const moved = number(-commandLimits.coordinate, commandLimits.coordinate);
/**
 * `fewest` is what differs between the callers: a batch move needs at least one entry, while the
 * `others` of a dropped node may be an empty list.
 */
const moves = (fewest: number) => list(record({ nodeId: id(), x: moved, y: moved }), fewest, commandLimits.nodes);
const edges = [
  {
    message: 'Invalid Vevavi edge parameters',
    fields: { relations: list(record({ source: id(), target: id() }), 1, commandLimits.relations) },
  },
];

const measured = number(24, commandLimits.measuredSize);
const pasted = number(-10_000_000, 10_000_000);
/**
 * The lowest bound is the smallest positive number, so a visible area of width 0 or -5 is refused
 * and one of 0.5 passes.
 */
const visible = number(Number.MIN_VALUE, 1_000_000);
/**
 * `type` decides which other field is needed: `point` goes with a point, `viewport` with the
 * visible bounds. A `viewport` that brings only a point matches neither record and is refused.
 */
const placement = anyOf(
  record({ type: oneOf('point'), point: record({ x: pasted, y: pasted }) }),
  record({
    type: oneOf('viewport'),
    visibleBounds: record({ x: pasted, y: pasted, width: visible, height: visible }),
  }),
);

/** Edits of the canvas that the page shows; naming its session is checked for all of them. */
export const vevaviCommandRules: CommandRules = {
  'vevavi.node.create': [
    {
      message: nodeEditing,
      fields: {
        kind: oneOf('instruction'),
        title: text(120),
        description: optional(text(4_000)),
        draft: optional(flag),
        sourceNodeIds: optional(ids(0, commandLimits.selectedNodes)),
        generation: optional(isImageGenerationBrief),
        draftApiTool: optional(
          exactRecord({ kind: oneOf('remove-background', 'expand-image'), sourceVersionId: id() }),
        ),
      },
      // The field test alone cannot decide this, since the title's rule depends on `draft`. Unless
      // `draft` is exactly true, the title must also pass the `words` test.
      whole: ({ title, draft }) => draft === true || words(120)(title),
    },
    position,
  ],
  'vevavi.node.update': [
    {
      message: nodeEditing,
      fields: { nodeId: id(), title: text(120), description: optional(text(4_000)), draft: optional(flag) },
    },
    position,
  ],
  'vevavi.node.fillText': [
    {
      message: 'Invalid text node content',
      fields: { nodeId: id(), text: words(40_000), sourceNodeIds: ids(0, commandLimits.selectedNodes) },
    },
  ],
  'vevavi.node.remove': removal,
  'vevavi.node.restore': removal,
  'vevavi.node.revision.setCurrent': [
    { message: 'Invalid Node Revision parameters', fields: { nodeId: id(), revisionId: id() } },
  ],
  'vevavi.node.regenerate': [
    { message: 'Invalid Node regeneration parameters', fields: { nodeId: id(), model: optional(words(200)) } },
  ],
  'vevavi.node.splitItems': [{ message: 'Invalid Vevavi asset splitting parameters', fields: { nodeId: id() } }],
  // It does not know the card; the runtime holds each to its own bounds.
  'vevavi.node.resize': [...resize(VEVAVI_ASSET_RESIZE_BOUNDS), position],
  'vevavi.group.resize': resize(VEVAVI_GROUP_RESIZE_BOUNDS),
  'vevavi.node.resizeMode.set': [
    { message: 'Invalid Vevavi node resize mode', fields: { nodeId: id(), mode: oneOf('preserve', 'free') } },
  ],
  'vevavi.nodes.move': [
    {
      message: 'Invalid Vevavi node batch-move parameters',
      fields: {
        expectedRevision,
        positions: moves(1),
      },
    },
  ],
  'vevavi.moveNode': [{ message: 'Invalid Vevavi node move revision', fields: { expectedRevision } }],
  'vevavi.edge.connect': edges,
  'vevavi.edge.disconnect': edges,
  'vevavi.nodeGeometry.report': [
    {
      message: 'Invalid Vevavi node geometry report',
      fields: {
        measurements: list(
          record({ nodeId: id(), geometryKey: id(128), width: measured, height: measured }),
          0,
          commandLimits.measurements,
        ),
      },
    },
  ],
  // The host draws the ids of copies itself.
  'vevavi.clipboard.copy': [
    {
      message: 'Invalid Vevavi node copy parameters',
      fields: { nodeIds: ids(1, commandLimits.nodes), clipboardId: absent },
    },
  ],
  'vevavi.clipboard.paste': [
    { message: 'Invalid Vevavi node paste parameters', fields: { clipboardId: absent, placement } },
  ],
  'vevavi.autoLayout': [],
  'vevavi.undo': [],
  'vevavi.redo': [],
  'vevavi.history.restore': [],
  'vevavi.group.create': [],
  'vevavi.group.updateMembers': [],
  'vevavi.group.dropNode': [
    { message: 'Invalid Vevavi node batch-move parameters', fields: { others: optional(moves(0)) } },
  ],
  'vevavi.group.remove': [],
  'vevavi.group.setCollapsed': [],
};
