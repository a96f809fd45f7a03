import { type RefObject, useEffect, useState } from 'react';

const restMs = 2_500;

/** Whether the pointer lies still and no key is pressed. Then nothing has to lie over what the user looks at. */
export function useRestingPointer(over: RefObject<HTMLElement | null>): boolean {
  const [resting, setResting] = useState(false);
  useEffect(() => {
    const element = over.current;
    let timer: ReturnType<typeof setTimeout>;
    const wake = () => {
      clearTimeout(timer);
      timer = setTimeout(() => setResting(true), restMs);
      setResting(false);
    };
    wake();
    element?.addEventListener('pointermove', wake);
    window.addEventListener('keydown', wake);
    return () => {
      clearTimeout(timer);
      element?.removeEventListener('pointermove', wake);
      window.removeEventListener('keydown', wake);
    };
  }, [over]);
  return resting;
}
