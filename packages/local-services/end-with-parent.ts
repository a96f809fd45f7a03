/** Ends this process soon after the one that started it, however that ended. Until then it keeps this one alive. */
export function endWithParent(): void {
  const parentId = process.ppid;
  setInterval(() => {
    if (process.ppid !== parentId || !isRunning(parentId)) process.kill(process.pid, 'SIGTERM');
  }, 500);
}

/** On Windows an orphan keeps the id of its parent. */
function isRunning(processId: number): boolean {
  try {
    return process.kill(processId, 0);
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EPERM'; // it runs as another user
  }
}
