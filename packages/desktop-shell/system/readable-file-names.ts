import { isInstalled, runProgram } from './run-program.js';
import { systemLanguages } from './user-environment.js';

/**
 * What to add to a program's environment so that it can read and tell every file name. Where the user's language is not
 * installed or none is set, the system takes names for ASCII: the browser leaves out dropped files such as `港口.png` unsaid,
 * and dialogs answer `??.png`.
 */
export async function readableFileNames(environment = process.env): Promise<NodeJS.ProcessEnv> {
  if (process.platform !== 'linux' || (await usesUtf8(environment))) return {};
  const languages = systemLanguages(environment).map((tag) => tag.replaceAll('-', '_'));
  return { LC_ALL: 'C.UTF-8', LANGUAGE: languages.join(':') };
}

async function usesUtf8({ LC_ALL, LC_CTYPE, LANG }: NodeJS.ProcessEnv): Promise<boolean> {
  const name = LC_ALL || LC_CTYPE || LANG || 'C';
  if (name === 'C' || name === 'POSIX') return false;
  if (!isInstalled('locale')) return true;
  const { output, errorText } = await runProgram('locale', ['charmap']);
  // It complains when any part of the language is missing. Programs then do without all of it.
  return output.trim() === 'UTF-8' && !errorText;
}
