export type RendererWindowKind = 'main' | 'settings' | 'upgrade';

export interface RendererWindow {
  kind: RendererWindowKind;
  /** What the address says, also where it names no known window. It stands in the log. */
  name: string;
  profileId: string;
  platform?: string;
}

/** The host tells each window in the query of the page address what it is. */
export function rendererWindow(search: string): RendererWindow {
  const query = new URLSearchParams(search);
  const named = query.get('window');
  const platform = query.get('platform');
  return {
    kind: named === 'settings' || named === 'upgrade' ? named : 'main',
    name: named || 'main',
    profileId: named || 'App',
    ...(platform && { platform }),
  };
}
