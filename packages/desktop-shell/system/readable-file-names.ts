import { spawnSync } from 'node:child_process';
import { isInstalled } from './run-program.js';
import { systemLanguages } from './user-environment.js';

/** The one that we would set is on every system that has UTF-8 at all. */
const ownLanguage = 'C.UTF-8';

/**
 * What to add to a program's environment so that it can read and tell every file name. Where the user's language is not
 * installed or none is set, the system takes names for ASCII: the browser leaves out dropped files such as `港口.png` unsaid,
 * and dialogs answer `??.png`.
 *
 * The answer takes some milliseconds. The browser waits for it, and would wait for much else if this gave a promise.
 */
export function readableFileNames(environment = process.env): NodeJS.ProcessEnv {
  if (process.platform !== 'linux' || usesUtf8(environment)) return {};
  const languages = systemLanguages(environment).map((tag) => tag.replaceAll('-', '_'));
  return { LC_ALL: ownLanguage, LANGUAGE: languages.join(':') };
}

function usesUtf8(environment: NodeJS.ProcessEnv): boolean {
  const { LC_ALL, LC_CTYPE, LANG } = environment;
  const name = LC_ALL || LC_CTYPE || LANG || 'C';
  if (name === 'C' || name === 'POSIX') return false;
  const wanted = Object.entries(environment).filter(([key, value]) => /^(LANG|LC_\w+)$/.test(key) && value);
  if (wanted.every(([, value]) => value === ownLanguage) || !isInstalled('locale')) return true;
  const { stdout, stderr } = spawnSync('locale', ['charmap'], { encoding: 'utf8' });
  // It complains when any part of the language is missing. Programs then do without all of it.
  return stdout.trim() === 'UTF-8' && !stderr.trim();
}
