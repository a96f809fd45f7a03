import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Account, type AccountChange, type Market } from './account/account.js';
import { accountRoutes, webRoutes } from './account/account-service.js';
import { SignIns, type Tokens } from './account/sign-ins.js';
import { modelGatewayRoutes } from './chat/model-gateway.js';
import { ruleModel } from './chat/rule-model.js';
import { type ControlTarget, controlListener } from './control-server.js';
import { bugFeedbackRoute, desktopApiRoutes } from './desktop/desktop-service.js';
import { createLocalCertificate } from './http/local-certificate.js';
import { type ServerOptions, ServiceServer } from './http/service-server.js';
import { Traffic } from './http/traffic.js';
import type { LocalServiceName, RecordedRequest, ScriptedAnswer } from './service-script.js';

export interface LocalServicesAddresses {
  webBaseUrl: string;
  apiBaseUrl: string;
  openApiBaseUrl: string;
  /** For what must come over HTTPS: packages, updates and the media of skills. */
  secureBaseUrl: string;
  /** Whoever calls `secureBaseUrl` must trust this certificate. */
  certificateFile: string;
}

export interface LocalServicesOptions {
  /** Any free ports, in place of the ones where the application looks by itself. */
  anyPort?: boolean;
  market?: Market;
  /** Base address of an OpenAI-compatible model server. */
  forwardChatTo?: string;
  /** The pause before each word of an ordinary answer. A person wants to see it grow; a test does not. */
  wordDelayMs?: number;
}

export interface LocalServicesControl {
  /** Used up in order, for each service by itself; afterwards the ordinary answers come again. */
  script(...answers: ScriptedAnswer[]): Promise<void>;
  /** All requests so far, oldest first. */
  requests(service?: LocalServiceName): Promise<RecordedRequest[]>;
  setAccount(change: AccountChange): Promise<void>;
  /** The tokens of a new sign-in, without a browser. */
  signIn(): Promise<Tokens>;
  /** Forgets scripts and requests and restores the account. Whoever is signed in stays so. */
  reset(): Promise<void>;
}

export interface LocalServices extends LocalServicesControl {
  readonly addresses: LocalServicesAddresses;
  close(): Promise<void>;
}

const usualPorts = { web: 3000, api: 8080, openApi: 8081 };
export const usualWebBaseUrl = `http://127.0.0.1:${usualPorts.web}`;

/** Fails with the system's error, which names the port, when another program has one of the usual ports. */
export async function startLocalServices(options: LocalServicesOptions = {}): Promise<LocalServices> {
  const traffic = new Traffic();
  const folder = await mkdtemp(join(tmpdir(), 'ambrel-local-services-'));
  const servers: ServiceServer[] = [];
  const close = async () => {
    await Promise.all(servers.map((server) => server.close()));
    await rm(folder, { recursive: true, force: true });
  };
  const listen = async (server: ServerOptions) => {
    const listening = await ServiceServer.listen(traffic, { ...server, port: options.anyPort ? 0 : server.port });
    servers.push(listening);
    return listening;
  };

  try {
    const identity = createLocalCertificate();
    const certificateFile = join(folder, 'certificate.pem');
    await writeFile(certificateFile, identity.cert);

    let open: (target: ControlTarget) => void = () => {};
    const target = new Promise<ControlTarget>((resolve) => {
      open = resolve;
    });
    const web = await listen({ port: usualPorts.web, control: controlListener(target) });
    const api = await listen({ port: usualPorts.api, basePath: '/api' });
    const openApi = await listen({ port: usualPorts.openApi, basePath: '/openapi' });
    const secure = await listen({ port: 0, identity });

    const account = new Account(options.market ?? 'global');
    const signIns = new SignIns();
    const { wordDelayMs = 0 } = options;
    web.serve(webRoutes(signIns));
    api.serve([...accountRoutes(account, signIns), ...desktopApiRoutes(signIns)]);
    openApi.serve([
      ...modelGatewayRoutes({ account, signIns, model: ruleModel, wordDelayMs }),
      bugFeedbackRoute(signIns),
    ]);
    secure.serve([]);

    const control: LocalServicesControl = {
      script: async (...answers) => traffic.script(answers),
      requests: async (service) => traffic.requests(service),
      setAccount: async (change) => account.change(change),
      signIn: async () => signIns.issue(),
      async reset() {
        traffic.reset();
        account.reset();
      },
    };
    const addresses: LocalServicesAddresses = {
      webBaseUrl: web.baseUrl,
      apiBaseUrl: api.baseUrl,
      openApiBaseUrl: openApi.baseUrl,
      secureBaseUrl: secure.baseUrl,
      certificateFile,
    };
    open({ control, addresses });
    return { ...control, addresses, close };
  } catch (error) {
    await close();
    throw error;
  }
}
