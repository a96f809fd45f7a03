import { isInstalled, runProgram } from './run-program.js';

/**
 * The proxy in the settings of the desktop. `readMacSettings` gives what the program `scutil --proxy` prints, and nothing on
 * other systems.
 */
export async function findSystemProxy(
  readMacSettings?: () => Promise<string | undefined>,
): Promise<string | undefined> {
  const macSettings = await readMacSettings?.();
  return macSettings ? proxyInMacSettings(macSettings) : proxyInGnomeSettings();
}

function proxyInMacSettings(settings: string): string | undefined {
  const read = (key: string) => new RegExp(`^\\s*${key}\\s*:\\s*(\\S+)`, 'm').exec(settings)?.[1];
  for (const kind of ['HTTPS', 'HTTP']) {
    const [host, port] = [read(`${kind}Proxy`), read(`${kind}Port`)];
    if (read(`${kind}Enable`) === '1' && host && port) return `http://${host}:${port}`;
  }
  return undefined;
}

/** Other Linux desktops share these settings. */
async function proxyInGnomeSettings(): Promise<string | undefined> {
  if (process.platform !== 'linux' || !isInstalled('gsettings')) return undefined;
  if ((await gnomeSetting('org.gnome.system.proxy', 'mode')) !== 'manual') return undefined;
  for (const kind of ['https', 'http']) {
    const host = await gnomeSetting(`org.gnome.system.proxy.${kind}`, 'host');
    const port = await gnomeSetting(`org.gnome.system.proxy.${kind}`, 'port');
    if (host && port && port !== '0') return `http://${host}:${port}`;
  }
  return undefined;
}

async function gnomeSetting(schema: string, key: string): Promise<string> {
  const { output } = await runProgram('gsettings', ['get', schema, key]); // without the schema, the output is empty
  return output.trim().replace(/^'(.*)'$/, '$1');
}
