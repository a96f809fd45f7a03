import { posix } from 'node:path';

export interface MacSeatbeltProfileInput {
  readRoots: readonly string[];
  writeRoots: readonly string[];
  /** Folders inside `writeRoots` that stay closed. */
  closedRoots?: readonly string[];
  systemReadRoots: readonly string[];
  networkAccess: boolean;
  /** The only port that may be reached, on `localhost`. */
  networkProxyPort?: number;
  automationBundleIds: readonly string[];
}

export const defaultMacSeatbeltSystemReadRoots: readonly string[] = [
  '/System',
  '/usr',
  '/bin',
  '/sbin',
  '/Library',
  '/Applications',
  '/opt',
  '/private/etc',
  '/private/var',
  '/dev',
];

/** The folders of the system, and those of programs that the user has installed. */
export function macSeatbeltSystemReadRoots(pathEnvironment = ''): string[] {
  return [...defaultMacSeatbeltSystemReadRoots, ...pathEnvironment.split(':').filter((entry) => entry.startsWith('/'))];
}

/** What one command may do, in the language of the sandbox. Depends on nothing but its input. */
export function compileMacSeatbeltProfile(input: MacSeatbeltProfileInput): string {
  const { readRoots, writeRoots, closedRoots = [], systemReadRoots, automationBundleIds } = input;
  const readable = uniquePaths([...systemReadRoots, ...readRoots]);
  const closed = uniquePaths(closedRoots);
  const reopened = uniquePaths(writeRoots).filter(isWithin(closed));
  const lines = [
    '(version 1)',
    '(deny default (with no-callout))',
    '(allow process*)',
    '(allow signal)',
    networkRule(input),
    automationBundleIds.map((id) => `(allow appleevent-send (appleevent-destination "${profileText(id)}"))`).join('\n'),
    '(allow sysctl-read)',
    '(allow mach-lookup)',
    '(allow file-ioctl)',
    '(allow ipc-posix*)',
    '(allow file-read-metadata)',
    '(allow file-read*',
    ...parentDirectories(readable).map(literal),
    ...readable.map(subpath),
    ')',
    '(allow file-write*',
    literal('/dev/null'),
    ...uniquePaths(writeRoots).map(subpath),
    ')',
    // The last rule that fits decides. The folders above must not be moved away with what they hold.
    ...rule('deny file-write*', [...foldersOnTheWay(closed, writeRoots).map(literal), ...closed.map(subpath)]),
    ...rule('deny file-write-unlink file-write-create', rootsAround(closed, writeRoots).map(literal)),
    ...rule('allow file-write*', reopened.map(subpath)),
    ...rule('deny file-write*', closed.filter(isWithin(reopened)).map(subpath)),
    // What is named for itself stays in its place.
    ...rule(
      'deny file-write-unlink file-write-create',
      uniquePaths(writeRoots).filter(isWithin(writeRoots)).map(literal),
    ),
  ];
  return `${lines.join('\n')}\n`;
}

function networkRule({ networkAccess, networkProxyPort }: MacSeatbeltProfileInput): string {
  if (networkProxyPort === undefined) return networkAccess ? '(allow network*)' : '';
  if (!Number.isInteger(networkProxyPort) || networkProxyPort < 1 || networkProxyPort > 65_535) {
    throw new Error('Command network proxy port is invalid');
  }
  return networkAccess ? `(allow network-outbound (remote tcp "localhost:${networkProxyPort}"))` : '';
}

function uniquePaths(paths: readonly string[]): string[] {
  const absolute = paths.filter((path) => path !== '').map((path) => posix.resolve('/', path));
  return [...new Set(absolute)];
}

/** Programs look at the folders on the way to a file, though not at what else lies in them. */
function parentDirectories(paths: readonly string[]): string[] {
  const parents = new Set(['/']);
  for (const path of paths) {
    for (let parent = posix.dirname(path); !parents.has(parent); parent = posix.dirname(parent)) parents.add(parent);
  }
  return [...parents];
}

function foldersOnTheWay(closed: readonly string[], writeRoots: readonly string[]): string[] {
  const roots = uniquePaths(writeRoots);
  const isInside = (path: string) => roots.some((root) => path.startsWith(`${root}/`));
  return parentDirectories(closed).filter(isInside);
}

const rootsAround = (closed: readonly string[], writeRoots: readonly string[]): string[] =>
  uniquePaths(writeRoots).filter((root) => closed.some((path) => path.startsWith(`${root}/`)));

const rule = (kind: string, places: readonly string[]) => (places.length > 0 ? [`(${kind}`, ...places, ')'] : []);

const isWithin = (folders: readonly string[]) => (path: string) =>
  folders.some((folder) => path.startsWith(`${folder}/`));

const literal = (path: string) => `  (literal "${profileText(path)}")`;
const subpath = (path: string) => `  (subpath "${profileText(path)}")`;

/** No character may end the text and begin a rule of its own. */
const profileText = (text: string) => text.replace(/["\\]/g, '\\$&');
