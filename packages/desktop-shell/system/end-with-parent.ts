const GRACE_MS = 5_000;

/**
 * Options for Node.js that end a process some seconds after its parent, in case that it does not end by itself: a busy process
 * does not notice that its channel has closed. A thread watches, since the main one may never be free.
 */
export function endWithParent(parentId = process.pid): string[] {
  const preload = `
    import { isMainThread, Worker } from 'node:worker_threads';
    if (isMainThread) { // its parent may be gone already
      process.execArgv.splice(process.execArgv.indexOf('--import'), 2); // processes that this one starts have another parent
      new Worker(${JSON.stringify(`(${watchParent})(${parentId}, ${GRACE_MS})`)}, { eval: true, execArgv: [] }).unref();
    }`;
  return ['--import', `data:text/javascript,${encodeURIComponent(preload)}`];
}

/** Travels to the thread as text and may use nothing from outside itself. */
function watchParent(parentId: number, graceMs: number): void {
  setInterval(() => {
    if (process.ppid === parentId) return;
    setTimeout(() => process.kill(process.pid, 'SIGKILL'), graceMs);
  }, 500);
}
