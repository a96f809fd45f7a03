import { type MouseEvent, type ReactNode, useRef, useState } from 'react';
import { useLocale } from '../../app/locale/locale-provider.js';
import type { MessageKey } from '../../app/locale/message-catalog.js';
import { Icon, type IconName } from '../../app/ui/icon.js';
import { PresenceLayer } from '../../app/ui/presence-layer.js';
import { useContainerOutsideDismiss } from '../../app/ui/use-outside-dismiss.js';
import type { NodeTool, NodeToolActions } from '../context/node-bar-inputs.js';

type ToolEntry = readonly [tool: NodeTool, label: MessageKey, icon: IconName];

const barTools: readonly ToolEntry[] = [
  ['remove-background', 'vevavi.nodeTools.removeBackground', 'image'],
  ['upscale', 'vevavi.nodeTools.upscale', 'sparkle'],
  ['expand-image', 'vevavi.nodeTools.expandImage', 'expand'],
];

const menuTools: readonly ToolEntry[] = [
  ['resize', 'imageTools.tab.resize', 'vevavi'],
  ['crop', 'imageTools.tab.crop', 'edit'],
  ['split', 'imageTools.tab.split', 'collection'],
  ['orient', 'imageTools.tab.orient', 'redo'],
];

/** The image tools of the selected card. */
export function NodeCapabilityTools({
  actions,
  menuOpen: initiallyOpen = false,
}: {
  actions: NodeToolActions;
  menuOpen?: boolean;
}): ReactNode {
  const { t } = useLocale();
  const [menuOpen, setMenuOpen] = useState(initiallyOpen);
  const bar = useRef<HTMLDivElement>(null);
  useContainerOutsideDismiss({
    enabled: menuOpen,
    containerRef: bar,
    onOutsideDismiss: () => setMenuOpen(false),
    pointerCapture: true,
  });
  const run = (tool: NodeTool) => (event: MouseEvent) => {
    event.stopPropagation();
    setMenuOpen(false);
    actions[tool]();
  };
  return (
    <div ref={bar} className="node-tools bar" role="toolbar" aria-label={t('vevavi.nodeTools.label')}>
      {barTools.map(([tool, label, icon]) => (
        <button key={tool} type="button" className="btn btn--small" onClick={run(tool)}>
          <Icon name={icon} />
          {t(label)}
        </button>
      ))}
      <span className="bar__rule" />
      <button
        type="button"
        className="icon-btn"
        aria-label={t('vevavi.nodeTools.more')}
        title={t('vevavi.nodeTools.more')}
        aria-haspopup="menu"
        aria-expanded={menuOpen}
        onClick={(event) => {
          event.stopPropagation();
          setMenuOpen(!menuOpen);
        }}
      >
        <Icon name="more" />
      </button>
      <PresenceLayer value={menuOpen || undefined}>
        {() => (
          <div className="menu menu--tight" role="menu" aria-label={t('vevavi.nodeTools.more')}>
            {menuTools.map(([tool, label, icon]) => (
              <button key={tool} type="button" role="menuitem" className="menu__item" onClick={run(tool)}>
                <Icon name={icon} />
                {t(label)}
              </button>
            ))}
          </div>
        )}
      </PresenceLayer>
    </div>
  );
}
