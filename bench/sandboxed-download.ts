/*
 * Times `curl` as it fetches 1 GB from a local server, once inside the platform's sandbox through
 * its proxy and once directly. `prepare` starts the server in a child process and learns its port
 * from the first line that it prints; both downloads then use that origin. Each checks the size
 * that `curl` reports, so a download that breaks off fails instead of passing for a fast one.
 */
import { type ChildProcess, execFile, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, realpathSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { promisify } from 'node:util';
import { createPlatformCommandExecution } from '../runtime/infrastructure/process/create-platform-sandbox-runner.js';
import type { Benchmark } from './benchmark.js';

const bytes = 1_000_000_000;
/**
 * The program of the server, passed to Node as text. It sends the same buffer of 1 MB 1,000 times
 * and waits for `drain` when the socket is full; without that wait, the unsent parts would pile up
 * in memory.
 */
const site = `
  const part = Buffer.alloc(1_000_000);
  const server = require('node:http').createServer(async (request, response) => {
    response.writeHead(200, { 'content-length': ${bytes} });
    for (let sent = 0; sent < ${bytes}; sent += part.length) {
      if (!response.write(part)) await new Promise((resolve) => response.once('drain', resolve));
    }
    response.end();
  });
  server.listen(0, '127.0.0.1', () => console.log(server.address().port));`;
/** Makes `curl` use a tunnel, as nearly all downloads do: those from sites with `https`. */
const tunnel = '--proxytunnel';
/**
 * Throws the content away and prints the number of bytes received, which is the output that
 * `requireWhole` compares.
 */
const download = ['-sS', '-o', '/dev/null', '-w', '%{size_download}'];

/** The server runs in a process of its own, like every site. */
let server: ChildProcess;
let origin: string;
let folder: string;

export default {
  name: 'a sandboxed command that downloads 1 GB through the proxy, against the same download without both',
  target: 4,

  async prepare() {
    folder = mkdtempSync(join(realpathSync(tmpdir()), 'ambrel-bench-'));
    server = spawn(process.execPath, ['-e', site], { stdio: ['ignore', 'pipe', 'inherit'] });
    // The server prints its port once it listens, so this line also tells that it is ready for
    // connections.
    const [port] = await once(createInterface({ input: server.stdout! }), 'line');
    origin = `http://127.0.0.1:${port}`;
  },

  async subject() {
    const { output } = await createPlatformCommandExecution().run({
      executable: '/usr/bin/curl',
      arguments: [...download, tunnel, origin],
      cwd: folder,
      readRoots: [folder],
      writeRoots: [folder],
      network: 'public',
      // The proxy takes the site for a local service; all others on this machine are closed.
      admittedOrigins: [origin],
      automationBundleIds: [],
      runtimeBundles: [],
      environment: { HOME: folder, PATH: '/usr/bin' },
      timeoutMs: 120_000,
      maxOutputBytes: 10_000,
    });
    requireWhole(output);
  },

  async baseline() {
    // `--noproxy '*'` keeps `curl` from using a proxy that the environment may name.
    const { stdout } = await promisify(execFile)('/usr/bin/curl', [...download, '--noproxy', '*', origin]);
    requireWhole(stdout);
  },

  dispose() {
    server.kill();
    rmSync(folder, { recursive: true });
  },
} satisfies Benchmark;

function requireWhole(size: string): void {
  if (size !== String(bytes)) throw new Error(`The download is not whole: ${size}`);
}
