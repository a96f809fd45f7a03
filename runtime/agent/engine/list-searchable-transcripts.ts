import type { MemoryExtensionOptions } from '../../../packages/agent-loop/index.js';
import { piSessionStorageLocation } from '../../modules/conversation/session-storage.js';
import type { Services } from '../../store/store-services.js';

type TranscriptPlace = ReturnType<MemoryExtensionOptions['listTranscripts']>[number];

/** All conversations of the workspace, for an agent that looks for what was said before. */
export function listSearchableTranscripts({
  services,
  agentDataRoot,
}: {
  services: Services<'sessionTranscripts' | 'sessions'>;
  agentDataRoot: string;
}): TranscriptPlace[] {
  const storages = services.sessionTranscripts.listStorage();
  const vevaviIds = [...new Set(storages.map(({ vevaviId }) => vevaviId))];
  const sessions = vevaviIds.flatMap((vevaviId) => services.sessions.listForVevavi(vevaviId));
  const titles = new Map(sessions.map(({ id, title }) => [id, title]));
  return storages.flatMap((storage) => {
    const { sessionId, projectId: project } = storage;
    try {
      const { transcriptPath: path } = piSessionStorageLocation(agentDataRoot, storage);
      return [{ sessionId, project, title: titles.get(sessionId) ?? '', path }];
    } catch {
      // The folder of its project is gone, and the transcript with it. The others can still be searched.
      return [];
    }
  });
}
