/** Ends this process as soon as the one that started it over a channel is gone, and be it that it went before our first line. */
export function endWithParent(): void {
  const end = () => process.kill(process.pid, 'SIGTERM');
  process.once('disconnect', end);
  if (process.connected === false) end();
}
