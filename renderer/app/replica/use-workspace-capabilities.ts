import { useCallback, useEffect, useRef, useState } from 'react';
import type { WorkspaceCapabilities } from '../../../shared/contracts/workspace.js';
import { ambrelDesktop } from '../bridge/ambrel-desktop.js';
import { useWording } from '../errors/use-wording.js';
import type { MessageKey } from '../locale/message-catalog.js';

export interface ReadCapabilities {
  /** What was read last. Another conversation may have been opened since. */
  capabilities?: WorkspaceCapabilities;
  /** Why the newest reading has failed, in the user's language. */
  failure?: string;
  /** Reads them again. Answers nothing when that fails, or when the conversation is no longer open. */
  read(): Promise<WorkspaceCapabilities | undefined>;
}

/** What the agent of a conversation can use, read again whenever the key changes. Only the newest reading counts. */
export function useWorkspaceCapabilities(
  sessionId: string | undefined,
  { failureKey, reloadKey }: { failureKey: MessageKey; reloadKey?: unknown },
): ReadCapabilities {
  const { errorMessage } = useWording();
  const [found, setFound] = useState<Omit<ReadCapabilities, 'read'>>({});
  const newestReading = useRef<symbol>(undefined);

  const read = useCallback(async () => {
    const reading = Symbol();
    newestReading.current = reading;
    if (sessionId === undefined) return undefined;
    try {
      const capabilities = await ambrelDesktop()?.getWorkspaceCapabilities(sessionId);
      if (newestReading.current !== reading || capabilities?.sessionId !== sessionId) return undefined;
      setFound({ capabilities });
      return capabilities;
    } catch (error) {
      if (newestReading.current === reading) {
        const failure = errorMessage(error, failureKey);
        setFound((known) => ({ ...known, failure }));
      }
      return undefined;
    }
  }, [sessionId, failureKey, errorMessage]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: the key stands for everything that changes the answer.
  useEffect(() => {
    void read();
    return () => {
      newestReading.current = undefined;
    };
  }, [read, reloadKey]);
  return { ...found, read };
}
