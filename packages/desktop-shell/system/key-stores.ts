import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { ApplicationFolders } from '../shell-application.js';
import { powerShell } from './power-shell.js';
import { isInstalled, type ProgramResult, runProgram } from './run-program.js';

/** Keeps one text for the application, which no other user can read. */
export interface KeyStore {
  /** Whether there is one at all. It may still be locked: this asks the user for nothing. */
  isPresent(): Promise<boolean>;
  /** Empty when it keeps nothing. Fails when that cannot be told. The user may have to unlock it first. */
  read(): Promise<string>;
  write(text: string): Promise<void>;
}

interface Application {
  readonly name: string;
  readonly folders: Pick<ApplicationFolders, 'profile'>;
}

const UNLOCK_LIMIT_MS = 120_000;
const PURPOSE = 'desktop-shell-key';

export function systemKeyStore(application: Application, platform = process.platform): KeyStore {
  if (platform === 'darwin') return new Keychain(application);
  if (platform === 'win32') return new ProtectedFile(application);
  return new Libsecret(application);
}

// In all of them the text goes through a pipe: arguments can be seen by every process.

function run([program, args]: [program: string, args: string[]], input = ''): Promise<ProgramResult> {
  return runProgram(program, args, { input, signal: AbortSignal.timeout(UNLOCK_LIMIT_MS) });
}

function outputOf({ code, output, errorText }: ProgramResult): string {
  if (code === 0) return output.trim();
  throw new Error(`The key store does not answer: ${errorText || `exit code ${code}`}`);
}

/** The key store of Linux desktops, through libsecret's program `secret-tool`. */
class Libsecret implements KeyStore {
  readonly #application: Application;

  constructor(application: Application) {
    this.#application = application;
  }

  async isPresent(): Promise<boolean> {
    if (!isSupported()) return false;
    return this.#call(['search']).then(
      () => true,
      () => false,
    );
  }

  async read(): Promise<string> {
    if (!isSupported()) throw new Error('There is no key store on this system');
    const stored = await this.#call(['lookup']);
    // A new key in place of a locked one would make every kept secret unreadable.
    if (!stored && (await this.#call(['search']))) throw new Error('The key store keeps its key locked');
    return stored;
  }

  async write(text: string): Promise<void> {
    await this.#call(['store', `--label=${this.#application.name}`], text);
  }

  async #call(command: string[], input?: string): Promise<string> {
    const attributes = ['application', this.#application.name, 'purpose', PURPOSE];
    const { code, output, errorText } = await run(['secret-tool', [...command, ...attributes]], input);
    // A missing entry is no more than an exit code; a missing store says why.
    if (code !== 0 && errorText) throw new Error(`The key store does not answer: ${errorText}`);
    return output.trim();
  }
}

const isSupported = () => process.platform === 'linux' && isInstalled('secret-tool');

/** The Keychain of macOS. */
class Keychain implements KeyStore {
  readonly #application: Application;

  constructor(application: Application) {
    this.#application = application;
  }

  async isPresent(): Promise<boolean> {
    const { code } = await run(['security', ['default-keychain']]);
    return code === 0;
  }

  async read(): Promise<string> {
    const entry = ['-a', PURPOSE, '-s', this.#application.name];
    const found = await run(['security', ['find-generic-password', ...entry, '-w']]);
    const isMissing = found.code === 44; // the last byte of errSecItemNotFound
    return isMissing ? '' : outputOf(found);
  }

  async write(text: string): Promise<void> {
    const entry = `-a ${PURPOSE} -s ${JSON.stringify(this.#application.name)} -w ${JSON.stringify(text)}`;
    outputOf(await run(['security', ['-i']], `add-generic-password -U ${entry}\n`));
  }
}

/** Windows has no store that a script could use, but encrypts for the signed-in user alone. */
class ProtectedFile implements KeyStore {
  readonly #application: Application;

  constructor(application: Application) {
    this.#application = application;
  }

  async isPresent(): Promise<boolean> {
    return true;
  }

  async read(): Promise<string> {
    let kept: string;
    try {
      kept = readFileSync(this.#path, 'utf8');
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'ENOENT') return '';
      throw error;
    }
    // A crash has left half a key, with which nothing was encrypted yet.
    if (!kept.endsWith('\n')) return '';
    return outputOf(await run(powerShell(unprotect), kept));
  }

  async write(text: string): Promise<void> {
    const kept = outputOf(await run(powerShell(protect), text));
    writeFileSync(this.#path, `${kept}\n`, { flush: true });
  }

  get #path(): string {
    return join(this.#application.folders.profile, PURPOSE);
  }
}

const protectedData = `
Add-Type -AssemblyName System.Security
$text = [Console]::In.ReadToEnd()
`;
const protect = `${protectedData}
[Convert]::ToBase64String([System.Security.Cryptography.ProtectedData]::Protect($utf8.GetBytes($text), $null, 'CurrentUser'))`;
const unprotect = `${protectedData}
$utf8.GetString([System.Security.Cryptography.ProtectedData]::Unprotect([Convert]::FromBase64String($text), $null, 'CurrentUser'))`;
