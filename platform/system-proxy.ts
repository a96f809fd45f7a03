import { execFile } from 'node:child_process';

/**
 * What `scutil --proxy` prints: the proxies in the system settings of macOS. Nothing on other platforms, and nothing when
 * it fails: without an answer the caller simply connects directly.
 */
export function readMacosSystemProxyConfiguration(
  platform: NodeJS.Platform = process.platform,
): Promise<string | undefined> {
  if (platform !== 'darwin') return Promise.resolve(undefined);
  return new Promise((resolve) => {
    execFile('/usr/sbin/scutil', ['--proxy'], { encoding: 'utf8', timeout: 1_000 }, (error, output) =>
      resolve(error ? undefined : output),
    );
  });
}
