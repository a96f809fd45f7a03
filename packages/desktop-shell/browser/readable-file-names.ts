import { isInstalled, runProgram } from '../system/run-program.js';
import { systemLanguages } from '../system/user-environment.js';

/**
 * What to add to the browser's environment so that it can read every file name. Where the user's language is not installed
 * or none is set, the system takes names for ASCII, and the browser leaves out dropped files such as `港口.png` unsaid.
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
  const { output } = await runProgram('locale', ['charmap']);
  return output.trim() === 'UTF-8';
}
