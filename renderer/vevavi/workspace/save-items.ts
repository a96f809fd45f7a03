import type { ArtifactItem } from '../../../shared/contracts/assets.js';
import { ambrelDesktop } from '../../app/bridge/ambrel-desktop.js';
import { withFreshExportTokens } from '../../app/replica/with-fresh-export-tokens.js';
import type { VevaviContext } from '../context/vevavi-context.js';

/** Saves one file under a name that the user chooses, or several into a folder. */
export async function saveItems(context: VevaviContext, items: { item: ArtifactItem; title: string }[]): Promise<void> {
  const { setError, errorMessage, refreshSnapshot } = context;
  const desktop = ambrelDesktop();
  if (!desktop || !items.length) return;
  setError(null);
  const save = async () => {
    const files = items.map(({ item, title }) => ({ exportToken: exportToken(context, item), suggestedTitle: title }));
    const [first, ...others] = files;
    if (first && !others.length) await desktop.saveArtifact(first.exportToken, first.suggestedTitle);
    else await desktop.saveArtifacts(files);
  };
  try {
    // The host says when a token has expired, and then it is tried once more with new ones.
    await withFreshExportTokens({ receivedAt: Date.now(), refresh: refreshSnapshot }, save);
  } catch (error) {
    setError(errorMessage(error, items.length > 1 ? 'app.error.artifactBatchSave' : 'app.error.artifactSave'));
  }
}

/** The newest one: every whole snapshot brings others. */
function exportToken({ conversation }: VevaviContext, { id, exportToken }: ArtifactItem): string {
  const current = conversation?.nodes.flatMap(({ data }) => data.items ?? []).find((item) => item.id === id);
  return current?.exportToken ?? exportToken ?? '';
}
