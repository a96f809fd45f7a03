/** Ends this process as soon as the one that started it over a channel is gone, and be it that it went before our first line. */
export function endWithParent(): void {
  // As if we were told to end, which Windows would do at once.
  const end = () => process.emit('SIGTERM', 'SIGTERM') || process.exit();
  process.once('disconnect', end);
  if (process.connected === false) end();
}
