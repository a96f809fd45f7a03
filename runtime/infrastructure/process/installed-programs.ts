import { existsSync, lstatSync, readlinkSync } from 'node:fs';
import { homedir } from 'node:os';
import { basename, dirname, isAbsolute, join } from 'node:path';
import { canonicalPath } from '../../../platform/canonical-path.js';
import { isNativePathInside } from '../../../platform/native-path.js';

/** Where Linux distributions and package managers install programs. */
const programRoots = ['/usr', '/opt', '/nix/store', '/gnu/store', '/snap', '/home/linuxbrew/.linuxbrew'];
/** Links into `/usr` on most systems, folders on some. */
const programAliases = ['/bin', '/sbin', '/lib', '/lib32', '/lib64', '/libx32'];
/** What programs need to find their libraries, certificates, fonts and names. The rest of the folder is nobody's business. */
const systemSettings = [
  'alternatives',
  'ca-certificates',
  'ca-certificates.conf',
  'crypto-policies',
  'fonts',
  'group',
  'hosts',
  'host.conf',
  'ImageMagick-6',
  'ImageMagick-7',
  'ld.so.cache',
  'ld.so.conf',
  'ld.so.conf.d',
  'locale.alias',
  'locale.conf',
  'localtime',
  'magic',
  'magic.mime',
  'mime.types',
  'nsswitch.conf',
  'passwd',
  'perl',
  'pki',
  'protocols',
  'python3',
  'resolv.conf',
  'services',
  'ssl',
  'static',
  'terminfo',
  'timezone',
].map((name) => join('/etc', name));

/** The places at which a command finds the installed programs and what they need. */
export function installedPrograms(pathEnvironment = ''): {
  folders: string[];
  links: [target: string, path: string][];
} {
  const links = programAliases
    .filter((path) => lstatSync(path, { throwIfNoEntry: false })?.isSymbolicLink())
    .map((path): [string, string] => [readlinkSync(path), path]);
  const linked = new Set(links.map(([, path]) => path));
  const folders = [
    ...programRoots,
    ...programAliases.filter((path) => !linked.has(path)),
    ...systemSettings,
    ...programsOfTheUser(pathEnvironment),
    process.execPath,
  ];
  return { links, folders: folders.filter((path) => existsSync(path)) };
}

/** Whoever installs programs below the home folder names them in `PATH`. Their libraries lie beside them. */
function programsOfTheUser(pathEnvironment: string): string[] {
  const home = homedir();
  return (
    pathEnvironment
      .split(':')
      // An entry that holds the home folder would open all of it.
      .filter((entry) => isAbsolute(entry) && !isNativePathInside(entry, home))
      // These hold scripts that look for the real programs elsewhere, and would only hide those of the system.
      .filter((entry) => basename(entry) !== 'shims')
      .map(canonicalPath)
      .filter((entry) => !programRoots.some((root) => isNativePathInside(root, entry)))
      .flatMap((entry) => (basename(entry) === 'bin' ? [entry, join(dirname(entry), 'lib')] : [entry]))
  );
}
