/*
 * Wraps content in a native `details` element, so the browser itself keeps it open or closed
 * without any React state.
 */
import type { ReactNode } from 'react';
import { Icon } from './icon.js';

/** What is folded away behind one line. */
export function Fold({ title, children }: { title: ReactNode; children: ReactNode }): ReactNode {
  return (
    <details className="fold">
      <summary>
        <Icon name="chevron" className="icon--small" />
        {title}
      </summary>
      {children}
    </details>
  );
}
