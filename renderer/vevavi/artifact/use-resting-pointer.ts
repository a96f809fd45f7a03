import { type RefObject, useEffect, useState } from 'react';
import { hear } from '../../app/ui/hear.js';

const restMs = 2_500;

/** Whether the pointer lies still and no key is pressed. Then nothing has to lie over what the user looks at. */
export function useRestingPointer(over: RefObject<HTMLElement | null>): boolean {
  const [resting, setResting] = useState(false);
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout>;
    const wake = () => {
      clearTimeout(timer);
      timer = setTimeout(() => setResting(true), restMs);
      setResting(false);
    };
    wake();
    const stops = [hear(over.current, { pointermove: wake }), hear(window, { keydown: wake })];
    return () => {
      clearTimeout(timer);
      for (const stop of stops) stop();
    };
  }, [over]);
  return resting;
}
