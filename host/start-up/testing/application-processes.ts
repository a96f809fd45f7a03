import { readdirSync, readFileSync } from 'node:fs';

/**
 * The processes of an application whose data lie in this folder, or only those with this title. The runtime's arguments give
 * way to its title, and some of the browser's processes have no environment to read.
 */
export function applicationProcesses(folder: string, title = ''): number[] {
  return readdirSync('/proc')
    .map(Number)
    .filter((id) => {
      try {
        const [command, environment] = ['cmdline', 'environ'].map((name) =>
          readFileSync(`/proc/${id}/${name}`, 'utf8'),
        );
        return command?.includes(title) && (command + (environment ?? '')).includes(folder);
      } catch {
        return false; // no process, or one that has just ended
      }
    });
}

/** Ends a process at once, and without regard to what it does. */
export function killProcess(id: number): void {
  try {
    process.kill(id, 'SIGKILL');
  } catch {
    // It was quicker.
  }
}
