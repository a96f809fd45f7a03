import { spawnSync } from 'node:child_process';
import { isInstalled } from './run-program.js';
import { systemLanguages } from './user-environment.js';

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
  return { LC_ALL: 'C.UTF-8', LANGUAGE: languages.join(':') };
}

function usesUtf8({ LC_ALL, LC_CTYPE, LANG }: NodeJS.ProcessEnv): boolean {
  const name = LC_ALL || LC_CTYPE || LANG || 'C';
  if (name === 'C' || name === 'POSIX') return false;
  if (!isInstalled('locale')) return true;
  const { stdout, stderr } = spawnSync('locale', ['charmap'], { encoding: 'utf8' });
  // It complains when any part of the language is missing. Programs then do without all of it.
  return stdout.trim() === 'UTF-8' && !stderr.trim();
}
