import { existsSync } from 'node:fs';

/**
 * What the user trusts besides, for programs of Node.js in the sandbox: some companies look into the traffic of their
 * network, for instance.
 */
export function additionalCertificates(): { readRoots: string[]; environment: Record<string, string> } {
  const { NODE_EXTRA_CA_CERTS } = process.env;
  if (!NODE_EXTRA_CA_CERTS || !existsSync(NODE_EXTRA_CA_CERTS)) return { readRoots: [], environment: {} };
  return { readRoots: [NODE_EXTRA_CA_CERTS], environment: { NODE_EXTRA_CA_CERTS } };
}
