// What the commands need of the machine: a Node.js that can install, the libraries of package-lock.json and a few programs.
// Runs before anything is installed, so it imports nothing but Node.js itself.
import { spawn, spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { accessSync, constants, existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { delimiter, dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { runWithProgress } from './run-with-progress.mjs';

export const projectRoot = join(dirname(fileURLToPath(import.meta.url)), '..');

const { platform, env } = process;

/** Where the installers of macOS and Windows put browsers, which no search by name finds. */
const browserPlaces = {
  darwin: ['/Applications', join(homedir(), 'Applications')].flatMap((folder) =>
    ['Chromium', 'Google Chrome', 'Microsoft Edge'].map((name) => join(folder, `${name}.app/Contents/MacOS/${name}`)),
  ),
  win32: [env.LOCALAPPDATA, env.ProgramFiles, env['ProgramFiles(x86)']].flatMap((folder) =>
    ['Chromium/Application/chrome.exe', 'Google/Chrome/Application/chrome.exe', 'Microsoft/Edge/Application/msedge.exe']
      .filter(() => folder)
      .map((program) => join(folder, program)),
  ),
};

/**
 * Programs by purpose; any one name of a list will do. `debian` is the package that brings it. Those that name `systems` are
 * used on these alone.
 */
export const programs = {
  browser: {
    names: ['chromium', 'google-chrome', 'google-chrome-stable', 'microsoft-edge'],
    places: browserPlaces[platform],
    product: 'Google Chrome',
    debian: ['chromium', 'chromium-sandbox', 'fonts-noto-cjk', 'fonts-noto-color-emoji'],
    purpose: 'draws the windows',
  },
  sandbox: {
    systems: ['linux'],
    names: ['bwrap'],
    debian: ['bubblewrap'],
    purpose: "keeps the agent's commands apart",
  },
  media: {
    systems: ['linux', 'darwin'],
    names: ['ffmpeg'],
    debian: ['ffmpeg'],
    purpose: 'reads and writes sound and video',
  },
  metadata: {
    systems: ['linux', 'darwin'],
    names: ['exiftool'],
    debian: ['libimage-exiftool-perl'],
    purpose: 'reads what pictures say of themselves',
  },
  python: {
    systems: ['linux', 'darwin'],
    names: ['python3'],
    debian: ['python3', 'python3-pip', 'python3-venv'],
    purpose: 'runs the scripts of skills',
  },
  keyStore: {
    systems: ['linux'],
    names: ['secret-tool'],
    debian: ['libsecret-tools'],
    purpose: 'keeps the sign-in for the next start',
  },
  dialogs: { systems: ['linux'], names: ['zenity'], debian: ['zenity'], purpose: 'asks for files and folders' },
  trash: { systems: ['linux'], names: ['gio'], debian: ['libglib2.0-bin'], purpose: 'moves folders to the trash' },
  links: { systems: ['linux'], names: ['xdg-open'], debian: ['xdg-utils'], purpose: 'opens web pages and folders' },
};

/** Ends the command with one line that says what is wrong and what to do. */
export function fail(message) {
  console.error(message);
  process.exit(1);
}

export function isRunning(processId) {
  try {
    return process.kill(processId, 0);
  } catch (error) {
    return error.code === 'EPERM';
  }
}

export function findProgram(names, places = []) {
  const folders = (env.PATH ?? '').split(delimiter);
  const ending = platform === 'win32' ? '.exe' : '';
  const inPath = names.flatMap((name) => folders.map((folder) => join(folder, name + ending)));
  return [...inPath, ...places].find((path) => existsSync(path));
}

export function run(command, args, options = {}) {
  const { status, error } = spawnSync(command, args, { cwd: projectRoot, stdio: 'inherit', ...options });
  if (error) fail(`${command} did not start: ${error.message}`);
  return status ?? 1;
}

/**
 * The Node.js for everything but these commands themselves: the one that package.json pins, of whose packages npm installs
 * that of this system. Where there is none, ours serves. A build has its own.
 */
export function applicationNode(root = projectRoot) {
  return carriedNode(root) ?? process.execPath;
}

export function carriedNode(root = projectRoot) {
  const { optionalDependencies } = JSON.parse(readFileSync(join(projectRoot, 'package.json'), 'utf8'));
  return Object.keys(optionalDependencies)
    .map((name) => join(root, 'node_modules', name, 'bin', process.platform === 'win32' ? 'node.exe' : 'node'))
    .find((path) => existsSync(path));
}

function requireNode(least, reason = '') {
  const [major = 0, minor = 0] = process.versions.node.split('.').map(Number);
  const [leastMajor, leastMinor] = least.split('.').map(Number);
  if (major > leastMajor || (major === leastMajor && minor >= leastMinor)) return;
  const needed = `Ambrel Vevavi needs Node.js ${least} or newer`;
  fail(`${reason}${needed}; this is ${process.versions.node}. Install it from nodejs.org.`);
}

function requireWritableFolder() {
  try {
    accessSync(projectRoot, constants.W_OK);
  } catch {
    fail(`This folder cannot be written: ${projectRoot}. Copy the project to a folder of your own.`);
  }
}

/**
 * Tells the state of the libraries, which are installed anew when package-lock.json has changed since the last time.
 */
function readLibraryState() {
  const wanted = createHash('sha256')
    .update(readFileSync(join(projectRoot, 'package-lock.json')))
    .digest('hex');
  const stamp = join(projectRoot, 'node_modules', '.installed');
  const isInstalled = existsSync(stamp) && readFileSync(stamp, 'utf8') === wanted;
  return { isInstalled, note: () => writeFileSync(stamp, wanted) };
}

/** Gives what is to be said when it fails. */
async function installLibraries() {
  console.log('Installing the libraries (about a minute) …');
  // Nothing needs the scripts of packages: native parts come with them. Some packages want the Node.js that they bring along.
  const args = ['ci', '--ignore-scripts', '--engine-strict=false', '--loglevel=error', '--no-audit', '--no-fund'];
  const { code, errors } = await runNpm(args, 'libraries');
  return code
    ? `${errors}The libraries could not be installed: see the lines above, then run the command again.`
    : undefined;
}

/** npm itself would try for more than a minute, in silence. */
async function requireRegistry() {
  const { errors } = await runNpm(['ping', '--fetch-retries=0', '--fetch-timeout=15000'], 'asking the registry');
  const unreachable = /\b(EAI_AGAIN|ENOTFOUND|ECONNREFUSED|ENETUNREACH|EHOSTUNREACH|ETIMEDOUT)\b/.exec(errors);
  if (!unreachable) return;
  fail(
    `The package registry cannot be reached (${unreachable[0]}). Check your network, or the proxy that npm is to use.`,
  );
}

/** Runs npm by its script where that is known: Windows starts no `npm.cmd` without a shell. */
function runNpm(args, work) {
  const besideNode = join(dirname(process.execPath), 'node_modules', 'npm', 'bin', 'npm-cli.js');
  const script = [env.npm_execpath, besideNode].find((path) => path?.endsWith('npm-cli.js') && existsSync(path));
  const [command, ...first] = script ? [process.execPath, script] : ['npm'];
  return runWithProgress(command, [...first, ...args], {
    cwd: projectRoot,
    describe: (_, seconds) => `${work}: ${seconds} s`,
  });
}

async function requireRunningNode() {
  const carried = carriedNode();
  let failure = carried && failureOf(carried);
  if (failure?.includes('libatomic')) {
    if (installsDebianPackages()) await installNodeLibrary();
    failure = failureOf(carried);
    if (failure) fail('Please install libatomic (runs Node.js). On Debian or Ubuntu: sudo apt-get install libatomic1');
  }
  // Built for the usual C library, it does not start on every Linux.
  if (failure) rmSync(carried);
  if (!carriedNode()) requireNode('22.19', 'The Node.js that the application brings does not run here. ');
  // npm would run our commands with it, and Windows lets no program be replaced by itself.
  if (process.platform === 'win32') {
    for (const name of ['node', 'node.cmd', 'node.ps1']) {
      rmSync(join(projectRoot, 'node_modules', '.bin', name), { force: true });
    }
  }
}

function failureOf(node) {
  const { status, stderr } = spawnSync(node, ['--version'], { encoding: 'utf8' });
  return status === 0 ? undefined : stderr || 'it does not start';
}

function installsDebianPackages() {
  return process.platform === 'linux' && process.getuid?.() === 0 && existsSync('/usr/bin/apt-get');
}

/** All that the Node.js of the application needs and a bare system lacks. */
async function installNodeLibrary() {
  await runAptGet('update');
  await installDebianPackages(['libatomic1']);
}

const installDebianPackages = (packages) => runAptGet('install', '-y', '--no-install-recommends', ...packages);

async function runAptGet(...args) {
  // A line of its progress: what it does, to which package, the percentage, a description.
  const describe = (line) => {
    const [kind, , percentage = '0'] = line.split(':');
    return `programs ${kind === 'dlstatus' ? 'downloaded' : 'installed'}: ${Math.round(Number(percentage))} %`;
  };
  const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' };
  const { errors } = await runWithProgress('apt-get', ['-o', 'APT::Status-Fd=3', ...args], { env, describe });
  if (errors) console.error(errors.trimEnd());
}

/** The command finds the build done, or builds again and says then what is wrong. */
async function buildAhead() {
  const script = join(projectRoot, 'tools', 'build-folder.mjs');
  await once(spawn(applicationNode(), [script], { cwd: projectRoot, stdio: 'ignore' }), 'close');
}

const findMissing = (wanted) =>
  wanted.filter((name) => {
    const { systems = [platform], names, places } = programs[name];
    return systems.includes(platform) && !findProgram(names, places);
  });
const packagesOf = (names) => names.flatMap((name) => programs[name].debian);

/** Advises on missing programs. Without those that are not needed the command goes on. */
function adviseOn(missing, needed) {
  if (!missing.length) return;
  const isLinux = platform === 'linux';
  const needs = missing
    .map((name) => programs[name])
    .map(({ names, product, purpose }) => `${(!isLinux && product) || names[0]} (${purpose})`);
  const onLinux = ` On Debian or Ubuntu: sudo apt-get install ${packagesOf(missing).join(' ')}`;
  const advice = `Please install ${needs.join(', ')}.${isLinux ? onLinux : ''}`;
  if (missing.some((name) => needed.includes(name))) fail(advice);
  console.warn(`${advice}\nUntil then the application goes without them.`);
}

/**
 * The programs take longest by far, so that the libraries are installed beside them, and the application built, which needs
 * only the first of their packages. Gives what is to be said when the libraries fail.
 */
async function installEverything(packages, libraries) {
  console.log(`Installing ${packages.join(', ')} with all that they need (a few minutes on a bare system) …`);
  const nodeLibrary = installNodeLibrary();
  const installation = nodeLibrary.then(() => installDebianPackages(packages));
  const failure = libraries.isInstalled ? undefined : await installLibraries();
  await nodeLibrary;
  if (!failure) await buildAhead();
  await installation;
  return failure;
}

/**
 * Prepares the machine. On Debian as root missing programs are installed by name; elsewhere the user learns what to
 * install.
 */
export async function prepareMachine(wantedPrograms, neededPrograms = wantedPrograms) {
  requireNode('20.20');
  requireWritableFolder();
  const missing = findMissing(wantedPrograms);
  const installsPrograms = missing.length > 0 && installsDebianPackages();
  if (!installsPrograms) adviseOn(missing, neededPrograms);
  const libraries = readLibraryState();
  if (!libraries.isInstalled) await requireRegistry();
  const failure = installsPrograms
    ? await installEverything(packagesOf(missing), libraries)
    : !libraries.isInstalled && (await installLibraries());
  if (failure) fail(failure);
  if (!libraries.isInstalled) {
    await requireRunningNode();
    libraries.note();
  }
  // Not what apt-get says counts: a program that is installed already may lie outside PATH.
  if (installsPrograms) adviseOn(findMissing(wantedPrograms), neededPrograms);
  // By this name parts of the application look for a Node.js, and npm's own may be too old for them.
  if (process.env.npm_node_execpath) process.env.npm_node_execpath = applicationNode();
}
