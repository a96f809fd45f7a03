/** What a build leaves outside its bundles: it has native parts, or looks for files beside its own. */
export const externalLibraries = ['better-sqlite3', 'sharp', 'playwright-core'];
