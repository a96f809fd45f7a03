import {
  draftApiTool,
  draftImageTransform,
  draftPromptLength,
  draftShape,
  generationFields,
  generationSpec,
} from './card-data.js';
import { commandLimits } from './command-limits.js';
import { fromHost, fromPage, pass, refuse, shownSession } from './describe-command.js';
import { isImageGenerationBrief } from './image-generation-brief.js';
import { isRequestedKind } from './requested-kinds.js';
import {
  absent,
  anyOf,
  anything,
  flag,
  id,
  ids,
  kindOf,
  leftToService,
  list,
  number,
  oneOf,
  optional,
  record,
  shaped,
  text,
  wholeNumber,
  words,
} from './value-tests.js';
import type { VevaviNodeGenerationSpec, VevaviPastePlacement, VevaviViewport } from './vevavi.js';
import { VEVAVI_GROUP_RESIZE_BOUNDS, VEVAVI_TEXT_RESIZE_BOUNDS, type VevaviResizeBounds } from './vevavi-card-sizes.js';

const anyText = text();
const session = { sessionId: shownSession };
const nodeIds = ids(1, commandLimits.nodes);
const sourceNodeIds = ids(0, commandLimits.selectedNodes);
/** Services have words of their own for a place or a length that is none. */
const between = (least?: number, most?: number) => leftToService(number(least, most));
const point = record({ x: between(), y: between() });
const position = refuse('Invalid Vevavi node position', { position: optional(point) });
const expectedRevision = optional(leftToService(wholeNumber(0)));

const nodeEditing = 'Invalid Vevavi node editing parameters';
const removal = fromPage(refuse('Invalid Vevavi node removal parameters', { ...session, nodeIds }));
const resizing = ({ minWidth, maxWidth, minHeight, maxHeight }: VevaviResizeBounds) =>
  refuse('Invalid Vevavi node dimensions', {
    ...session,
    nodeId: id(),
    width: between(minWidth, maxWidth),
    height: between(minHeight, maxHeight),
  });

const moving = 'Invalid Vevavi node batch-move parameters';
const moved = between(-commandLimits.coordinate, commandLimits.coordinate);
const moves = list(record({ nodeId: id(), x: moved, y: moved }), 1, commandLimits.nodes);
const edges = fromPage(
  refuse('Invalid Vevavi edge parameters', {
    ...session,
    relations: list(record({ source: id(), target: id() }), 1, commandLimits.relations),
  }),
);

const measured = between(24, commandLimits.measuredSize);
const pointed = number(-commandLimits.farthestPoint, commandLimits.farthestPoint);
const visible = number(Number.MIN_VALUE, 1_000_000);
const partOfCanvas = record({ x: pointed, y: pointed, width: visible, height: visible });
const visibleBounds = partOfCanvas;
const placement = anyOf(
  record({ type: oneOf('point'), point: record({ x: pointed, y: pointed }) }),
  record({ type: oneOf('viewport'), visibleBounds, isForMessage: optional(flag) }),
);
const group = optional(anyOf(oneOf(null), anyText));
const dragged = list(record({ nodeId: id(), x: moved, y: moved, groupId: group }), 0, commandLimits.nodes);

/** Edits of the canvas that the page shows; naming its session is checked for all of them. */
export const canvasCommands = {
  'vevavi.node.create': fromPage(
    refuse(
      nodeEditing,
      {
        ...session,
        kind: oneOf('instruction'),
        title: text(120),
        description: optional(text(4_000)),
        draft: optional(flag),
        sourceNodeIds: optional(sourceNodeIds),
        generation: optional(isImageGenerationBrief),
        draftApiTool: optional(draftApiTool),
        draftShape: optional(draftShape),
      },
      ({ title, draft }) => draft === true || words(120)(title),
    ),
    position,
    // Stored as they come.
    pass({
      requestedKind: optional(isRequestedKind),
      draftGeneration: optional(shaped<VevaviNodeGenerationSpec>(record({ kind: generationFields.kind }))),
      draftImageTransform: optional(draftImageTransform),
    }),
  ),
  'vevavi.node.update': fromPage(
    refuse(nodeEditing, {
      ...session,
      nodeId: id(),
      title: optional(leftToService(text(120), kindOf(optional(anyText)))),
      description: optional(text(4_000)),
      draft: optional(leftToService(flag)),
    }),
    position,
    pass({
      prompt: optional(text(draftPromptLength)),
      generation: optional(generationSpec),
      sourceNodeIds: optional(sourceNodeIds),
      // Undo or redo has led there, and has its own steps for it.
      isSteppedTo: optional(flag),
    }),
  ),
  // The user has gone on from the card that they have made or written at.
  'vevavi.node.leave': fromPage(refuse(nodeEditing, { ...session, nodeId: id() })),
  'vevavi.node.fillText': fromPage(
    refuse('Invalid text node content', {
      ...session,
      nodeId: id(),
      text: words(commandLimits.cardText),
      sourceNodeIds,
      // The version that the writer has seen. Once another one has taken its place, nothing is written.
      overRevisionId: optional(id()),
    }),
  ),
  'vevavi.node.remove': removal,
  'vevavi.node.restore': removal,
  'vevavi.node.revision.setCurrent': fromPage(
    refuse('Invalid Node Revision parameters', { ...session, nodeId: id(), revisionId: id() }),
  ),
  'vevavi.node.regenerate': fromPage(
    refuse('Invalid Node regeneration parameters', { ...session, nodeId: id(), model: optional(words(200)) }),
  ),
  'vevavi.node.splitItems': fromPage(refuse('Invalid Vevavi asset splitting parameters', { ...session, nodeId: id() })),
  // The position is where the node lies now, when it was drawn larger to the left or upwards. The host does not know the
  // card; the runtime holds each to its own bounds.
  'vevavi.node.resize': fromPage(
    resizing(VEVAVI_TEXT_RESIZE_BOUNDS),
    position,
    // The user wants to read what the card was too low for.
    pass({ showsAllText: optional(flag) }),
  ),
  'vevavi.group.resize': fromPage(resizing(VEVAVI_GROUP_RESIZE_BOUNDS)),
  'vevavi.node.resizeMode.set': fromPage(
    refuse('Invalid Vevavi node resize mode', { ...session, nodeId: id(), mode: oneOf('preserve', 'free') }),
  ),
  'vevavi.nodes.move': fromPage(
    // Undo puts cards back to where they were taken, also when somebody else has moved them while the user held them.
    refuse(moving, { ...session, positions: moves, takenFrom: optional(moves), expectedRevision }),
  ),
  'vevavi.moveNode': fromPage(
    refuse('Invalid Vevavi node move revision', { ...session, expectedRevision }),
    pass({ nodeId: anyText, position: point }),
  ),
  'vevavi.nodeGeometry.report': fromPage(
    refuse('Invalid Vevavi node geometry report', {
      ...session,
      measurements: list(
        record({ nodeId: id(), geometryKey: id(128), width: measured, height: measured }),
        0,
        commandLimits.measurements,
      ),
    }),
  ),
  'vevavi.sight.report': fromPage(
    refuse('Invalid Vevavi sight report', {
      ...session,
      visibleBounds,
      zoom: number(0.05, 3),
      stage: optional(record({ bounds: partOfCanvas, bars: list(partOfCanvas, 0, 4) })),
      hand: optional(partOfCanvas),
    }),
  ),
  'vevavi.viewport.persist': fromHost({ ...session, viewport: shaped<VevaviViewport>(anything) }),
  'vevavi.edge.connect': edges,
  'vevavi.edge.disconnect': edges,
  // All cards where none are named.
  'vevavi.autoLayout': fromPage(pass({ ...session, nodeIds: optional(nodeIds) })),
  'vevavi.undo': fromPage(pass(session)),
  'vevavi.redo': fromPage(pass(session)),
  'vevavi.history.restore': fromPage(
    pass({ ...session, revisionId: anyText, direction: leftToService(oneOf('undo', 'redo'), anyText) }),
  ),

  'vevavi.group.create': fromPage(
    pass({ ...session, title: anyText, nodeIds: list(anyText), position: optional(point) }),
  ),
  'vevavi.group.updateMembers': fromPage(
    pass({ ...session, assignments: list(record({ nodeId: anyText, groupId: group })) }),
  ),
  // The others were dragged along. They keep their groups, unless another one is named, or none (null).
  'vevavi.group.dropNode': fromPage(
    refuse(moving, { ...session, others: optional(dragged) }),
    pass({ nodeId: anyText, position: point, groupId: group }),
  ),
  'vevavi.group.remove': fromPage(pass({ ...session, groupIds: list(anyText) })),
  'vevavi.group.setCollapsed': fromPage(pass({ ...session, groupId: anyText, collapsed: flag })),

  // The host draws the ids of copies itself.
  'vevavi.clipboard.copy': fromPage(
    refuse('Invalid Vevavi node copy parameters', { ...session, nodeIds, clipboardId: absent }),
  ),
  'vevavi.clipboard.paste': fromPage(
    refuse('Invalid Vevavi node paste parameters', { ...session, clipboardId: absent, placement }),
  ),
  'vevavi.fragment.copy': fromHost({ ...session, nodeIds: list(anyText), clipboardId: anyText }),
  'vevavi.fragment.paste': fromHost({
    ...session,
    clipboardId: anyText,
    placement: optional(shaped<VevaviPastePlacement>(anything)),
  }),
  'vevavi.transfer.import': fromHost({ ...session, document: anything }),
  'artifact.version.restore': fromPage(
    pass({ sessionId: anyText, familyId: anyText, version: leftToService(number()) }),
  ),
} as const;
