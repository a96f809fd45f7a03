import type { ReactNode } from 'react';
import { useLocale } from '../../app/locale/locale-provider.js';
import { useActiveVevavi } from '../../app/replica/use-workspace.js';
import type { VevaviContext } from '../context/vevavi-context.js';
import { useVevaviView } from '../context/window-parts.js';
import { VevaviMenuHost } from '../navigation/vevavi-menu-host.js';
import { beginNode } from '../workspace/begin-node.js';
import { vevaviContextMenu } from '../workspace/node-menu.js';
import { useMenuDismissal } from '../workspace/use-menu-dismissal.js';

/** The menus that the canvas opens under the pointer: of cards, of its ground, and for a new card. */
export function VevaviMenus({ context }: { context: VevaviContext }): ReactNode {
  const { locale, t } = useLocale();
  const { contextMenu, createNodeRequest } = useVevaviView((state) => ({
    contextMenu: state.contextMenu,
    createNodeRequest: state.createNodeRequest,
  }));
  // Nothing of the canvas while no menu is asked for.
  const vevavi = useActiveVevavi(({ nodes, vevaviHistory }) => (contextMenu ? { nodes, vevaviHistory } : undefined));
  useMenuDismissal();
  return (
    <VevaviMenuHost
      menu={contextMenu && vevavi && vevaviContextMenu(context, { ...vevavi, request: contextMenu, locale, t })}
      createNodeClientPoint={createNodeRequest?.clientPoint}
      createNodeHeading={createNodeRequest?.sourceNodeIds?.length ? t('nodeType.createFromNode') : undefined}
      onCreateNode={(kind) => void beginNode(context, kind)}
    />
  );
}
