import type { ReactNode } from 'react';

/** One line of the window: what it is about, what is so, and at its end what can be done. */
export function Setting({
  title,
  status,
  children,
}: {
  title: string;
  status?: ReactNode;
  children?: ReactNode;
}): ReactNode {
  return (
    <div className="setting">
      <div>
        <h3>{title}</h3>
        {typeof status === 'string' ? <p>{status}</p> : status}
      </div>
      {children}
    </div>
  );
}
