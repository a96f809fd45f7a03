/*
 * Lets the agent panel be made wider or narrower by pointer or by keyboard. A drag starts on
 * pointer down, follows the moves while agentPanelResizing is set, and ends when the capture is
 * lost or the pointer cancelled. Keys and double click skip that path and set and persist a width
 * at once. The width itself lives in the object passed in.
 */
import type { KeyboardEvent, PointerEvent, ReactNode } from 'react';
import { useLocale } from '../../app/locale/locale-provider.js';
import { type AgentPanelWidth, agentPanelWidths } from './use-agent-panel-width.js';

/**
 * In CSS pixels, like the widths.
 */
const keyStep = 16;

export function AgentPanelResizeHandle({ width }: { width: AgentPanelWidth }): ReactNode {
  const { t } = useLocale();
  const { agentPanelWidth, agentPanelMaximumWidth, agentPanelResizing } = width;

  // The panel is measured from the window's right edge: at an inner width of 1400 a pointer at
  // 1000 asks for 400.
  const follow = (event: PointerEvent) => width.updateAgentPanelWidth(window.innerWidth - event.clientX);
  const onPointerDown = (event: PointerEvent<HTMLElement>) => {
    event.preventDefault();
    event.currentTarget.focus();
    // With the capture, moves keep arriving here when the pointer runs ahead of the narrow grip.
    event.currentTarget.setPointerCapture(event.pointerId);
    width.setAgentPanelResizing(true);
    follow(event);
  };
  // A cancelled pointer also loses its capture, so this can be called when no drag is running any
  // more.
  const finish = () => {
    if (agentPanelResizing) width.finishAgentPanelResize();
  };
  const onKeyDown = (event: KeyboardEvent) => {
    // Left widens, since the grip is the panel's left edge: from 400 to 416.
    const next = {
      ArrowLeft: agentPanelWidth + keyStep,
      ArrowRight: agentPanelWidth - keyStep,
      Home: agentPanelWidths.minimum,
      End: agentPanelMaximumWidth,
    }[event.key];
    // Other keys, such as Tab, keep their usual effect.
    if (next === undefined) return;
    event.preventDefault();
    width.setAndPersistAgentPanelWidth(next);
  };

  return (
    // biome-ignore lint/a11y/useSemanticElements: a separator that can be moved is no thematic break.
    <div
      className="agent-grip"
      role="separator"
      tabIndex={0}
      aria-orientation="vertical"
      aria-label={t('vevavi.sidebarResize')}
      aria-valuemin={agentPanelWidths.minimum}
      aria-valuemax={agentPanelMaximumWidth}
      aria-valuenow={agentPanelWidth}
      aria-valuetext={t('vevavi.sidebarWidthValue', { width: agentPanelWidth })}
      title={t('vevavi.sidebarResizeTitle')}
      onPointerDown={onPointerDown}
      onPointerMove={(event) => {
        if (agentPanelResizing) follow(event);
      }}
      // Letting go also ends the capture.
      onPointerUp={(event) => event.currentTarget.releasePointerCapture(event.pointerId)}
      onLostPointerCapture={finish}
      onPointerCancel={finish}
      onDoubleClick={() => width.setAndPersistAgentPanelWidth(agentPanelWidths.initial)}
      onKeyDown={onKeyDown}
    />
  );
}
