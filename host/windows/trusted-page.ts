import { resolve } from 'node:path';
import { fileURLToPath } from 'node:url';

export interface TrustedPage {
  /** The packaged page entry. */
  file: string;
  /** Where the shell shows that file. */
  address: string;
  developmentServerUrl?: string;
}

/** Whether this is our page program, whatever its query and fragment say. */
export function isTrustedPageUrl(value: string, page: TrustedPage): boolean {
  if (!URL.canParse(value)) return false;
  const url = new URL(value);
  if (page.developmentServerUrl) return url.origin === new URL(page.developmentServerUrl).origin;
  if (url.protocol === 'file:') return filePath(url) === resolve(page.file);
  url.search = '';
  url.hash = '';
  return url.href === page.address;
}

/** The standard conversion, which refuses files of other hosts: their path may be the same as ours. */
function filePath(url: URL): string | undefined {
  try {
    return resolve(fileURLToPath(url));
  } catch {
    return undefined;
  }
}
