#!/usr/bin/env node
// Starts the application with the online services of this machine. Further arguments go to the services, such as
// --forward-chat=http://127.0.0.1:11434/v1 for a model server of your own.
import { spawn } from 'node:child_process';
import { createInterface } from 'node:readline';
import { buildIfChanged } from './build-if-changed.mjs';
import { fail, prepareMachine, programs, projectRoot } from './machine.mjs';

prepareMachine(Object.keys(programs));
buildIfChanged();

/** The services answer with their addresses; when an earlier start runs them already, with those. */
function startServices() {
  const services = spawn(process.execPath, ['out/local-services/index.js', ...process.argv.slice(2)], {
    cwd: projectRoot,
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  return new Promise((resolve) => {
    createInterface({ input: services.stdout }).once('line', (line) =>
      resolve({ services, addresses: JSON.parse(line) }),
    );
    services.once('exit', (code) => code && fail('The local services did not start: see the line above.'));
  });
}

const { services, addresses } = await startServices();
const host = spawn(process.execPath, ['out/host/index.js'], {
  cwd: projectRoot,
  stdio: 'inherit',
  env: {
    AMBREL_STAGE: 'dev',
    AMBREL_WEB_BASE_URL: addresses.webBaseUrl,
    AMBREL_AUTH_BASE_URL: addresses.apiBaseUrl,
    AMBREL_OPENAPI_BASE_URL: addresses.openApiBaseUrl,
    AMBREL_NPM_REGISTRY: `${addresses.secureBaseUrl}/registry`,
    NODE_EXTRA_CA_CERTS: addresses.certificateFile,
    ...process.env,
  },
});

for (const signal of ['SIGINT', 'SIGTERM']) process.on(signal, () => host.kill(signal));
host.once('exit', (code, signal) => {
  services.kill();
  process.exit(code ?? (signal ? 1 : 0));
});
