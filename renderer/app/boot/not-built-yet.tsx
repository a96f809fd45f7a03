import type { ReactNode } from 'react';
import { Icon } from '../ui/icon.js';

/** Holds the place of a screen that is still to be built, and says so. */
export function NotBuiltYet({ part }: { part: string }): ReactNode {
  return (
    <main className="start-screen">
      <Icon name="sparkle" />
      <h1>Ambrel Vevavi</h1>
      <p>The {part} is not built yet.</p>
    </main>
  );
}
