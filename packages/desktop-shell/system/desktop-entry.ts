import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';

/**
 * Desktops of Linux look for the icon of a window in the entry that names its class; the browser gives it only the small one of
 * a tab. Menus list the entry only when we know how the application is started.
 */
export function writeDesktopEntry({
  name,
  iconPath,
  launcher,
}: {
  name: string;
  iconPath: string;
  launcher?: readonly string[];
}): void {
  const folder = join(process.env.XDG_DATA_HOME || join(homedir(), '.local', 'share'), 'applications');
  const file = join(folder, `${name.toLowerCase().replace(/[^a-z\d]+/g, '-')}.desktop`);
  const lines = [
    '[Desktop Entry]',
    'Type=Application',
    `Name=${name}`,
    `Icon=${iconPath}`,
    `StartupWMClass=${name}`,
    `Exec=${(launcher ?? process.argv.slice(0, 2)).map(quoted).join(' ')}`,
    `NoDisplay=${!launcher}`,
    'Categories=Graphics;',
    'StartupNotify=true',
  ];
  const entry = `${lines.join('\n')}\n`;
  if (readEntry(file) === entry) return;
  mkdirSync(folder, { recursive: true });
  writeFileSync(file, entry);
}

/** Quotes twice, as the standard for desktop entries has it: once for the line, once for the value. */
function quoted(argument: string): string {
  return `"${argument
    .replace(/["`$\\]/g, '\\$&')
    .replaceAll('\\', '\\\\')
    .replaceAll('%', '%%')}"`;
}

function readEntry(file: string): string | undefined {
  try {
    return readFileSync(file, 'utf8');
  } catch {
    return undefined; // the first start
  }
}
