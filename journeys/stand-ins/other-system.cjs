// Loaded first by every process of an application that is to find itself on macOS or Windows. Programs of that system are
// answered by system-program.cjs, and its browser is a Chromium of this machine without a display.
const childProcess = require('node:child_process');
const { EventEmitter } = require('node:events');
const fs = require('node:fs');
const { syncBuiltinESMExports } = require('node:module');
const { connect, Socket } = require('node:net');
const { join } = require('node:path');
const { PassThrough } = require('node:stream');

const { AMBREL_JOURNEY_BROWSER, AMBREL_SHELL_DEBUG_PORT } = process.env;
const isWindows = process.platform === 'win32';
const browser = isWindows
  ? 'C:\\Program Files\\Google\\Chrome\\Application\\chrome.exe'
  : '/Applications/Google Chrome.app/Contents/MacOS/Google Chrome';
const standIns = /(?:^|[\\/])(osascript|open|security|sandbox-exec|scutil|powershell|rundll32)(?:\.exe)?$/;

/** Gives what runs in place of a program of the other system. */
function translate(program, args) {
  const answer = (name, ...words) => [process.execPath, [join(__dirname, 'system-program.cjs'), name, ...words]];
  const [, name] = standIns.exec(program) ?? [];
  if (name) return answer(name, ...args);
  if (program === browser) return [AMBREL_JOURNEY_BROWSER, [...args, '--headless=new']];
  // The program that generates gets nothing of our environment, and sees no files but its own.
  const seesUs = ['--require', __filename, `--allow-fs-read=${__filename}`];
  return [program, isWindows && args.includes('--permission') ? [...seesUs, ...args] : args];
}

/** The browser's pipe, which cannot lead out of Wine, as a connection: see linux-browser.ts. */
function connectBrowser(args) {
  const socket = connect(Number(AMBREL_JOURNEY_BROWSER), '127.0.0.1');
  socket.write(`${JSON.stringify(args)}\n`);
  const child = Object.assign(new EventEmitter(), {
    exitCode: null,
    stderr: new PassThrough(),
    stdio: [null, null, null, socket, socket],
    kill: () => socket.destroy(),
  });
  socket.on('close', () => {
    child.exitCode = 0;
    child.emit('exit', 0, null);
  });
  return child;
}

/** Without a display, a second start of the browser opens no window in the running one. */
function openWindow(address) {
  const child = new EventEmitter();
  const request = `http://127.0.0.1:${AMBREL_SHELL_DEBUG_PORT}/json/new?${encodeURIComponent(address)}`;
  fetch(request, { method: 'PUT' }).then(
    () => child.emit('exit', 0, null),
    (error) => child.emit('error', error),
  );
  return child;
}

for (const name of ['spawn', 'execFile']) {
  const original = childProcess[name];
  childProcess[name] = (program, args, ...rest) => {
    const address = program === browser && args.find((arg) => arg.startsWith('--app='));
    if (address) return openWindow(address.slice('--app='.length));
    const [translated, words] = translate(program, args);
    return translated === AMBREL_JOURNEY_BROWSER && isWindows
      ? connectBrowser(args)
      : original(translated, words, ...rest);
  };
}

/** Programs that the other system has, for whoever only looks whether they are there. */
const present = [browser, '/usr/bin/sandbox-exec', '/bin/zsh'];
const { accessSync, existsSync, readlinkSync, renameSync } = fs;
fs.accessSync = (path, mode) => present.includes(path) || accessSync(path, mode);
fs.existsSync = (path) => present.includes(path) || existsSync(path);
fs.readlinkSync = (path, ...rest) => {
  if (/SingletonSocket$/.test(path)) throw new Error('There is no display'); // nor a window for whoever asks there
  return readlinkSync(path, ...rest);
};

if (isWindows) {
  // Wine 8 does not know this option of sockets.
  Socket.prototype.setKeepAlive = function () {
    return this;
  };
  // Virus scanners and indexers read files at any time, and whoever renames one then is refused.
  let renames = 0;
  const refuseSome = (from) => {
    renames += 1;
    if (renames % 10 === 5)
      throw Object.assign(new Error(`EPERM: operation not permitted, rename '${from}'`), { code: 'EPERM' });
  };
  fs.renameSync = (from, to) => {
    refuseSome(from);
    renameSync(from, to);
  };
  const { rename } = fs.promises;
  fs.promises.rename = async (from, to) => {
    refuseSome(from);
    await rename(from, to);
  };
} else {
  // Libraries with native parts go on seeing Linux.
  Object.defineProperty(process, 'platform', {
    configurable: true,
    get() {
      const { stackTraceLimit } = Error;
      Error.stackTraceLimit = 2;
      const caller = new Error().stack.split('\n')[2] ?? '';
      Error.stackTraceLimit = stackTraceLimit;
      return /node_modules|node:/.test(caller) ? 'linux' : 'darwin';
    },
  });
}
syncBuiltinESMExports();
