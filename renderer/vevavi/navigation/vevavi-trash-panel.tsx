/*
 * Lists removed cards, each as a button that asks the caller to restore it by its id. Restoring
 * does not itself close the panel; a press outside or Escape does. Both look at the surrounding
 * tool element, not just the panel, and are switched off while the panel is closing.
 */
import { textLanguage } from '../../app/locale/text-language.js';
import './navigation.css';
import { type ReactNode, useRef } from 'react';
import type { VevaviNode } from '../../../shared/contracts/vevavi.js';
import { replaceReferenceTokens } from '../../../shared/generation/prompt-references.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { useOutsideDismiss } from '../../app/ui/use-outside-dismiss.js';
import type { PresencePhase } from '../../app/ui/use-presence-transition.js';
import { nodeDraft } from '../rules/node-content.js';
import { nodeTitle } from '../rules/node-title.js';
import { VevaviNodeThumbnail } from '../rules/vevavi-node-thumbnail.js';

/** What was taken off the canvas and can come back. */
export function VevaviTrashPanel({
  nodes,
  phase,
  onClose,
  onRestore,
}: {
  nodes: VevaviNode[];
  phase: PresencePhase;
  onClose(): void;
  onRestore(nodeId: string): void;
}): ReactNode {
  const { t } = useLocale();
  const closing = phase === 'closing';
  const panel = useRef<HTMLElement>(null);
  const tool = () => panel.current?.closest('.stage__tool');
  useOutsideDismiss(!closing, {
    // The whole tool counts as inside, so a press on its own button does not dismiss the panel as
    // an outside press.
    contains: (target) => tool()?.contains(target) ?? false,
    onOutsideDismiss: onClose,
    onEscapeDismiss() {
      // The focus moves to the tool's button only if it was in the panel; elsewhere it is left
      // alone.
      if (panel.current?.contains(document.activeElement)) tool()?.querySelector('button')?.focus();
      onClose();
    },
    pointerCapture: true,
  });
  return (
    <section
      ref={panel}
      className="trash-panel popover"
      aria-label={t('trash.label')}
      aria-hidden={closing || undefined}
      inert={closing}
    >
      <p className="menu__head">{t('vevavi.trash')}</p>
      {nodes.map((node) => {
        const title = nodeTitle(node, t);
        // Reference tokens are cut out of the prompt, so one made of nothing else ends up empty.
        const words = replaceReferenceTokens(nodeDraft(node)?.prompt ?? '', () => '').trim();
        // The path of a file comes first, then the words of the prompt, then the label for a blank
        // card. The second step needs ||, since an empty text would pass through ??.
        const file = node.file?.vevaviRelativePath ?? (words || t('node.blank'));
        return (
          <button
            key={node.id}
            type="button"
            className="menu__item menu__item--two"
            title={t('trash.restoreNode', { title })}
            onClick={() => onRestore(node.id)}
          >
            <VevaviNodeThumbnail node={node} />
            <span className="cut" lang={textLanguage(title)}>
              {title}
              {file !== title && <small>{file}</small>}
            </span>
            <span className="trash-panel__restore">{t('common.restore')}</span>
          </button>
        );
      })}
      {nodes.length === 0 && <p className="navigator__empty">{t('trash.empty')}</p>}
    </section>
  );
}
