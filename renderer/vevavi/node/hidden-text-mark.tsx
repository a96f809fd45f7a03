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
    if (!card) return;
    const size = normalizeVevaviNodeResize(card.offsetWidth, wholeHeight(card), bounds);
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

/** How high the card would be with all of its text. */
function wholeHeight(card: HTMLElement): number {
  card.classList.add('is-whole');
  const height = card.offsetHeight;
  card.classList.remove('is-whole');
  return height;
}
