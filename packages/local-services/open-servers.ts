import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import type { RequestListener } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createLocalCertificate } from './http/local-certificate.js';
import { type ServerOptions, ServiceServer } from './http/service-server.js';
import type { Traffic } from './http/traffic.js';
import type { OwnIdentity } from './own-identity.js';

export interface LocalServicesAddresses {
  webBaseUrl: string;
  apiBaseUrl: string;
  openApiBaseUrl: string;
  /** The address of what must come over HTTPS: packages, updates and the media of skills. */
  secureBaseUrl: string;
  /** Whoever calls `secureBaseUrl` must trust this certificate. */
  certificateFile: string;
}

export interface PlaceOfServers {
  /** Any free ports, in place of the ones where the application looks by itself. */
  anyPort?: boolean;
  /** The very addresses of services that have ended, for the applications that still use them. */
  inPlaceOf?: LocalServicesAddresses;
  /** The identity of the user whose services these are. Without it they get one that ends with them. */
  identity?: OwnIdentity;
}

/** Where the application looks by itself. */
const usualPorts = { web: 3000, api: 8080, openApi: 8081, secure: 0 };

/** The servers behind the addresses: all of them, or none when a port is taken. */
export async function openServers(
  traffic: Traffic,
  { anyPort, inPlaceOf, identity: own }: PlaceOfServers,
  control: RequestListener,
) {
  const ports = inPlaceOf ? portsOf(inPlaceOf) : anyPort ? { web: 0, api: 0, openApi: 0, secure: 0 } : usualPorts;
  const folder = own?.folder ?? (await mkdtemp(join(tmpdir(), 'ambrel-local-services-')));
  const servers: ServiceServer[] = [];
  const listen = async (options: ServerOptions) => {
    const server = await ServiceServer.listen(traffic, options);
    servers.push(server);
    return server;
  };
  const close = async () => {
    await Promise.all(servers.map((server) => server.close()));
    if (!own) await rm(folder, { recursive: true, force: true });
  };
  try {
    const web = await listen({ port: ports.web, control });
    const api = await listen({ port: ports.api, basePath: '/api' });
    const openApi = await listen({ port: ports.openApi, basePath: '/openapi' });
    const identity = own ?? createLocalCertificate();
    const secure = await listen({ port: ports.secure, identity, control });
    const certificateFile = join(folder, 'certificate.pem');
    await writeFile(certificateFile, identity.cert);
    const addresses: LocalServicesAddresses = {
      webBaseUrl: web.baseUrl,
      apiBaseUrl: api.baseUrl,
      openApiBaseUrl: openApi.baseUrl,
      secureBaseUrl: secure.baseUrl,
      certificateFile,
    };
    return { web, api, openApi, secure, addresses, close };
  } catch (error) {
    await close();
    throw error;
  }
}

function portsOf({ webBaseUrl, apiBaseUrl, openApiBaseUrl, secureBaseUrl }: LocalServicesAddresses) {
  const port = (address: string) => Number(new URL(address).port);
  return { web: port(webBaseUrl), api: port(apiBaseUrl), openApi: port(openApiBaseUrl), secure: port(secureBaseUrl) };
}
