import { accessSync, constants, existsSync, mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

/** Without these, the browser offers to save passwords, to fill in forms and to translate. */
const preferences = {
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
  if (!existsSync(file)) writeFileSync(file, JSON.stringify(preferences));
  rmSync(join(profile, 'BrowserMetrics'), { recursive: true, force: true }); // each killed run leaves 4 MB there
}
