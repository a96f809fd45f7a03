import { createContext, useCallback, useContext, useEffect, useState } from 'react';
import type { AppSnapshot } from '../../../shared/contracts/application.js';
import type { ComponentUpdateSnapshot } from '../../../shared/contracts/skills.js';
import { ambrelDesktop } from '../../app/bridge/ambrel-desktop.js';
import { type FailureText, reportedFailure } from '../../app/errors/use-error-message.js';
import { applyRuntimeEvent, SnapshotRefresh } from '../../app/replica/apply-runtime-event.js';
import { invokeRuntimeCommand } from '../../app/replica/invoke-runtime-command.js';

/** All that the settings show of the workspace. */
export interface SettingsReplica {
  /** None until the runtime has answered for the first time. */
  components?: ComponentUpdateSnapshot;
  /** None as long as there is no project. */
  activeSessionId?: string;
  /** What has gone wrong. */
  failure?: FailureText;
  setFailure(failure?: FailureText): void;
}

export const SettingsReplicaContext = createContext<SettingsReplica>({ setFailure() {} });

export function useSettings(): SettingsReplica {
  return useContext(SettingsReplicaContext);
}

/** Called once, in the settings window, which is drawn again only when something changes that it shows. */
export function useSettingsReplica(): SettingsReplica {
  const [components, setComponents] = useState<ComponentUpdateSnapshot>();
  const [activeSessionId, setActiveSessionId] = useState<string>();
  const [failure, setFailureText] = useState<FailureText>();
  // React would call a function that it is given.
  const setFailure = useCallback((text?: FailureText) => setFailureText(() => text), []);
  useEffect(() => {
    let isOpen = true;
    let replica: AppSnapshot | undefined;
    const take = (snapshot: AppSnapshot) => {
      if (!isOpen) return;
      replica = snapshot;
      setComponents(snapshot.componentUpdates);
      setActiveSessionId(snapshot.activeSessionId);
    };
    const refresh = new SnapshotRefresh({
      onSnapshot: take,
      onFailure: (error, fallbackKey) => setFailure(reportedFailure({ error, fallbackKey })),
    });
    const unsubscribe = ambrelDesktop()?.subscribe((event) => {
      if (event.type === 'agent.activity') return;
      const { snapshot, gap } = applyRuntimeEvent(replica, event);
      if (gap) refresh.request(gap);
      if (snapshot) take(snapshot);
    });
    invokeRuntimeCommand({ type: 'bootstrap' }).then(take, (error) =>
      setFailure(reportedFailure({ error, fallbackKey: 'settings.error.bootstrap' })),
    );
    return () => {
      isOpen = false;
      unsubscribe?.();
    };
  }, [setFailure]);
  return { components, activeSessionId, failure, setFailure };
}
