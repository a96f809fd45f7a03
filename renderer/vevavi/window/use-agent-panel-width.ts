import { useEffect, useRef, useState } from 'react';
import { pageStorage } from '../../app/bridge/page-storage.js';

const storageKey = 'ambrel-agent-panel-width';
export const agentPanelWidths = { minimum: 320, initial: 390, maximum: 640 } as const;
/** What the sidebar and the narrowest canvas need beside the panel. */
const otherColumns = 200 + 520;

export interface AgentPanelWidth {
  agentPanelWidth: number;
  /** The widest that the panel can be in the present window. */
  agentPanelMaximumWidth: number;
  agentPanelResizing: boolean;
  setAgentPanelResizing(resizing: boolean): void;
  /** Shows a width without storing it. */
  updateAgentPanelWidth(width: number): void;
  finishAgentPanelResize(): void;
  setAndPersistAgentPanelWidth(width: number): void;
}

export function useAgentPanelWidth(): AgentPanelWidth {
  const [agentPanelWidth, setWidth] = useState(readAgentPanelWidth);
  const [agentPanelResizing, setAgentPanelResizing] = useState(false);
  // The end of a drag comes in the same event as its last move.
  const newest = useRef(agentPanelWidth);
  const updateAgentPanelWidth = (width: number) => {
    newest.current = clampAgentPanelWidth(width, window.innerWidth);
    setWidth(newest.current);
  };

  useEffect(() => {
    // From what the user has chosen: a window that was narrow for a moment gives the panel its width back.
    const onResize = () => {
      newest.current = readAgentPanelWidth();
      setWidth(newest.current);
    };
    window.addEventListener('resize', onResize);
    return () => window.removeEventListener('resize', onResize);
  }, []);

  return {
    agentPanelWidth,
    agentPanelMaximumWidth: maximumWidth(window.innerWidth),
    agentPanelResizing,
    setAgentPanelResizing,
    updateAgentPanelWidth,
    finishAgentPanelResize() {
      setAgentPanelResizing(false);
      storeAgentPanelWidth(newest.current);
    },
    setAndPersistAgentPanelWidth(width) {
      updateAgentPanelWidth(width);
      storeAgentPanelWidth(newest.current);
    },
  };
}

function maximumWidth(windowWidth: number): number {
  const { minimum, maximum } = agentPanelWidths;
  if (!Number.isFinite(windowWidth)) return maximum;
  return Math.max(minimum, Math.min(maximum, windowWidth - otherColumns));
}

export function clampAgentPanelWidth(width: number, windowWidth: number): number {
  const wanted = Number.isFinite(width) ? width : agentPanelWidths.initial;
  return Math.round(Math.max(agentPanelWidths.minimum, Math.min(wanted, maximumWidth(windowWidth))));
}

export function readAgentPanelWidth(): number {
  const stored = pageStorage.read(storageKey);
  return clampAgentPanelWidth(stored ? Number(stored) : agentPanelWidths.initial, window.innerWidth);
}

export function storeAgentPanelWidth(width: number): void {
  pageStorage.write(storageKey, String(width));
}
