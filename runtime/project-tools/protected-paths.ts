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

export const isClosedToWriting = (names: readonly string[]) =>
  contains(names, closedToWriting) || names.some((name) => ownFile.test(comparable(name)));

/** Below the folders of skills, and below what the user has allowed for once. */
export const isClosedToManagedReading = (names: readonly string[]) => contains(names, closedToManagedReading);

function contains(names: readonly string[], closed: readonly string[]): boolean {
  const path = `/${names.map(comparable).join('/')}/`;
  return closed.some((fragment) => path.includes(`/${fragment}/`));
}

/**
 * A name as drives of macOS and Windows compare it: letter case plays no part, `ſ` is an `s`, and on older drives
 * invisible characters do not count.
 */
function comparable(name: string): string {
  return name
    .replace(/\p{Default_Ignorable_Code_Point}/gu, '')
    .toUpperCase()
    .toLowerCase();
}
