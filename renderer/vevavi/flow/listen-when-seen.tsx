import { type ReactNode, useLayoutEffect, useState } from 'react';

/**
 * Lets the canvas hear the wheel as soon as it is seen. React attaches the listeners of a large drawing only after painting it,
 * unless the drawing itself asks for another one.
 */
export function ListenWhenSeen(): ReactNode {
  const [, setIsDrawn] = useState(false);
  useLayoutEffect(() => setIsDrawn(true), []);
  return null;
}
