import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { readSelfCheckSwitches } from '../self-check/self-check-switches.js';
import type { DesktopHost } from './desktop-host.js';

/** What a second start can say of the first one. */
interface RunningApplication {
  processId: number;
  applicationRoot: string;
}

const noteOf = ({ paths }: Pick<DesktopHost, 'paths'>) => join(paths.webViewDataRoot, 'running-application.json');

export function noteRunningApplication(host: Pick<DesktopHost, 'paths' | 'shell'>): void {
  const { applicationRoot } = host.shell.application;
  const running: RunningApplication = { processId: process.pid, applicationRoot };
  writeFileSync(noteOf(host), JSON.stringify(running));
}

/** Tells the program that has started us, which may know more of that folder, or else the terminal. */
export async function reportRunningApplication(
  host: Pick<DesktopHost, 'paths' | 'environment' | 'distribution'>,
): Promise<void> {
  const running = readNote(noteOf(host));
  if (process.send) await new Promise((sent) => process.send!({ running }, sent));
  else console.log(`${host.distribution.productName} is running already. Its window is in front.`);
  if (readSelfCheckSwitches(host.environment)) {
    console.log('Nothing was checked: close the application that is running, then try again.');
  }
}

function readNote(file: string): Partial<RunningApplication> {
  try {
    return JSON.parse(readFileSync(file, 'utf8'));
  } catch {
    return {}; // an earlier release leaves none
  }
}
