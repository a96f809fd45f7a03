import { execFile } from 'node:child_process';

/**
 * What `scutil --proxy` prints: the proxies in the system settings of macOS. Nothing on other platforms, and nothing when
 * it fails: without an answer the caller simply connects directly.
 */
export function readMacosSystemProxyConfiguration(
  platform: NodeJS.Platform = process.platform,
): Promise<string | undefined> {
  return platform === 'darwin' ? outputOf('/usr/sbin/scutil', ['--proxy']) : Promise.resolve(undefined);
}

/** The proxies in the settings of macOS and Windows, in the words of macOS. */
export async function readSystemProxyConfiguration(
  platform: NodeJS.Platform = process.platform,
): Promise<string | undefined> {
  if (platform !== 'win32') return readMacosSystemProxyConfiguration(platform);
  const key = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Internet Settings';
  const settings = await outputOf('reg.exe', ['query', key]);
  return settings && proxiesInWindowsSettings(settings);
}

/** One proxy for everything, as `host:port`, or one for each kind, as `http=host:port;https=host:port`. */
export function proxiesInWindowsSettings(settings: string): string {
  const isOn = /^\s*ProxyEnable\s+REG_DWORD\s+0x1\s*$/m.test(settings);
  const [, servers = ''] = /^\s*ProxyServer\s+REG_SZ\s+(\S+)/m.exec(settings) ?? [];
  return servers
    .split(';')
    .flatMap((entry) => {
      const [, kind, host, port] = /^(?:(https?|socks)=)?(?:\w+:\/\/)?([^/:=]+):(\d+)\/?$/.exec(entry) ?? [];
      const kinds = kind ? [kind.toUpperCase()] : ['HTTP', 'HTTPS'];
      return isOn && host
        ? kinds.flatMap((name) => [`${name}Enable : 1`, `${name}Proxy : ${host}`, `${name}Port : ${port}`])
        : [];
    })
    .join('\n');
}

function outputOf(program: string, args: string[]): Promise<string | undefined> {
  return new Promise((resolve) => {
    execFile(program, args, { encoding: 'utf8', timeout: 1_000, windowsHide: true }, (error, output) =>
      resolve(error ? undefined : output),
    );
  });
}
