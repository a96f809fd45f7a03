/**
 * Small programs that Node.js runs inside a sandbox. They travel as text, because no file of ours is seen there, so they
 * may use nothing that stands outside of them.
 */

/** `openProxyPort` as the code of one call. */
export const openProxyPortScript = (port: number) => `(${openProxyPort})(${port})`;

/** Code that Node.js runs before a program, as an option without blanks, which fits into `NODE_OPTIONS`. */
const importOption = (code: string) => `--import=data:text/javascript;base64,${Buffer.from(code).toString('base64')}`;

export const fetchThroughProxyOption = importOption(`(${fetchThroughProxy})()`);

/** `openOwnProxyPort` for a program of ours, which can do that itself before it starts. */
export const openOwnProxyPortOption = (port: number) => importOption(`await (${openOwnProxyPort})(${port})`);

/** Opens the only port of a network without any other, and hands it to the process outside, which answers there from then on. */
function openProxyPort(port: number): void {
  const server = process.getBuiltinModule('node:net').createServer();
  server.listen(port, '127.0.0.1', () => process.send!('listening', server));
  process.once('message', () => process.exit());
  // That process was killed before the sandbox could be told to end with it. No event says so while the port is on its way.
  setInterval(() => process.connected || process.exit(1), 1_000);
}

/**
 * Opens that port without a process of its own, which would take as long to start as the program itself. The answer holds what
 * the program was still to learn, for which it may have waited long.
 */
async function openOwnProxyPort(port: number): Promise<void> {
  const server = process.getBuiltinModule('node:net').createServer();
  const answer = new Promise<object>((resolve) => process.once('message', resolve));
  server.listen(port, '127.0.0.1', () => process.send!('listening', server));
  const watch = setInterval(() => process.connected || process.exit(1), 1_000); // the same may have happened here
  Object.assign(process.env, await answer);
  clearInterval(watch);
  server.close();
  process.disconnect!();
}

/**
 * Sends `fetch` through the proxy: until Node.js 22.21 and 24.5 it does not look at `HTTP_PROXY`, whatever
 * `NODE_USE_ENV_PROXY` says.
 */
function fetchThroughProxy(): void {
  const [major = 0, minor = 0] = process.versions.node.split('.').map(Number);
  if (major > 24 || (major === 24 && minor >= 5) || (major === 22 && minor >= 21)) return;
  const { request } = process.getBuiltinModule('node:http');
  const tls = process.getBuiltinModule('node:tls');

  type Target = { hostname: string; protocol: string; port: string; servername?: string };
  type Connected = (error: Error | null, socket?: import('node:net').Socket) => void;
  const connect = ({ hostname, protocol, port, servername = hostname }: Target, connected: Connected) => {
    const proxy = new URL(process.env.HTTP_PROXY!);
    const credentials = Buffer.from(`${proxy.username}:${proxy.password}`).toString('base64');
    request({
      host: proxy.hostname,
      port: proxy.port,
      method: 'CONNECT',
      path: `${hostname}:${port || (protocol === 'https:' ? 443 : 80)}`,
      headers: { 'proxy-authorization': `Basic ${credentials}` },
    })
      .once('connect', ({ statusCode }, socket) => {
        if (statusCode !== 200) {
          socket.destroy();
          connected(new Error(`${hostname} is out of reach: only the public internet can be asked`));
        } else if (protocol === 'https:') {
          const secure = tls.connect({ socket, servername, ALPNProtocols: ['http/1.1'] });
          secure.once('secureConnect', () => connected(null, secure)).once('error', connected);
        } else connected(null, socket);
      })
      .once('error', connected)
      .end();
  };

  const { fetch } = globalThis;
  globalThis.fetch = (...wanted) => {
    globalThis.fetch = fetch;
    // To name it loads what `fetch` connects with, which few programs need.
    void globalThis.Response;
    const dispatchers = globalThis as unknown as Record<symbol, { constructor: new (options: object) => never }>;
    const key = Symbol.for('undici.globalDispatcher.1');
    dispatchers[key] = new dispatchers[key]!.constructor({ connect });
    return fetch(...wanted);
  };
}
