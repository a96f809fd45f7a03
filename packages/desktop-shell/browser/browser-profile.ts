import { accessSync, constants, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';

interface Preferences {
  [name: string]: unknown;
}

/** Without these, the browser offers to save passwords, to fill in forms and to translate. */
const ourPreferences: Preferences = {
  credentials_enable_service: false,
  browser: { enable_spellchecking: false },
  translate: { enabled: false },
  autofill: { profile_enabled: false, credit_card_enabled: false },
};

export function prepareProfile(profile: string): void {
  try {
    mkdirSync(join(profile, 'Default'), { recursive: true, mode: 0o700 });
    // The browser itself would show a message box and wait for an answer.
    accessSync(profile, constants.W_OK);
  } catch (cause) {
    throw new Error(`The browser profile ${profile} cannot be written. Make this folder writable for you`, { cause });
  }
  const file = join(profile, 'Default', 'Preferences');
  const present = readPreferences(file);
  const complete = withPreferences(present, ourPreferences);
  // A browser that once ran on this profile without our switches has dropped some.
  if (!isDeepStrictEqual(present, complete)) writeFileSync(file, JSON.stringify(complete));
  rmSync(join(profile, 'BrowserMetrics'), { recursive: true, force: true }); // each killed run leaves 4 MB there
}

function readPreferences(file: string): Preferences {
  try {
    return JSON.parse(readFileSync(file, 'utf8'));
  } catch {
    return {}; // a new profile, or a damaged file, in whose place the browser would write a new one too
  }
}

function withPreferences(present: Preferences, wanted: Preferences): Preferences {
  const entries = Object.entries(wanted).map(([name, value]) => [
    name,
    typeof value === 'object' ? withPreferences(Object(present[name]), Object(value)) : value,
  ]);
  return { ...present, ...Object.fromEntries(entries) };
}
