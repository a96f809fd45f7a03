import { execFile } from 'node:child_process';

const known = new Map<string, Promise<string>>();

/**
 * The locale, or `C.UTF-8` where it is not installed or knows only English letters. Commands would otherwise count the bytes
 * of a Chinese word, and shells and Perl complain in the output of each.
 */
export function installedLocale(name: string): Promise<string> {
  const found = known.get(name) ?? findLocale(name);
  known.set(name, found);
  return found;
}

const findLocale = (name: string): Promise<string> =>
  new Promise((resolve) => {
    const env = { PATH: process.env.PATH, LC_ALL: name };
    execFile('locale', ['charmap'], { env }, (_failure, output, complaints) => {
      resolve(output.trim() === 'UTF-8' && !complaints ? name : 'C.UTF-8');
    });
  });
