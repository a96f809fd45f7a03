import type { MouseEvent, ReactNode } from 'react';
import { normalizeVevaviNodeResize, vevaviNodeResizeBounds } from '../../../shared/vevavi/vevavi-node-geometry.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { Icon } from '../../app/ui/icon.js';
import type { CreativeNodeData } from '../context/creative-node-data.js';

/**
 * Stands at the lower edge of a card that is too low for its text. A press makes it as high as that. The style sheet shows the
 * mark only where the text goes on.
 */
export function HiddenTextMark({ nodeId, data }: { nodeId: string; data: CreativeNodeData }): ReactNode {
  const { t } = useLocale();
  const bounds = vevaviNodeResizeBounds({ kind: 'instruction', data });
  if (Number(data.height) >= bounds.maxHeight) return null;
  const showAll = ({ currentTarget }: MouseEvent) => {
    const card = currentTarget.closest<HTMLElement>('.creative-node');
    const text = card?.querySelector<HTMLElement>('.creative-node__text');
    if (!card || !text) return;
    const height = card.offsetHeight + wholeHeight(text) - text.offsetHeight;
    const size = normalizeVevaviNodeResize(card.offsetWidth, height, bounds);
    if (size) data.onResize?.({ nodeId, ...size, geometrySessionId: data.geometrySessionId, showsAllText: true });
  };
  return (
    <button
      type="button"
      className="hidden-text-mark nodrag"
      tabIndex={-1}
      title={t('node.showAllText')}
      onClick={showAll}
    >
      <Icon name="chevron" className="icon--small" />
    </button>
  );
}

/** How high the text would be if the card left it room. */
function wholeHeight(text: HTMLElement): number {
  text.classList.add('is-whole');
  const height = text.offsetHeight;
  text.classList.remove('is-whole');
  return height;
}
