/*
 * Ties the installed music to one session, which can search it and put a track on its canvas. The
 * use method resolves the track to a local file first, so a missing package fails before the
 * canvas is touched. With a target card the track goes out as a delivery to that card; without
 * one, addTrackCard creates a card in a unit of work. On both ways beforeCommit is handed the ids
 * of the placed nodes.
 */
import { parse } from 'node:path';
import type { LocalAssetImport } from '../../shared/contracts/assets.js';
import { withCopiesAhead } from '../project-folder/copies-ahead.js';
import type { Services } from '../store/store-services.js';
import {
  type InstalledMusicTracks,
  installedMusicTrackAsset,
  listInstalledMusicTracks,
  type MusicTrackQuery,
} from './music-package-manager.js';

/** The music on this machine, and a conversation that may put it on its canvas. */
export interface SessionMusicPackage {
  list(query: MusicTrackQuery): InstalledMusicTracks;
  /** `beforeCommit` belongs to the same change of the canvas. */
  use(input: MusicTrackUse, beforeCommit?: (placed: PlacedTrack) => void): Promise<PlacedTrack>;
}

export interface MusicTrackUse {
  trackId: string;
  /** The card that gets the track. Without it, the track gets one of its own. */
  targetNodeId?: string;
  sourceNodeIds?: string[];
}

export interface PlacedTrack {
  nodeIds: string[];
}

type MusicServices = Services<
  | 'piArtifactCollectionDelivery'
  | 'vevaviNodeCreations'
  | 'projectWorkspaceQueries'
  | 'unitOfWork'
  | 'workspaceCopy'
  | 'conversationCopy'
>;

export function createMusicPackageForSession(
  services: MusicServices,
  artifactRoot: string,
): (sessionId: string) => SessionMusicPackage {
  return (sessionId) => ({
    list: (query) => listInstalledMusicTracks(artifactRoot, query),
    async use({ trackId, targetNodeId, sourceNodeIds = [] }, beforeCommit) {
      const track = installedMusicTrackAsset(artifactRoot, trackId);
      if (targetNodeId === undefined) {
        return addTrackCard(services, { sessionId, track, sourceNodeIds }, beforeCommit);
      }
      // The asset name carries the file extension, which a card title should not: "Rain.ogg"
      // becomes "Rain".
      const title = parse(track.name).name;
      const delivery = {
        title,
        description: services.workspaceCopy('asset.musicPackageDescription'),
        items: [track],
        provider: 'local.music-package',
        sourceNodeIds,
        targetNodeId,
        replaceTargetTitle: true,
        parameters: { trackId },
        event: services.conversationCopy('asset.musicApplied', { title }),
      };
      // Callback and result are both cut down to nodeIds, so nothing else a delivery reports
      // reaches the caller.
      const { nodeIds } = await services.piArtifactCollectionDelivery.deliver(sessionId, delivery, (placed) =>
        beforeCommit?.({ nodeIds: placed.nodeIds }),
      );
      return { nodeIds };
    },
  });
}

function addTrackCard(
  { vevaviNodeCreations, projectWorkspaceQueries, unitOfWork }: MusicServices,
  { sessionId, track, sourceNodeIds }: { sessionId: string; track: LocalAssetImport; sourceNodeIds: string[] },
  beforeCommit?: (placed: PlacedTrack) => void,
): PlacedTrack | Promise<PlacedTrack> {
  const add = () =>
    unitOfWork.run(() => {
      // The nodes have their ids before beforeCommit runs, still inside the unit of work. It is
      // not awaited, so its work must be done when it returns.
      const placed = vevaviNodeCreations.addImportedAssetsWithResult({ sessionId, assets: [track], sourceNodeIds });
      beforeCommit?.(placed);
      return placed;
    });
  // With a project folder, withCopiesAhead receives the track's path and takes charge of running
  // add. Without one, add runs directly; the async caller copes with a plain value or a promise.
  const { folder } = projectWorkspaceQueries.get(sessionId);
  return folder ? withCopiesAhead({ files: [track.localPath], projectRoot: folder.path }, add) : add();
}
