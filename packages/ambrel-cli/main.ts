#!/usr/bin/env node
import { EnvHttpProxyAgent, fetch } from 'undici';
import { runCli } from './run-cli.js';

async function main(): Promise<void> {
  // Goes through HTTP_PROXY and HTTPS_PROXY, which fetch alone would not. A tunnel keeps what a proxy says from passing
  // for an answer.
  const dispatcher = new EnvHttpProxyAgent({ proxyTunnel: true });
  process.exitCode = await runCli({
    args: process.argv.slice(2),
    environment: process.env,
    write: (line) => console.log(line),
    fetch: ((url: string, options: object) =>
      fetch(url, { ...options, dispatcher })) as unknown as typeof globalThis.fetch,
  });
  await dispatcher.close();
}

void main();
