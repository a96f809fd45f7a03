import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { createInterface } from 'node:readline';

const INTERVAL_SECONDS = 10;

/**
 * Runs a program that takes minutes and says nothing or too much, and tells every few seconds how far it is. `describe` gets
 * the newest line that the program has written to its descriptor 3, and the seconds that have passed. Gives the end code, and
 * what stood on standard error.
 */
export async function runWithProgress(command, args, { describe, ...options }) {
  const child = spawn(command, args, { ...options, stdio: ['ignore', 'ignore', 'pipe', 'pipe'] });
  let newest = '';
  createInterface({ input: child.stdio[3] }).on('line', (line) => {
    newest = line;
  });
  let errors = '';
  child.stderr.on('data', (chunk) => {
    errors += chunk;
  });
  let seconds = 0;
  const timer = setInterval(() => {
    seconds += INTERVAL_SECONDS;
    console.log(`  … ${describe(newest, seconds)}`);
  }, INTERVAL_SECONDS * 1_000);
  try {
    const [code] = await once(child, 'close'); // rejects when there is no such program
    return { code, errors };
  } finally {
    clearInterval(timer);
  }
}
