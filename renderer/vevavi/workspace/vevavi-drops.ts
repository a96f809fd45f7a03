import type { ClipboardEvent, DragEvent } from 'react';
import { commandLimits } from '../../../shared/contracts/command-limits.js';
import type { Point } from '../../../shared/contracts/foundation.js';
import { inChunks } from '../../app/bridge/in-chunks.js';
import { askHost } from '../../app/errors/ask-host.js';
import { materialVersionsType, parseMaterialVersions } from '../context/material-drag.js';
import type { VevaviContext } from '../context/vevavi-context.js';
import { showPlacedCards } from '../navigation/node-navigation.js';
import { bringFiles } from './arriving-files.js';
import { pasteNodes } from './vevavi-edits.js';

/**
 * Lets files and library materials be dropped. It has to answer also when they come over another element, such as a card that
 * has just appeared under them: browsers drop nothing there before it has.
 */
export function dragOverVevavi(event: DragEvent): void {
  if (!isForVevavi(event)) return;
  event.preventDefault();
  event.dataTransfer.dropEffect = 'copy';
}

const isForVevavi = ({ dataTransfer: { types } }: DragEvent) =>
  types.includes('Files') || types.includes(materialVersionsType);

export async function dropOnVevavi(context: VevaviContext, event: DragEvent): Promise<void> {
  const { flow, library } = context;
  const { libraryOpen } = library.getState();
  // As with a press there, the next keys are for the canvas: an undo takes back this drop, and not what was written before.
  if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
  const taken = takeDrop(context, event, flow?.screenToFlowPosition({ x: event.clientX, y: event.clientY }));
  if (!libraryOpen) return taken;
  // Whoever has carried a material to the canvas goes on there, with its card selected.
  library.hideMaterialLibrary();
  await taken;
  await library.closeMaterialLibraryWorkspace();
  await showPlacedCards(context);
}

/** Files that are dropped on the conversation come onto the canvas, where they are selected and go with the next message. */
export async function dropOnConversation(context: VevaviContext, event: DragEvent): Promise<void> {
  // Words go to where they are dropped.
  if (isForVevavi(event)) await takeDrop(context, event);
}

/** A message holds only words, so a picture pasted into it goes the way of one that is dropped there. */
export async function pasteInConversation(context: VevaviContext, { clipboardData }: ClipboardEvent): Promise<void> {
  if (clipboardData.types.includes('Files') && !clipboardData.getData('text/plain')) {
    await pasteNodes(context, 'message');
  }
}

async function takeDrop(context: VevaviContext, event: DragEvent, position?: Point): Promise<void> {
  event.preventDefault();
  const { conversation, library, setError, errorMessage, view } = context;
  // As with a press on the canvas, the name of a group is done.
  view.update({ renamingGroupId: undefined });
  // Read at once: after the event the browser takes the data back.
  const materials = event.dataTransfer.getData(materialVersionsType);
  const files = [...event.dataTransfer.files];
  if (!conversation) return;
  if (materials) {
    try {
      const versionIds = parseMaterialVersions(materials);
      if (position) await putMaterials(context, versionIds, position);
      // Beside the library is its own agent, who knows them there.
      else library.takeAlong(versionIds);
    } catch (error) {
      setError(errorMessage(error, 'app.error.assetDrop'));
    }
    return;
  }
  if (!files.length) return;
  await askHost(context, 'app.error.assetImport', (desktop) =>
    bringFiles(context, () => desktop.importDroppedAssets(conversation.id, files, position ?? 'message'), {
      isForMessage: !position,
    }),
  );
}

/** Puts all selected materials on the canvas. The first that cannot be placed ends it. */
async function putMaterials({ conversation, invoke, view }: VevaviContext, versionIds: string[], position: Point) {
  if (!conversation) return;
  const { id: sessionId } = conversation;
  for (const chunk of inChunks(versionIds, commandLimits.libraryVersions)) {
    const placed = await invoke({ type: 'material.library.projectMany', sessionId, versionIds: chunk, position });
    if (!placed) return;
    view.update(({ placedNodeIds = [] }) => ({ placedNodeIds: [...placedNodeIds, ...(placed.nodeIds ?? [])] }));
  }
}
