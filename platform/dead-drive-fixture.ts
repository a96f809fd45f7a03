import { spawnSync } from 'node:child_process';
import { closeSync, openSync } from 'node:fs';

/**
 * For tests: mounts a drive on a folder whose server never answers, as one in a network that is gone. Gives how it comes to
 * an end, or nothing where that is not allowed.
 */
export function mountDeadDrive(folder: string): (() => void) | undefined {
  let server: number;
  try {
    server = openSync('/dev/fuse', 'r+');
  } catch {
    return undefined;
  }
  const options = 'fd=3,rootmode=40000,user_id=0,group_id=0,allow_other';
  const { status } = spawnSync('mount', ['-i', '-t', 'fuse', '-o', options, 'dead', folder], {
    stdio: ['ignore', 'ignore', 'ignore', server],
  });
  if (status === 0) {
    let isOver = false;
    return () => {
      if (isOver) return;
      isOver = true;
      closeSync(server);
      spawnSync('umount', ['-l', folder]);
    };
  }
  closeSync(server);
  return undefined;
}

/** For tests: mounts a drive of its own that answers. Gives how it comes to an end, or nothing where that is not allowed. */
export function mountDrive(folder: string): (() => void) | undefined {
  const { status } = spawnSync('mount', ['-t', 'tmpfs', 'drive', folder], { stdio: 'ignore' });
  return status === 0 ? () => void spawnSync('umount', ['-l', folder]) : undefined;
}
