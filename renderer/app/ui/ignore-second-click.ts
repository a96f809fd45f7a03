import type { MouseEvent } from 'react';

/**
 * Around the answers to a question. It may appear under the mouse just when somebody double-clicks, and the second click was
 * meant for what stood there before.
 */
export function ignoreSecondClick(event: MouseEvent): void {
  if (event.detail > 1) event.stopPropagation();
}
