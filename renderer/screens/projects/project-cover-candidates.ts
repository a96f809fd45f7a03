import type { MaterialLibraryItem, MaterialLibraryPage } from '../../../shared/contracts/assets.js';
import type { MaterialLibraryQuery } from '../../../shared/contracts/desktop.js';

const enoughCandidates = 400;

export function projectCoverCandidateQuery(sessionId: string, cursor: number): MaterialLibraryQuery {
  return { type: 'material.library.list', sessionId, kind: 'image', sort: 'recent', cursor, limit: 50 };
}

/** The pictures that lie on one of the canvases, each version once, where it was met first. */
export async function collectCoverCandidates(input: {
  sessionId: string;
  vevaviIds: ReadonlySet<string>;
  list(query: MaterialLibraryQuery): Promise<MaterialLibraryPage>;
  signal: AbortSignal;
  /** Hears of all that were found so far. */
  onFound?(candidates: MaterialLibraryItem[]): void;
}): Promise<MaterialLibraryItem[]> {
  const candidates = new Map<string, MaterialLibraryItem>();
  let found = 0;
  let cursor: number | undefined = 0;
  while (cursor !== undefined && found < enoughCandidates) {
    const page: MaterialLibraryPage = await input.list(projectCoverCandidateQuery(input.sessionId, cursor));
    input.signal.throwIfAborted();
    const before = candidates.size;
    for (const item of page.items) {
      if (!item.previewUrl || !item.usedByVevavies.some(({ vevaviId }) => input.vevaviIds.has(vevaviId))) continue;
      candidates.set(item.versionId, item);
      found += 1;
    }
    if (candidates.size > before) input.onFound?.([...candidates.values()]);
    cursor = page.nextCursor;
  }
  return [...candidates.values()];
}

/** The canvases that the candidates come from, in the order in which they are met. */
export function candidateVevavies(candidates: MaterialLibraryItem[]): { id: string; title: string }[] {
  const titles = new Map<string, string>();
  for (const { usedByVevavies } of candidates) {
    for (const { vevaviId, title } of usedByVevavies) if (!titles.has(vevaviId)) titles.set(vevaviId, title);
  }
  return [...titles].map(([id, title]) => ({ id, title }));
}
