import { useState } from 'react';
import type { ArtifactItem } from '../../../shared/contracts/assets.js';
import type { MessageKey } from '../../app/locale/message-catalog.js';
import type { ArtifactActions } from './artifact-actions.js';

type Work = 'saving' | 'copying';

export type ItemWork = ReturnType<typeof useItemWork>;

/** What can be done with the file that the viewer shows, one thing at a time. */
export function useItemWork(item: ArtifactItem | undefined, actions: ArtifactActions, suggestedTitle?: string) {
  const [running, setRunning] = useState<Work>();
  const [last, setLast] = useState<{ itemId: string; outcome?: MessageKey }>();
  const run = async (
    work: Work,
    act: (item: ArtifactItem) => Promise<boolean>,
    outcomes: { done: MessageKey; failed?: MessageKey },
  ) => {
    if (!item || running) return;
    setRunning(work);
    setLast(undefined);
    const done = await act(item);
    setLast({ itemId: item.id, outcome: done ? outcomes.done : outcomes.failed });
    setRunning(undefined);
  };
  return {
    running,
    /** How the last work with this very item ended. Nothing when the user changed their mind, or has been told why. */
    outcome: last && last.itemId === item?.id ? last.outcome : undefined,
    save: () =>
      void run('saving', (shown) => actions.save(shown, suggestedTitle), { done: 'node.info.savedToLocation' }),
    copy: () =>
      void run('copying', actions.copyToClipboard, {
        done: 'artifact.resourceCopied',
        failed: 'artifact.resourceCopyFailed',
      }),
    forgetOutcome: () => setLast(undefined),
  };
}
