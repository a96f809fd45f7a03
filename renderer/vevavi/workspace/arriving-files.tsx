import { type ReactNode, useEffect } from 'react';
import type { RuntimeCommandCompleted } from '../../../shared/contracts/runtime-commands.js';
import { shownDraftKey } from '../../agent/composer/use-composer.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { hear } from '../../app/ui/hear.js';
import { Icon, WorkingMark } from '../../app/ui/icon.js';
import { tellUnseenWork } from '../artifact/item-files.js';
import type { VevaviContext } from '../context/vevavi-context.js';
import { useVevaviView } from '../context/window-parts.js';
import { appearance } from '../flow/fit-cards.js';
import { recognisedCards } from '../flow/way-to-results.js';
import { goOnWithCards } from '../navigation/node-navigation.js';
import { selectedForMessage } from '../rules/effective-selection.js';
import { StageNotice } from './stage-notice.js';

/** Files that are being copied onto a canvas. */
interface Arrival {
  vevaviId?: string;
  createdAt: string;
  isCalledOff: boolean;
}

/** The newest last. */
const arrivals: Arrival[] = [];

/** What was selected because it had come. The next files may take its place. */
let selectedOnArrival = '';

/**
 * Calls off what is being copied onto the open canvas, if the user has begun nothing after it: whoever takes that back means
 * no step before it. Answers whether there was something.
 */
export function callOffFiles(context: VevaviContext, doneAt: readonly (string | undefined)[]): boolean {
  const { view, snapshot, t } = context;
  const arrival = arrivals.findLast((each) => each.vevaviId === snapshot?.activeVevaviId && !each.isCalledOff);
  if (!arrival || doneAt.some((time) => time !== undefined && time > arrival.createdAt)) return false;
  arrival.isCalledOff = true;
  view.update(({ arrivingFiles }) => ({ arrivingFiles: arrivingFiles - 1 }));
  tellUnseenWork(context, t('vevavi.filesCalledOff'));
  return true;
}

type Bring = () => Promise<Pick<RuntimeCommandCompleted, 'nodeIds' | 'unreadNames'> | null | undefined>;

/**
 * Brings cards with files onto the canvas and goes on with them, unless the user has gone to another one meanwhile, or to
 * work on other cards. A film takes a while to copy, and whoever saw nothing of it would bring it in once more. The view stays
 * where it is, but for a whole canvas, which comes beside everything.
 */
export async function bringFiles(
  context: VevaviContext,
  bring: Bring,
  { isChosen, isForMessage, isCanvas }: { isChosen?: Promise<void>; isForMessage?: boolean; isCanvas?: boolean } = {},
): Promise<void> {
  const { view, snapshot } = context;
  const sessionId = snapshot?.activeSessionId;
  const since = context.flow?.getViewport();
  const selected = () => view.getState().selectedNodeIds.join();
  const firstSelected = selected();
  const arrival: Arrival = { vevaviId: snapshot?.activeVevaviId, createdAt: '', isCalledOff: false };
  const count = (change: number) => view.update(({ arrivingFiles }) => ({ arrivingFiles: arrivingFiles + change }));
  let isUnderWay = true;
  const counted = Promise.resolve(isChosen).then(() => {
    if (!isUnderWay) return false;
    arrivals.push(Object.assign(arrival, { createdAt: new Date().toISOString() }));
    count(1);
    return true;
  });
  const brought = await bring().finally(async () => {
    isUnderWay = false;
    if (!(await counted)) return;
    arrivals.splice(arrivals.indexOf(arrival), 1);
    if (!arrival.isCalledOff) count(-1);
  });
  if (arrival.isCalledOff) {
    // Nobody can stop the copying itself. What has come is the last change, and goes the way of any other that is undone.
    if (sessionId && brought?.nodeIds?.length) await context.invoke({ type: 'vevavi.undo', sessionId });
    return;
  }
  const names = brought?.unreadNames?.join(', ');
  if (names) context.setError(context.t('vevavi.importedWithout', { names }));
  const isThere = context.snapshot?.activeVevaviId === snapshot?.activeVevaviId;
  const isAtMessage = isForMessage && document.activeElement?.closest('.agent-column');
  const isFree = ['', firstSelected, selectedOnArrival].includes(selected()) || isAtMessage;
  if (!isThere || !isFree || !brought?.nodeIds?.length) return;
  // The message shows them beside what it refers to already, and the user goes on there.
  if (isForMessage) {
    const state = view.getState();
    const shown = selectedForMessage(state, context.conversation && shownDraftKey(state, context.conversation.id));
    view.selectNodes([...new Set([...shown, ...brought.nodeIds])]);
    return;
  }
  const going = goOnWithCards(context, brought.nodeIds, { since, keepsView: !isCanvas });
  selectedOnArrival = selected();
  await going;
  if (!isCanvas) offerWayTo(context, brought.nodeIds);
}

/** Says so if the view had no room for any of the cards that have come, and leads to them. */
function offerWayTo(context: VevaviContext, nodeIds: string[]): void {
  const { flow, stage, t } = context;
  if (!flow || !stage.current || recognisedCards(context, nodeIds).length > 0) return;
  tellUnseenWork(context, t('vevavi.arrivedUnseen', { count: nodeIds.length }), { nodeIds });
}

/**
 * The files of a canvas lie in a folder in which other programs work too, and the runtime looks into it with every read. Whoever
 * comes back from there finds the view as they left it, and hears of new cards that lie elsewhere.
 */
export async function lookForFiles(context: VevaviContext): Promise<void> {
  const { conversation: before } = context;
  await context.refreshSnapshot();
  const { conversation: now, flow } = context;
  if (!before || now?.vevaviId !== before.vevaviId) return;
  const known = new Set(before.nodes.map(({ id }) => id));
  const come = now.nodes.flatMap(({ id, kind }) => (kind === 'operation' || known.has(id) ? [] : id));
  if (!come.length) return;
  await appearance(() => come.every((id) => flow?.getInternalNode(id)?.measured.width));
  offerWayTo(context, come);
}

/** Brings files that the user first chooses in a dialog of the system, for which they may take their time. */
export function bringChosenFiles(context: VevaviContext, bring: Bring, isCanvas = false): Promise<void> {
  return bringFiles(context, bring, { isChosen: dialogClosed(), isCanvas });
}

const dialogOpensWithinMs = 500;

/** Resolves when the dialog is closed: while it is open, it has the keyboard and not this window. */
function dialogClosed(): Promise<void> {
  return new Promise((resolve) => {
    setTimeout(() => {
      if (document.hasFocus()) resolve();
      else window.addEventListener('focus', () => resolve(), { once: true });
    }, dialogOpensWithinMs);
  });
}

/** Lets the pointer say where files cannot be dropped. A field for text would take them, and do nothing with them. */
function refuseFiles(event: DragEvent): void {
  if (event.defaultPrevented || !event.dataTransfer?.types.includes('Files')) return;
  event.preventDefault();
  event.dataTransfer.dropEffect = 'none';
}

/** Says that files are on their way to the canvas, or what was done and cannot be seen there. */
export function ArrivingFiles({ context }: { context: VevaviContext }): ReactNode {
  const { t } = useLocale();
  const isBusy = useVevaviView(({ arrivingFiles }) => arrivingFiles > 0);
  const unseen = useVevaviView(({ unseenWork }) => unseenWork);
  useEffect(() => hear(window, { dragenter: refuseFiles, dragover: refuseFiles }), []);
  if (unseen && !isBusy) return <StageNotice context={context} {...unseen} mark={<Icon name="check" />} />;
  if (!isBusy) return null;
  return <StageNotice context={context} said={t('vevavi.filesArrive')} isLate mark={<WorkingMark />} />;
}
