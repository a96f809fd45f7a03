import { useLayoutEffect, useRef, useState } from 'react';

/** Makes something once; whenever it is called later, it reads the input of the newest render. */
export function useNewestInput<Input, Made>(input: Input, make: (read: () => Input) => Made): Made {
  const newest = useRef(input);
  // Before the promise of a command goes on: the window draws the command's answer first.
  useLayoutEffect(() => {
    newest.current = input;
  });
  const [made] = useState(() => make(() => newest.current));
  return made;
}
