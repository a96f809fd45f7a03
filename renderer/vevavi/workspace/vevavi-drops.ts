import type { DragEvent } from 'react';
import { commandLimits } from '../../../shared/contracts/command-limits.js';
import { ambrelDesktop } from '../../app/bridge/ambrel-desktop.js';
import type { VevaviContext } from '../context/vevavi-context.js';
import { isBuilt } from '../rules/unbuilt.js';

/** Cards of the material library carry the versions that they stand for. */
export const materialVersionsType = 'application/x-ambrel-material-versions';

export function materialVersionsData(versionIds: string[]): string {
  return JSON.stringify({ versionIds });
}

export function parseMaterialVersions(data: string): string[] {
  const payload: unknown = JSON.parse(data);
  const versionIds = typeof payload === 'object' && payload && 'versionIds' in payload ? payload.versionIds : undefined;
  const isValid =
    Array.isArray(versionIds) &&
    versionIds.length > 0 &&
    versionIds.length <= commandLimits.libraryVersions &&
    versionIds.every((id) => typeof id === 'string');
  if (!isValid) throw new Error('Invalid asset drop payload');
  return versionIds;
}

/** Lets files and library materials be dropped. */
export function dragOverVevavi(event: DragEvent): void {
  const { types } = event.dataTransfer;
  if (!types.includes('Files') && !types.includes(materialVersionsType)) return;
  event.preventDefault();
  event.dataTransfer.dropEffect = isBuilt('file-import') ? 'copy' : 'none';
}

export async function dropOnVevavi(context: VevaviContext, event: DragEvent): Promise<void> {
  event.preventDefault();
  const { conversation, flow, view, invoke, setError, errorMessage } = context;
  // Read at once: after the event the browser takes the data back.
  const materials = event.dataTransfer.getData(materialVersionsType);
  const files = [...event.dataTransfer.files];
  const position = flow?.screenToFlowPosition({ x: event.clientX, y: event.clientY });
  if (!conversation || !position) return;
  if (materials) {
    try {
      const versionIds = parseMaterialVersions(materials);
      void invoke({ type: 'material.library.projectMany', sessionId: conversation.id, versionIds, position });
    } catch (error) {
      setError(errorMessage(error, 'app.error.assetDrop'));
    }
    return;
  }
  if (!files.length) return;
  setError(null);
  try {
    const imported = await ambrelDesktop()?.importDroppedAssets(conversation.id, files, position);
    if (imported?.nodeIds) view.selectNodes(imported.nodeIds);
  } catch (error) {
    setError(errorMessage(error, 'app.error.assetImport'));
  }
}
