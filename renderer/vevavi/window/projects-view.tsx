import type { ReactNode } from 'react';
import type { AppView, WindowParts } from '../context/window-parts.js';

/** The home, with what the window does for it. */
export function ProjectsView({
  parts,
  notices,
}: {
  parts: WindowParts;
  notices: ReactNode;
  onAppViewChange(view: AppView): void;
}): ReactNode {
  return (
    <>
      <main className="start-screen">
        {parts.state.snapshot?.projects.map(({ id, name }) => (
          <button
            key={id}
            type="button"
            className="btn btn--line project__open"
            onClick={() => void parts.navigation.openProject(id)}
          >
            {name}
          </button>
        ))}
      </main>
      {notices}
    </>
  );
}
