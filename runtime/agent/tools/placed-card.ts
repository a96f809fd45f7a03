import { agentUsesProjectWorkspace } from '../../../shared/agents/agent-definitions.js';
import type { Rectangle } from '../../../shared/contracts/foundation.js';
import type { UnseenText } from '../../modules/vevavi/layout/vevavi-node-size.js';
import { projectRelativePath, resolveVevaviPath } from '../../project-folder/project-paths.js';
import type { Services } from '../../store/store-services.js';
import type { AmbrelCliExecuteOutput } from '../../tool-adapters/ambrel-cli-execute-contract.js';
import { cardFrame } from './card-frame.js';

export type PlacedCardServices = Services<
  'sessionSettings' | 'vevaviDocuments' | 'vevaviGeometryMeasurements' | 'vevaviWorkspacePersistence'
>;

interface CanvasOfCall {
  services: PlacedCardServices;
  sessionId: string;
  vevaviId: string;
}

interface PlacedCard extends UnseenText {
  frame?: Rectangle;
  projectFile?: { projectRelativePath: string };
}

/**
 * What every tool tells of a card that it has filled: where it stands, and the file that commands are to read and change.
 * That is always the card's own one: copies elsewhere in the project stay as they are when the user changes the card. An
 * agent whose commands don't run in the project hears of no file: it would not find it.
 */
export function placedCard(context: CanvasOfCall, nodeId: string): PlacedCard {
  const definition = context.services.sessionSettings.getAgentDefinition(context.sessionId);
  const file = agentUsesProjectWorkspace(definition) ? cardFile(context, nodeId) : {};
  return { ...cardFrame(context, nodeId), ...file };
}

/** What was generated, with its cards as they are now. */
export function withPlacedCards(context: CanvasOfCall, output: AmbrelCliExecuteOutput): object {
  const cards = output.nodeIds.map((nodeId) => placedCard(context, nodeId));
  const frames = cards.map(({ frame }) => frame ?? null);
  return {
    ...output,
    projectFiles: cards.map(({ projectFile }, index) => projectFile ?? output.projectFiles[index] ?? null),
    ...(frames.length === 1 ? { frame: frames[0] } : { frames }),
  };
}

export function cardFile(
  { services, vevaviId }: { services: Services<'vevaviDocuments' | 'vevaviWorkspacePersistence'>; vevaviId: string },
  nodeId: string,
): { projectFile?: { projectRelativePath: string } } {
  const name = services.vevaviDocuments.findNodeRecord(vevaviId, nodeId)?.file?.vevaviRelativePath;
  const workspace = name && services.vevaviWorkspacePersistence.get(vevaviId);
  if (!workspace) return {};
  const path = resolveVevaviPath(workspace.vevaviRoot, name);
  return { projectFile: { projectRelativePath: projectRelativePath(workspace.projectRoot, path) } };
}
