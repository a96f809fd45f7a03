// Serves the pages to an application in development, and ends with the command that has started it.
import { createServer } from 'vite';

process.once('disconnect', () => process.exit());
const server = await createServer({
  configFile: 'tools/pages.config.ts',
  // The shell looks at each request of a page, so a thousand single modules would take many seconds.
  experimental: { bundledDev: true },
  server: { host: '127.0.0.1' },
});
await server.listen();
process.send(server.resolvedUrls.local[0]);
console.log('Edited pages show at once. For the other programs, end this and run it again.');
