import { mkdir, readFile, rm, writeFile } from 'node:fs/promises';
import { dirname } from 'node:path';
import { rename } from '../../platform/rename.js';
import { sha256Hex } from '../../platform/sha256-hex.js';
import type { WindowsUpdateMetadata } from './windows-update-metadata.js';

/** A server that has fallen silent would keep the user from trying again. */
const silenceLimitMs = 60_000;

/** Puts the installer at the path once every byte of it has been checked. */
export async function downloadInstaller(
  { installerUrl, bytes, sha256 }: WindowsUpdateMetadata,
  path: string,
  fetchImpl: typeof fetch,
): Promise<void> {
  // It is there already when the user has ended the application without installing it.
  const earlier = await readFile(path).catch(() => undefined);
  if (earlier && sha256Hex(earlier) === sha256) return;
  const partPath = `${path}.part`;
  await mkdir(dirname(path), { recursive: true });
  await rm(partPath, { force: true });
  const content = await readInstaller(installerUrl, bytes, fetchImpl);
  if (sha256Hex(content) !== sha256) throw new Error('Windows installer digest does not match the published release');
  await writeFile(partPath, content, { flush: true });
  await rm(path, { force: true });
  await rename(partPath, path);
}

async function readInstaller(url: string, bytes: number, fetchImpl: typeof fetch): Promise<Buffer> {
  const silence = new AbortController();
  const timer = setTimeout(() => silence.abort(new Error('Windows installer download stopped')), silenceLimitMs);
  try {
    const response = await fetchImpl(url, { cache: 'no-store', signal: silence.signal });
    if (!response.ok) throw new Error(`Windows installer download HTTP ${response.status}`);
    const chunks: Uint8Array[] = [];
    let received = 0;
    for await (const chunk of response.body ?? []) {
      timer.refresh();
      received += chunk.length;
      if (received > bytes) break; // no need to see the end of what is wrong already
      chunks.push(chunk);
    }
    if (received !== bytes) throw new Error(`Windows installer size mismatch: ${received}/${bytes}`);
    return Buffer.concat(chunks);
  } finally {
    clearTimeout(timer);
  }
}
