import { useState } from 'react';

/** Does one thing at a time: `isWorking` until it is done, also when it fails. */
export function useWork(): [isWorking: boolean, work: (task: () => Promise<unknown>) => Promise<void>] {
  const [isWorking, setWorking] = useState(false);
  const work = async (task: () => Promise<unknown>) => {
    setWorking(true);
    try {
      await task();
    } finally {
      setWorking(false);
    }
  };
  return [isWorking, work];
}
