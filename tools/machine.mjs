// What the commands need of the machine: a recent Node.js, the libraries of package-lock.json and a few programs.
// Runs before anything is installed, so it imports nothing but Node.js itself.
import { spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { accessSync, constants, existsSync, readFileSync, writeFileSync } from 'node:fs';
import { delimiter, dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';

export const projectRoot = join(dirname(fileURLToPath(import.meta.url)), '..');

/** Programs by purpose; any one name of a list will do. `debian` is the package that brings it. */
export const programs = {
  browser: {
    names: ['chromium', 'google-chrome', 'google-chrome-stable', 'microsoft-edge'],
    debian: ['chromium', 'chromium-sandbox', 'fonts-noto-cjk'],
    purpose: 'draws the windows',
  },
  sandbox: { names: ['bwrap'], debian: ['bubblewrap'], purpose: "keeps the agent's commands apart" },
  media: { names: ['ffmpeg'], debian: ['ffmpeg'], purpose: 'reads and writes sound and video' },
  metadata: {
    names: ['exiftool'],
    debian: ['libimage-exiftool-perl'],
    purpose: 'reads what pictures say of themselves',
  },
  python: {
    names: ['python3'],
    debian: ['python3', 'python3-pip', 'python3-venv'],
    purpose: 'runs the scripts of skills',
  },
  keyStore: { names: ['secret-tool'], debian: ['libsecret-tools'], purpose: 'keeps the sign-in for the next start' },
  dialogs: { names: ['zenity'], debian: ['zenity'], purpose: 'asks for files and folders' },
};

/** The database driver is compiled where its maker's download cannot be reached. */
const compilers = ['g++', 'clang++'];
const compilerPackages = ['g++', 'make', 'python3'];

/** Ends the command with one line that says what is wrong and what to do. */
export function fail(message) {
  console.error(message);
  process.exit(1);
}

export function findProgram(names) {
  const folders = (process.env.PATH ?? '').split(delimiter);
  return names.flatMap((name) => folders.map((folder) => join(folder, name))).find((path) => existsSync(path));
}

export function run(command, args, options = {}) {
  const { status, error } = spawnSync(command, args, { cwd: projectRoot, stdio: 'inherit', ...options });
  if (error) fail(`${command} did not start: ${error.message}`);
  return status ?? 1;
}

function requireNode() {
  const [major = 0, minor = 0] = process.versions.node.split('.').map(Number);
  if (major < 20 || (major === 20 && minor < 20)) {
    fail(`Ambrel Vevavi needs Node.js 20.20 or newer; this is ${process.versions.node}. Install it from nodejs.org.`);
  }
}

function requireWritableFolder() {
  try {
    accessSync(projectRoot, constants.W_OK);
  } catch {
    fail(`This folder cannot be written: ${projectRoot}. Copy the project to a folder of your own.`);
  }
}

/** Installs the libraries when package-lock.json has changed since the last time. */
function installLibraries() {
  const lock = createHash('sha256')
    .update(readFileSync(join(projectRoot, 'package-lock.json')))
    .digest('hex');
  const stamp = join(projectRoot, 'node_modules', '.installed');
  if (existsSync(stamp) && readFileSync(stamp, 'utf8') === lock) return;
  if (!findProgram(compilers) && installsDebianPackages()) installDebianPackages(compilerPackages);
  console.log('Installing the libraries (about a minute) …');
  // Native modules build against the headers that came with this Node.js where it has them.
  const prefix = dirname(dirname(process.execPath));
  const env = existsSync(join(prefix, 'include', 'node'))
    ? { ...process.env, npm_config_nodedir: prefix }
    : process.env;
  const status = run(process.platform === 'win32' ? 'npm.cmd' : 'npm', ['ci', '--no-audit', '--no-fund'], { env });
  if (status && !findProgram(compilers)) {
    fail(
      'The libraries could not be installed. Install a C++ compiler, make and Python 3, then run the command again.',
    );
  }
  if (status) fail('The libraries could not be installed: see the lines above, then run the command again.');
  writeFileSync(stamp, lock);
}

function installsDebianPackages() {
  return process.platform === 'linux' && process.getuid?.() === 0 && existsSync('/usr/bin/apt-get');
}

function installDebianPackages(packages) {
  console.log(`Installing ${packages.join(', ')} …`);
  const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' };
  const quiet = { env, stdio: ['ignore', 'ignore', 'inherit'] };
  run('apt-get', ['update'], quiet);
  run('apt-get', ['install', '-y', '--no-install-recommends', ...packages], quiet);
}

/**
 * On Debian as root missing programs are installed by name; elsewhere the user learns what to install. Without those that
 * are not needed the command goes on.
 */
function installPrograms(wanted, needed) {
  const findMissing = () => wanted.filter((name) => !findProgram(programs[name].names));
  const missing = findMissing();
  if (!missing.length) return;
  const packages = missing.flatMap((name) => programs[name].debian);
  if (installsDebianPackages()) {
    installDebianPackages(packages);
    // Not what apt-get says counts: a program that is installed already may lie outside PATH.
    if (!findMissing().length) return;
  }
  const needs = missing.map((name) => `${programs[name].names[0]} (${programs[name].purpose})`).join(', ');
  const advice = `Please install ${needs}. On Debian or Ubuntu: sudo apt-get install ${packages.join(' ')}`;
  if (missing.some((name) => needed.includes(name))) fail(advice);
  console.warn(`${advice}\nUntil then the application goes without them.`);
}

export function prepareMachine(wantedPrograms, neededPrograms = wantedPrograms) {
  requireNode();
  requireWritableFolder();
  installPrograms(wantedPrograms, neededPrograms);
  installLibraries();
}
