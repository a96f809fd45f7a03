import type { ReactNode } from 'react';

/** Where nothing is yet: an empty picture box, as in a layout, and below it why, or what to do. */
export function EmptyPlace({ children }: { children: ReactNode }): ReactNode {
  return (
    <div className="empty-place">
      <span className="picture-box" />
      {children}
    </div>
  );
}
