import { useEffect, useState } from 'react';
import type { AppUpdateSnapshot } from '../../../shared/contracts/desktop.js';
import { ambrelDesktop } from '../bridge/ambrel-desktop.js';

/** How far the application is with a newer version of itself. */
export function useAppUpdateSnapshot(): AppUpdateSnapshot | undefined {
  const [snapshot, setSnapshot] = useState<AppUpdateSnapshot>();
  useEffect(() => {
    const desktop = ambrelDesktop();
    if (!desktop) return;
    let awaitsFirst = true;
    const unsubscribe = desktop.subscribeAppUpdate((pushed) => {
      // What is pushed is newer than what was asked for before.
      awaitsFirst = false;
      setSnapshot(pushed);
    });
    desktop.getAppUpdateSnapshot().then(
      (first) => {
        if (awaitsFirst) setSnapshot(first);
      },
      () => {}, // The next push tells.
    );
    return () => {
      awaitsFirst = false;
      unsubscribe();
    };
  }, []);
  return snapshot;
}
