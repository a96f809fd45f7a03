import { useState } from 'react';
import type { ArtifactItem } from '../../../shared/contracts/assets.js';
import type { MessageKey } from '../../app/locale/message-catalog.js';
import type { ArtifactActions } from './artifact-actions.js';

export interface ItemWork {
  running?: 'saving' | 'copying' | 'restoring';
  /** How the last work with this very item ended. Nothing when the user changed their mind, or has been told why. */
  outcome?: MessageKey;
  save(): void;
  copy(): void;
  restore(familyId: string, version: number): void;
  forgetOutcome(): void;
}

/** What can be done with the file that the viewer shows, one thing at a time. */
export function useItemWork(
  item: ArtifactItem | undefined,
  actions: ArtifactActions,
  suggestedTitle?: string,
): ItemWork {
  const [running, setRunning] = useState<ItemWork['running']>();
  const [last, setLast] = useState<{ itemId: string; outcome?: MessageKey }>();
  const run =
    <Input extends unknown[]>(
      work: ItemWork['running'],
      act: (item: ArtifactItem, ...input: Input) => Promise<boolean>,
      texts: { done: MessageKey; failed?: MessageKey },
    ) =>
    async (...input: Input) => {
      if (!item || running) return;
      setRunning(work);
      setLast(undefined);
      const done = await act(item, ...input);
      setLast({ itemId: item.id, outcome: done ? texts.done : texts.failed });
      setRunning(undefined);
    };
  return {
    running,
    outcome: last && last.itemId === item?.id ? last.outcome : undefined,
    save: run('saving', (shown) => actions.save(shown, suggestedTitle), { done: 'node.info.savedToLocation' }),
    copy: run('copying', actions.copyToClipboard, {
      done: 'artifact.resourceCopied',
      failed: 'artifact.resourceCopyFailed',
    }),
    restore: run(
      'restoring',
      ({ id }, familyId: string, version: number) => actions.restoreVersion(familyId, version, id),
      { done: 'node.revisions.updated' },
    ),
    forgetOutcome: () => setLast(undefined),
  };
}
