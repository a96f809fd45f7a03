import { isInstalled, runProgram } from './run-program.js';

/** The proxy that the user has entered in the settings of a GNOME desktop, and of those that share its settings. */
export async function readDesktopProxy(): Promise<string | undefined> {
  if (process.platform !== 'linux' || !isInstalled('gsettings')) return undefined;
  if ((await setting('org.gnome.system.proxy', 'mode')) !== 'manual') return undefined;
  for (const kind of ['https', 'http']) {
    const host = await setting(`org.gnome.system.proxy.${kind}`, 'host');
    const port = await setting(`org.gnome.system.proxy.${kind}`, 'port');
    if (host && port && port !== '0') return `http://${host}:${port}`;
  }
  return undefined;
}

async function setting(schema: string, key: string): Promise<string> {
  const { output } = await runProgram('gsettings', ['get', schema, key]); // without the schema, the output is empty
  return output.trim().replace(/^'(.*)'$/, '$1');
}
