import { homedir } from 'node:os';

/** Names that the application itself gives to folders. All others are the user's, and often begin a text on a card. */
const ownNames = new Set([
  '.ambrel',
  'Vevavies',
  'assets',
  'outputs',
  'projects',
  'artifacts',
  'state',
  'logs',
  'revisions',
]);
const labels = new Set(['<program>', '<data>', '<folder>', '~']);
const madeId = /^[\da-f-]{16,}$/i;

/** Where people keep files besides their home folder: drives, and the places of other users. */
const otherPlaces = [
  '/(?:home|Users|root|media|mnt|run/media|Volumes|srv|tmp)(?=/)',
  String.raw`(?<![a-z])[a-z]:(?=\\)`,
];

/** Stands after a path in a log: the end of its quotes, or of its line, which in JSON goes on with a place in the program. */
const end = String.raw`(?=\\*["\n]|\\n\s|[”)]|'(?![\p{L}\d])|:\d|$)`;
/** Versions and names of servers have dots, too. */
const kindsOfFiles =
  'md|txt|csv|json|html?|pdf|docx?|xlsx?|pptx?|png|jpe?g|webp|gif|avif|heic|svg|tiff?|bmp|psd|mp4|m4v|mov|webm|mkv|avi|mp3|m4a|wav|flac|ogg|aac|srt|vtt|zip';
const namedFile = new RegExp(String.raw`(\\?["'“])([^"'“”\n\\]+\.(?:${kindsOfFiles}))(?=\\?["'”])`, 'gi');

export interface PrivatePlaces {
  /** Where the application is installed. */
  program: string;
  /** Where it keeps its data. */
  data: string;
  home?: string;
}

/**
 * The log without the folders of the user and the names of their files. Paths of the program stay, so that it still tells
 * where something has failed.
 */
export function withoutPrivateNames(log: string, { program, data, home = homedir() }: PrivatePlaces): string {
  const places = [
    [program, '<program>'],
    [data, '<data>'],
    [home, '~'],
  ] as const;
  // The data lie in the home folder.
  const known = places.reduce((text, [folder, label]) => replaceFolder(text, folder, label), log);
  const paths = new RegExp(String.raw`(<data>|~(?=[\\/])|${otherPlaces.join('|')})(.*?)${end}`, 'gimu');
  return known
    .replace(paths, (_path, place: string, rest: string) => {
      const label = place === '<data>' || place === '~' ? place : '<folder>';
      return label + rest.replace(/[^\\/]+/g, withoutName);
    })
    .replace(namedFile, (_name, quote: string, path: string) => quote + path.replace(/[^\\/]+/g, withoutName));
}

function replaceFolder(text: string, folder: string, label: string): string {
  // A path may stand in JSON, with each backslash written twice.
  const written = folder.replace(/[$()*+.?[\]^{|}]/g, '\\$&').replace(/\\(?![$()*+.?[\]^{|}])/g, '\\\\{1,2}');
  return text.replace(new RegExp(`${written}(?![\\w.-])`, 'g'), label);
}

/** What kind of file it is helps, and tells nothing. */
function withoutName(name: string): string {
  return ownNames.has(name) || labels.has(name) || madeId.test(name)
    ? name
    : `…${/\.[a-z\d]{2,5}$/i.exec(name)?.[0] ?? ''}`;
}
