import { readFileSync } from 'node:fs';

/** Where Linux distributions keep the certificates that the system trusts, in one file. */
const bundles = [
  '/etc/ssl/certs/ca-certificates.crt', // Debian, Arch
  '/etc/pki/ca-trust/extracted/pem/tls-ca-bundle.pem', // Fedora
  '/etc/ssl/ca-bundle.pem', // openSUSE
];

/** The system's certificates, on Linux in place of the ones that Node.js brings along, and the user's additional ones. */
export function readTrustedCertificates(environment = process.env): string[] {
  const chosen = environment.SSL_CERT_FILE;
  const system = (chosen ? [chosen, ...bundles] : bundles).map(readIfThere).find(Boolean);
  const additional = environment.NODE_EXTRA_CA_CERTS && readIfThere(environment.NODE_EXTRA_CA_CERTS);
  return [...(system ? [system] : withoutBundle()), ...(additional ? [additional] : [])];
}

/** macOS and Windows keep certificates in stores of their own, which hold those of a company, but not always the usual ones. */
function withoutBundle(): readonly string[] {
  // An import would read all certificates of Node.js at each start.
  const { getCACertificates, rootCertificates } = process.getBuiltinModule('node:tls');
  return process.platform === 'linux' ? rootCertificates : [...rootCertificates, ...getCACertificates('system')];
}

function readIfThere(path: string): string | undefined {
  try {
    return readFileSync(path, 'utf8');
  } catch {
    return undefined; // Node.js ignores a missing file too
  }
}
