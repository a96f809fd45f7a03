/*
 * Decides what a start does when another instance already holds the place. The folder and build of
 * the running one are compared with ours: another project or the same build gets only a message,
 * and an older build of this project may be replaced. That takes a terminal, a system other than
 * Windows and a yes from the user. The old process is then asked to end, and the caller may go on
 * once the answer is true.
 */
import { sep } from 'node:path';
import { createInterface } from 'node:readline/promises';
import { setTimeout as pause } from 'node:timers/promises';
import { isRunning, projectRoot } from './machine.mjs';

/** Says what runs in place of ours. True once it has made room. */
export async function offerRestart({ processId, applicationRoot = '' }, build) {
  // Keeps what stands before the `.build` folder: `/home/ada/app/.build/7` gives `/home/ada/app`.
  // A path without that folder stays whole, and an unknown one gives an empty text.
  const [folder] = applicationRoot.split(`${sep}.build${sep}`);
  if (folder !== projectRoot) {
    // With an empty `folder` the `&&` gives the empty text itself, so the sentence simply goes
    // without a place.
    console.log(`Ambrel Vevavi is already running${folder && ` from ${folder}`}; its window is in front.`);
    console.log('For a second one set AMBREL_USER_DATA_PATH to a folder for its data.');
    return false;
  }
  if (applicationRoot === build) {
    console.log('Ambrel Vevavi is already running; its window is in front.');
    return false;
  }
  console.log('An older build of Ambrel Vevavi is running; its window is in front.');
  // Windows would end it at once, with its work unsaved.
  if (!process.stdin.isTTY || process.platform === 'win32') {
    console.log('Close it and start again for the new one.');
    return false;
  }
  // Anything but a clear yes leaves the running one alone, an empty answer included.
  if (!(await confirm('Restart it with the new one? [y/N] '))) return false;
  // SIGTERM can be handled by the program that gets it, so it has the chance to finish its work
  // first.
  process.kill(processId, 'SIGTERM');
  // Looks ten times a second and has no time limit: the old process may take as long as it needs,
  // and the new one must not start beside it.
  while (isRunning(processId)) await pause(100);
  return true;
}

/**
 * Asks one question in the terminal. Whatever begins with a y counts as yes, in either case and
 * after spaces.
 */
async function confirm(question) {
  const terminal = createInterface({ input: process.stdin, output: process.stdout });
  const answer = await terminal.question(question);
  // An open interface would go on listening to the input and keep this process from ending.
  terminal.close();
  return /^y/i.test(answer.trim());
}
