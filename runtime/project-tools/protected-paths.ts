export const foldersOfSkills = ['.agents/skills', '.pi/skills'];

/**
 * What the application relies on, and what the agent follows in later conversations: a text that has misled it once must
 * not stay there. Closed to commands, too.
 */
export const foldersClosedToAgents = ['.ambrel', ...foldersOfSkills];

/** Repositories, credentials, installed packages, skills and the data of browsers: whole names that follow each other. */
const closedToWriting = [
  '.aws',
  '.docker',
  '.git',
  '.gnupg',
  '.kube',
  '.ssh',
  'node_modules',
  ...foldersClosedToAgents,
  'library/application support/brave',
  'library/application support/firefox',
  'library/application support/google/chrome',
  'library/application support/microsoft edge',
  'library/keychains',
  'library/safari',
];

const closedToManagedReading = ['.git', 'node_modules'];

/** What the application keeps among the files of the user, such as the manifest of a canvas. */
const ownFile = /^\.ambrel-/;

/**
 * Files that a system follows as soon as somebody looks into their folder, or that show another name than their own. On Windows
 * they can give a password away.
 */
const followedFile =
  /^(?:desktop\.ini|autorun\.inf|\.directory)$|\.(?:desktop|lnk|scf|url|library-ms|searchconnector-ms)$/;

export const isClosedToWriting = (names: readonly string[]) =>
  contains(names, closedToWriting) ||
  names.map(comparable).some((name) => ownFile.test(name) || followedFile.test(name));

/** Below the folders of skills, and below what the user has allowed for once. */
export const isClosedToManagedReading = (names: readonly string[]) => contains(names, closedToManagedReading);

function contains(names: readonly string[], closed: readonly string[]): boolean {
  const path = `/${names.map(comparable).join('/')}/`;
  return closed.some((fragment) => path.includes(`/${fragment}/`));
}

/**
 * A name as drives of macOS and Windows compare it: letter case plays no part, `ſ` is an `s`, and on older drives
 * invisible characters do not count, nor on Windows dots and blanks at the end, and whatever follows a colon.
 */
function comparable(name: string): string {
  return name
    .replace(/\p{Default_Ignorable_Code_Point}|:.*$/gsu, '')
    .replace(/[. ]+$/, '')
    .toUpperCase()
    .toLowerCase();
}
