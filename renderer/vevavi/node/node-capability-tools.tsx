/*
 * Draws a toolbar of image tools: some as buttons of their own, the rest in a menu behind the last
 * button. Both lists are tables of entries, and choosing an entry in either place ends in
 * onOpenTool with its tool. The open menu is held as the list it shows, not as a flag, so
 * undefined means closed and one menu serves a short and a long list.
 */
import { type ReactNode, useLayoutEffect, useRef, useState } from 'react';
import { useLocale } from '../../app/locale/locale-provider.js';
import type { MessageKey } from '../../app/locale/message-catalog.js';
import { Icon, type IconName } from '../../app/ui/icon.js';
import { IconButton } from '../../app/ui/icon-button.js';
import { Menu } from '../../app/ui/menu.js';
import { PresenceLayer } from '../../app/ui/presence-layer.js';
import { useMenuAtButton } from '../../app/ui/use-menu-at-button.js';
import type { NodeTool } from '../context/node-bar-inputs.js';
import { longestServiceSide } from '../rules/longest-service-side.js';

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
  onOpenTool,
  isTooLarge = false,
  menuOpen: initiallyOpen = false,
}: {
  onOpenTool(tool: NodeTool): void;
  /** No service extends the picture before it was made smaller. */
  isTooLarge?: boolean;
  /**
   * Counts only at the first render; a later change neither opens nor closes the menu.
   */
  menuOpen?: boolean;
}): ReactNode {
  const { t, formatNumber } = useLocale();
  const [menu, setMenu] = useState(initiallyOpen ? menuTools : undefined);
  const { container, button, leave } = useMenuAtButton(menu !== undefined, () => setMenu(undefined));
  // Gives false for a tool that can be used, and spreading false adds no attributes. The buttons
  // and the menu both ask here, so a tool is barred in both or in neither.
  const barred = (tool: NodeTool) =>
    tool === 'expand-image' && isTooLarge && { disabled: true, title: t('vevavi.pictureTooLarge') };
  return (
    <div ref={container} className="node-tools bar" role="toolbar" aria-label={t('vevavi.nodeTools.label')}>
      {barTools.map(([tool, label, icon]) => (
        <button
          key={tool}
          type="button"
          className="btn btn--small"
          {...barred(tool)}
          onClick={(event) => {
            event.stopPropagation();
            // The menu may still stand open when a button beside it is pressed.
            setMenu(undefined);
            onOpenTool(tool);
          }}
        >
          <Icon name={icon} />
          {t(label)}
          {barred(tool) && <span className="count">≤ {formatNumber(longestServiceSide)} px</span>}
        </button>
      ))}
      <span className="bar__rule" />
      <IconButton
        icon="more"
        label={t('vevavi.nodeTools.more')}
        ref={button}
        aria-haspopup="menu"
        aria-expanded={menu !== undefined}
        onClick={(event) => {
          event.stopPropagation();
          // A folded bar has nothing but this button.
          const isFolded = event.currentTarget.closest('.is-folded');
          // A press while the menu is open closes it. Otherwise the list is picked at this moment:
          // seven entries in a folded bar, four in an unfolded one. Folding the bar later does not
          // change a menu that is already open.
          setMenu(menu ? undefined : isFolded ? [...barTools, ...menuTools] : menuTools);
        }}
      />
      <PresenceLayer value={menu}>
        {(tools) => (
          <ToolMenu
            tools={tools}
            barred={barred}
            onChoose={(tool) => {
              leave();
              onOpenTool(tool);
            }}
          />
        )}
      </PresenceLayer>
    </div>
  );
}

/**
 * Pixels kept free at the lower edge of the canvas.
 */
const viewToolsHeight = 56;

function ToolMenu({
  tools,
  barred,
  onChoose,
}: {
  tools: readonly ToolEntry[];
  barred(tool: NodeTool): false | { disabled: boolean; title: string };
  onChoose(tool: NodeTool): void;
}): ReactNode {
  const { t } = useLocale();
  const menu = useRef<HTMLDivElement>(null);
  const [sides, setSides] = useState('');
  // Measures the menu where it first lies, without a side class, and corrects it before anything
  // is painted. With the canvas ending at 800, a menu that ends at 750 goes above, since the limit
  // is 744. This happens once per opening, so a canvas resized meanwhile does not turn the menu.
  useLayoutEffect(() => {
    const { bottom, left } = menu.current!.getBoundingClientRect();
    // Outside a canvas the edges of the window count instead.
    const stage = menu.current!.closest('.react-flow')?.getBoundingClientRect();
    // There is no room for it low in the canvas, where the tools for the view lie, nor beside a bar at its left.
    const isLow = bottom > (stage?.bottom ?? window.innerHeight) - viewToolsHeight;
    const isCut = left < (stage?.left ?? 0);
    setSides(`${isLow ? 'menu--above' : ''} ${isCut ? 'menu--to-right' : ''}`);
  }, []);
  return (
    <Menu ref={menu} label={t('vevavi.nodeTools.more')} className={`menu--tight ${sides}`}>
      {tools.map(([tool, label, icon]) => (
        <button
          key={tool}
          type="button"
          role="menuitem"
          className="menu__item"
          {...barred(tool)}
          onClick={(event) => {
            event.stopPropagation();
            onChoose(tool);
          }}
        >
          <Icon name={icon} />
          {t(label)}
        </button>
      ))}
    </Menu>
  );
}
