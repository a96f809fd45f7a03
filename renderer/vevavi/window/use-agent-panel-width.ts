import { useEffect, useRef, useState } from 'react';
import { pageStorage } from '../../app/bridge/page-storage.js';
import { hear } from '../../app/ui/hear.js';

const storageKey = 'ambrel-agent-panel-width';
export const agentPanelWidths = { minimum: 320, initial: 390, maximum: 640 } as const;
/** What the sidebar and the narrowest canvas need beside the panel. */
const otherColumns = 200 + 520;

export type AgentPanelWidth = ReturnType<typeof useAgentPanelWidth>;

export function useAgentPanelWidth() {
  const [agentPanelWidth, setWidth] = useState(readAgentPanelWidth);
  const [agentPanelResizing, setAgentPanelResizing] = useState(false);
  // The end of a drag comes in the same event as its last move.
  const newest = useRef(agentPanelWidth);
  /** Shows a width without storing it. */
  const updateAgentPanelWidth = (width: number) => {
    newest.current = clampAgentPanelWidth(width, window.innerWidth);
    setWidth(newest.current);
  };

  useEffect(() => {
    // From what the user has chosen: a window that was narrow for a moment gives the panel its width back.
    const resize = () => {
      newest.current = readAgentPanelWidth();
      setWidth(newest.current);
    };
    return hear(window, { resize });
  }, []);

  return {
    agentPanelWidth,
    /** The widest that the panel can be in the present window. */
    agentPanelMaximumWidth: maximumWidth(window.innerWidth),
    agentPanelResizing,
    setAgentPanelResizing,
    updateAgentPanelWidth,
    finishAgentPanelResize() {
      setAgentPanelResizing(false);
      storeAgentPanelWidth(newest.current);
    },
    setAndPersistAgentPanelWidth(width: number) {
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
