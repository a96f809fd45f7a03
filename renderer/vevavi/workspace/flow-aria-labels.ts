import type { AriaLabelConfig } from '@xyflow/react';
import type { Translate } from '../../app/locale/translate.js';

/**
 * The literal values let the lookup below yield known message keys. A direction beyond these four
 * would give undefined in place of a key.
 */
const directions = {
  left: 'vevaviFlow.direction.left',
  right: 'vevaviFlow.direction.right',
  up: 'vevaviFlow.direction.up',
  down: 'vevaviFlow.direction.down',
} as const;

/** What the graph view tells screen readers. */
export function flowAriaLabels(t: Translate): AriaLabelConfig {
  // In the live message the direction is translated first and then set into the sentence, as in
  // "Moved the selected node left."
  return {
    'node.a11yDescription.default': t('vevaviFlow.nodeDescriptionKeyboard'),
    'node.a11yDescription.keyboardDisabled': t('vevaviFlow.nodeDescription'),
    'node.a11yDescription.ariaLiveMessage': ({ direction, x, y }) =>
      t('vevaviFlow.moved', { direction: t(directions[direction as keyof typeof directions]), x, y }),
    'edge.a11yDescription.default': t('vevaviFlow.edgeDescription'),
    'controls.ariaLabel': t('vevaviFlow.controls'),
    'controls.zoomIn.ariaLabel': t('vevaviFlow.zoomIn'),
    'controls.zoomOut.ariaLabel': t('vevaviFlow.zoomOut'),
    'controls.fitView.ariaLabel': t('vevaviFlow.fitView'),
    'controls.interactive.ariaLabel': t('vevaviFlow.toggleInteractivity'),
    'minimap.ariaLabel': t('vevaviFlow.minimap'),
    'handle.ariaLabel': t('vevaviFlow.handle'),
  };
}
