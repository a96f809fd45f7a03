import { useEffect, useState } from 'react';
import type { WorkspaceView } from './workspace-view.js';

type Screen = typeof WorkspaceView;

let loaded: Screen | undefined;

export async function loadWorkspaceView(): Promise<Screen> {
  loaded ??= (await import('./workspace-view.js')).WorkspaceView;
  return loaded;
}

/**
 * The screen of a canvas, once it is there. It is most of the program, and is loaded while the user looks at the projects:
 * these stand there sooner without it.
 */
export function useWorkspaceView(isWanted: boolean): Screen | undefined {
  const [screen, setScreen] = useState(() => loaded);
  useEffect(() => {
    if (isWanted && !screen) void loadWorkspaceView().then((view) => setScreen(() => view));
  }, [isWanted, screen]);
  return screen;
}
