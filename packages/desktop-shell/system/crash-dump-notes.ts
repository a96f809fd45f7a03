import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

const keptStarts = 100;

/**
 * The browser writes nothing of ours into its dumps. So a list beside them says what ran when: the time of a dump tells to
 * which start it belongs.
 */
export function noteStart(folder: string, notes: Record<string, string>): void {
  const file = join(folder, 'starts.jsonl');
  const start = JSON.stringify({ startedAt: new Date().toISOString(), ...notes });
  mkdirSync(folder, { recursive: true });
  writeFileSync(file, `${[...readLines(file), start].slice(-keptStarts).join('\n')}\n`);
}

function readLines(file: string): string[] {
  try {
    return readFileSync(file, 'utf8').split('\n').filter(Boolean);
  } catch {
    return []; // the first start
  }
}
