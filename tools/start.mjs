#!/usr/bin/env node
// Starts the application with the online services of this machine, which get the further arguments.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { createInterface } from 'node:readline';
import { buildIfChanged } from './build-if-changed.mjs';
import { applicationNode, fail, prepareMachine, programs, projectRoot } from './machine.mjs';
import { offerRestart } from './offer-restart.mjs';
import { stageRuntimes } from './stage-runtimes.mjs';

const SERVICES_END_LIMIT_MS = 3_000;
const parentId = process.ppid;
const isWindows = process.platform === 'win32';
const help = `npm start -- [options]

  --forward-chat=URL     pass chat on to this OpenAI-compatible server, such as http://127.0.0.1:11434/v1
  --forward-images=URL   pass pictures on to this one
  --dev                  show edited pages at once, as npm run dev does

docs/environment.md lists what can be set in the environment.`;

const options = process.argv.slice(2);
if (options.some((option) => ['--help', '-h'].includes(option))) {
  console.log(help);
  process.exit();
}
const isDevelopment = options.includes('--dev');
requireDisplay();

await prepareMachine(Object.keys(programs), ['browser']);
const build = buildIfChanged();
stageRuntimes(build);

let host; // once the services answer
let ending = false;
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => end(signal));
// When npm is told to end, it ends its shell, and that tells nobody.
if (process.env.npm_lifecycle_event) setInterval(() => process.ppid === parentId || end('SIGTERM'), 500).unref();

const serviceOptions = options.filter((option) => option !== '--dev');
const services = start('local-services', serviceOptions, { stdio: ['ignore', 'pipe', 'inherit', 'ipc'] });
const servicesEnded = new Promise((resolve) => services.once('exit', resolve));
servicesEnded.then((code) => code && !host && !ending && fail('The local services did not start: see the line above.'));
// They answer with their addresses; when an earlier start runs them already, with those.
createInterface({ input: services.stdout }).once('line', (line) => ending || startHost(JSON.parse(line)));

/**
 * Each in a session of its own: Ctrl+C in the terminal reaches them through us, in order and only once. Over their channel
 * they notice our end, however that comes.
 */
function start(program, args, options) {
  return spawn(applicationNode(build), [join(build, 'out', program, 'index.js'), ...args], {
    cwd: projectRoot,
    // On Windows a detached process has no console, and each program that it starts would open a window for one. There they
    // hear of Ctrl+C themselves, and end in order, too.
    detached: !isWindows,
    windowsHide: true,
    ...options,
  });
}

/** Installing and building would take a minute before the browser says so. */
function requireDisplay() {
  const { DISPLAY, WAYLAND_DISPLAY, AMBREL_SHELL_HEADLESS } = process.env;
  if (process.platform !== 'linux' || DISPLAY || WAYLAND_DISPLAY || AMBREL_SHELL_HEADLESS === '1') return;
  fail('There is no display to open a window on. Start Ambrel Vevavi from a desktop session.');
}

/** Serves the pages from their sources, and tells open ones what has changed. */
async function startPageServer() {
  const server = spawn(applicationNode(), [join('tools', 'serve-pages.mjs')], {
    cwd: projectRoot,
    stdio: ['ignore', 'inherit', 'inherit', 'ipc'],
  });
  server.once('exit', (code) => code && fail('The server for the pages has ended: see the lines above.'));
  const [address] = await once(server, 'message');
  return { AMBREL_DEV_SERVER_URL: address };
}

async function startHost({ webBaseUrl, apiBaseUrl, openApiBaseUrl, secureBaseUrl, certificateFile }) {
  const env = {
    AMBREL_STAGE: 'dev',
    AMBREL_WEB_BASE_URL: webBaseUrl,
    AMBREL_AUTH_BASE_URL: apiBaseUrl,
    AMBREL_OPENAPI_BASE_URL: openApiBaseUrl,
    AMBREL_NPM_REGISTRY: `${secureBaseUrl}/registry`,
    // For the menus of the desktop.
    AMBREL_LAUNCHER: JSON.stringify({
      icon: join(projectRoot, 'assets', 'ambrel-logo-icon.png'),
      command: [process.execPath, import.meta.filename],
    }),
    ...process.env,
    ...(isDevelopment && (await startPageServer())),
    NODE_EXTRA_CA_CERTS: joinCertificates(certificateFile),
  };
  let code;
  let running; // in place of the one that we start
  do {
    host = start('host', [], { stdio: ['inherit', 'inherit', 'inherit', 'ipc'], env });
    running = undefined;
    host.on('message', (message) => {
      running = message.running;
    });
    // The channel closes once everything that came over it was read.
    [[code]] = await Promise.all([once(host, 'exit'), once(host, 'disconnect')]);
    host = undefined;
  } while (running && !ending && (await offerRestart(running, build)) && !ending);
  if (running && serviceOptions.length) console.log(`It goes on without ${serviceOptions.join(' ')}; close it first.`);
  await leave(code ?? 1);
}

/** Node.js takes one file of further certificates, and the user may have one already. */
function joinCertificates(certificateFile) {
  const own = process.env.NODE_EXTRA_CA_CERTS;
  if (!own || !existsSync(own)) return certificateFile;
  const joined = join(projectRoot, '.build', 'certificates.pem');
  mkdirSync(dirname(joined), { recursive: true });
  writeFileSync(joined, [own, certificateFile].map((file) => readFileSync(file, 'utf8')).join('\n'));
  return joined;
}

/** The application saves its work and ends; everything else follows it. */
function end(signal) {
  ending = true;
  if (!host) leave(1);
  else if (!isWindows) host.kill(signal);
  // Windows knows no signals, and would end it at once. The closed channel asks it to save its work, too.
  else if (host.connected) host.disconnect();
}

async function leave(code) {
  // Told by a signal on Windows, they would leave behind what they have written.
  if (isWindows && services.connected) services.disconnect();
  else services.kill();
  setTimeout(() => services.kill('SIGKILL'), SERVICES_END_LIMIT_MS);
  await servicesEnded;
  process.exit(code);
}
