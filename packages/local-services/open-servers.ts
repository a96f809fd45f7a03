import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import type { RequestListener } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createLocalCertificate } from './http/local-certificate.js';
import { type ServerOptions, ServiceServer } from './http/service-server.js';
import type { Traffic } from './http/traffic.js';

export interface LocalServicesAddresses {
  webBaseUrl: string;
  apiBaseUrl: string;
  openApiBaseUrl: string;
  /** For what must come over HTTPS: packages, updates and the media of skills. */
  secureBaseUrl: string;
  /** Whoever calls `secureBaseUrl` must trust this certificate. */
  certificateFile: string;
}

/** Where the application looks by itself. */
const usualPorts = { web: 3000, api: 8080, openApi: 8081 };
export const usualWebBaseUrl = `http://127.0.0.1:${usualPorts.web}`;

/** The servers behind the addresses: all of them, or none when a port is taken. */
export async function openServers(traffic: Traffic, anyPort: boolean, control: RequestListener) {
  const folder = await mkdtemp(join(tmpdir(), 'ambrel-local-services-'));
  const servers: ServiceServer[] = [];
  const listen = async (options: ServerOptions) => {
    const server = await ServiceServer.listen(traffic, { ...options, port: anyPort ? 0 : options.port });
    servers.push(server);
    return server;
  };
  const close = async () => {
    await Promise.all(servers.map((server) => server.close()));
    await rm(folder, { recursive: true, force: true });
  };
  try {
    const identity = createLocalCertificate();
    const certificateFile = join(folder, 'certificate.pem');
    await writeFile(certificateFile, identity.cert);
    const web = await listen({ port: usualPorts.web, control });
    const api = await listen({ port: usualPorts.api, basePath: '/api' });
    const openApi = await listen({ port: usualPorts.openApi, basePath: '/openapi' });
    const secure = await listen({ port: 0, identity });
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
