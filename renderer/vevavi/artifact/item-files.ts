import type { ArtifactItem } from '../../../shared/contracts/assets.js';
import type { AmbrelDesktop } from '../../../shared/contracts/desktop.js';
import { askHost } from '../../app/errors/ask-host.js';
import type { MessageKey } from '../../app/locale/message-catalog.js';
import { withFreshExportTokens } from '../../app/replica/with-fresh-export-tokens.js';
import { hear } from '../../app/ui/hear.js';
import type { VevaviContext } from '../context/vevavi-context.js';

/** Saves the file under a name that the user chooses. False: they changed their mind, or it failed and they know. */
export async function saveItem(context: VevaviContext, item: ArtifactItem, title?: string): Promise<boolean> {
  const saved = await withFiles(context, [item], {
    act: (desktop, [token = '']) => desktop.saveArtifact(token, title),
    failure: 'app.error.artifactSave',
    grant: 'export',
  });
  return saved ?? false;
}

/** Says for a moment what was done and cannot be seen on the canvas. It can lead to cards. */
export function tellUnseenWork(
  { view, stage }: VevaviContext,
  said: string,
  { nodeIds, forMs = nodeIds ? 10_000 : 5_000 }: { nodeIds?: string[]; forMs?: number } = {},
): void {
  const unseenWork = { said, nodeIds };
  view.update({ unseenWork });
  const end = () => {
    stop();
    view.update((state) => (state.unseenWork === unseenWork ? { unseenWork: undefined } : {}));
  };
  const goOn = ({ target }: Event) => {
    if (!(target instanceof Element && target.closest('.stage__notice'))) end();
  };
  // It would lie over what the user goes on with.
  const stop = hear(stage.current, { pointerdown: goOn }, { capture: true });
  setTimeout(end, forMs);
}

export interface SavedItem {
  item: ArtifactItem;
  title: string;
}

/** What is written on a card, which is a file of its own. */
export interface SavedText {
  nodeId: string;
  title: string;
}

/** Several go into a folder that the user chooses. */
export async function saveItems(
  context: VevaviContext,
  files: readonly SavedItem[],
  texts: readonly SavedText[] = [],
): Promise<void> {
  const [first, ...others] = files;
  if (first && others.length + texts.length === 0) return void (await saveItem(context, first.item, first.title));
  const count = await withFiles(
    context,
    files.map(({ item }) => item),
    {
      act: (desktop, tokens) =>
        desktop.saveArtifacts([
          ...tokens.map((exportToken, index) => ({ exportToken, suggestedTitle: files[index]?.title })),
          ...texts.map(({ nodeId, title }) => ({ nodeId, suggestedTitle: title })),
        ]),
      failure: 'app.error.artifactBatchSave',
      grant: 'export',
    },
  );
  if (count) tellUnseenWork(context, context.t('vevavi.filesSaved', { count }));
}

export async function copyItem(context: VevaviContext, item: ArtifactItem): Promise<boolean> {
  const copied = await withFiles(context, [item], {
    act: (desktop, [token = '']) => desktop.copyArtifactFile(token),
    failure: 'app.error.artifactCopy',
    grant: 'copy',
  });
  return copied ?? false;
}

/** The page as it is shown, with what has changed and new tokens. Nothing while the library is closed. */
export async function reloadLibraryPage({ library, activeSessionId }: VevaviContext): Promise<void> {
  const { current: sessionId } = activeSessionId;
  const { libraryOpen, materialLibrary } = library.getState();
  if (!libraryOpen || !materialLibrary || !sessionId) return;
  const { cursor, limit, query, scopeId } = materialLibrary;
  await library.loadMaterialLibrary(sessionId, { cursor, limit, query, scopeId });
}

async function withFiles<Answer>(
  context: VevaviContext,
  items: ArtifactItem[],
  work: {
    act(desktop: AmbrelDesktop, exportTokens: string[]): Promise<Answer>;
    failure: MessageKey;
    grant: 'export' | 'copy';
  },
): Promise<Answer | undefined> {
  const refresh = () => Promise.all([context.refreshSnapshot(), reloadLibraryPage(context)]);
  return askHost(context, work.failure, (desktop) => {
    const { snapshotReceivedAt: receivedAt } = context.replica.getState();
    return withFreshExportTokens({ receivedAt, refresh }, () => {
      const tokens = items.map((item) => newestExportToken(context, item));
      if (!tokens.every((token) => token !== undefined)) throw new Error(`Artifact has no ${work.grant} grant`);
      return work.act(desktop, tokens);
    });
  });
}

/** Every whole snapshot and every library page brings others. */
function newestExportToken({ conversation, library }: VevaviContext, item: ArtifactItem): string | undefined {
  const onVevavi = conversation?.nodes.flatMap(({ data }) => data.items ?? []).find(({ id }) => id === item.id);
  const inLibrary = library.getState().materialLibrary?.items.find(({ versionId }) => versionId === item.id);
  return onVevavi?.exportToken ?? inLibrary?.exportToken ?? item.exportToken;
}
