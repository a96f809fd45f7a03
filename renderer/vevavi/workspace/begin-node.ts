import { writeAhead } from '../../app/ui/write-ahead.js';
import { openNode } from '../artifact/artifact-actions.js';
import { unsavedTexts } from '../context/unsaved-texts.js';
import type { VevaviContext } from '../context/vevavi-context.js';
import { writeInBar } from '../direct-generation/use-bar-prompt.js';
import { appearance } from '../flow/fit-cards.js';
import { promptElement } from '../flow/stage-elements.js';
import { createNode } from '../navigation/node-navigation.js';
import type { NodeTypeKind } from '../navigation/vevavi-node-type-menu.js';
import { nodeElement } from '../rules/node-element.js';

/** The kind whose card is on the way. To ask for the same once more is the second half of a double click. */
let begunKind: NodeTypeKind | undefined;

/**
 * Makes the card that a menu asks for, and goes on where the user fills it: a text in its editor, pictures and films in the
 * prompt at the card. What was typed since the choice stands there.
 */
export async function beginNode(context: VevaviContext, kind: NodeTypeKind): Promise<void> {
  if (begunKind === kind) return;
  begunKind = kind;
  const ahead = writeAhead(context.t('vevavi.newNode'));
  const nodeId = await createNode(context, kind).finally(() => {
    begunKind = undefined;
  });
  const hasPrompt = kind === 'image' || kind === 'video';
  const findPlace = () => (nodeId ? (hasPrompt ? promptElement : nodeElement)(nodeId) : undefined);
  if (nodeId) await appearance(findPlace);
  const written = await ahead.end();
  if (!nodeId) return;

  context.view.update({ dismissedBarNodeId: undefined });
  if (written && hasPrompt) writeInBar(nodeId, written);
  if (written && kind === 'text') unsavedTexts.keep(nodeId, { text: written, over: '' });
  // Whoever has gone on to something else meanwhile is left there.
  if (ahead.isLeft() || context.view.getState().selectedNodeIds.join() !== nodeId) return;
  (findPlace() ?? nodeElement(nodeId))?.focus({ preventScroll: true });
  const node = context.conversation?.nodes.find(({ id }) => id === nodeId);
  if (kind === 'text' && node) openNode(context, node);
}
