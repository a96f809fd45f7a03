import { join } from 'node:path';
import { Account, type AccountChange, type Market } from './account/account.js';
import { accountRoutes, webRoutes } from './account/account-service.js';
import { SignIns, type Tokens } from './account/sign-ins.js';
import { forwardedModel } from './chat/forwarded-model.js';
import { modelGatewayRoutes } from './chat/model-gateway.js';
import { ruleModel } from './chat/rule-model.js';
import { type ControlTarget, controlListener, newControlSecret } from './control-server.js';
import { bugFeedbackRoute, desktopApiRoutes } from './desktop/desktop-service.js';
import { musicRoutes } from './downloads/music-package.js';
import { PackageRegistry, type PublishedPackage } from './downloads/package-registry.js';
import { updateFeedRoute } from './downloads/update-feed.js';
import { controlPath } from './http/service-server.js';
import { Traffic } from './http/traffic.js';
import { DrawnPictures } from './media/drawn-pictures.js';
import { forwardedPictures } from './media/forwarded-pictures.js';
import { generationRoutes } from './media/generation-service.js';
import { KeptOrders } from './media/kept-orders.js';
import { MediaStore } from './media/media-store.js';
import { illustrator } from './media/picture-maker.js';
import { skillMediaRoute } from './media/skill-media.js';
import { type LocalServicesAddresses, openServers, type PlaceOfServers } from './open-servers.js';
import type { LocalServiceName, RecordedRequest, ScriptedAnswer } from './service-script.js';

export type { LocalServicesAddresses, PublishedPackage };

export interface LocalServicesOptions extends PlaceOfServers {
  market?: Market;
  /** Base address of an OpenAI-compatible model server. */
  forwardChatTo?: string;
  /** Base address of an OpenAI-compatible server for pictures. */
  forwardImagesTo?: string;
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
  /** Makes this the latest version in the registry. */
  publishPackage(published: PublishedPackage): Promise<void>;
  /** Forgets scripts, requests and published packages and restores the account. Whoever is signed in stays so. */
  reset(): Promise<void>;
}

export interface LocalServices extends LocalServicesControl {
  readonly addresses: LocalServicesAddresses;
  /**
   * The address for `controlLocalServices`. Only whoever has started the services may know it: it shows what all others
   * sent.
   */
  readonly controlUrl: string;
  close(): Promise<void>;
}

/** Fails with the system's error, which names the port, when another program has one of the usual ports. */
export async function startLocalServices(options: LocalServicesOptions = {}): Promise<LocalServices> {
  const traffic = new Traffic();
  let open: (target: ControlTarget) => void = () => {};
  const opened = new Promise<ControlTarget>((resolve) => {
    open = resolve;
  });
  const { market = 'global', forwardChatTo, forwardImagesTo, wordDelayMs = 0 } = options;
  const { web, api, openApi, secure, addresses, close } = await openServers(traffic, options, controlListener(opened));

  const account = new Account(market);
  const signIns = new SignIns(options.identity?.key);
  const registry = new PackageRegistry(secure.baseUrl);
  const pictures = forwardImagesTo ? forwardedPictures(forwardImagesTo) : illustrator;
  const gateway = forwardChatTo
    ? { model: forwardedModel(forwardChatTo), wordDelayMs: 0 } // it takes its own time
    : { model: ruleModel(pictures), wordDelayMs };
  const store = new MediaStore();
  const studio = {
    store,
    orders: new KeptOrders(options.identity && join(options.identity.folder, 'orders'), store),
    drawn: new DrawnPictures(options.identity && join(options.identity.folder, 'drawn-pictures.txt')),
    pictures,
  };
  web.serve(webRoutes(signIns));
  api.serve([...accountRoutes(account, signIns), ...desktopApiRoutes(signIns)]);
  openApi.serve([
    ...modelGatewayRoutes({ account, signIns, ...gateway }),
    ...generationRoutes(account, signIns, studio),
    bugFeedbackRoute(signIns),
  ]);
  secure.serve([
    ...registry.routes(),
    ...musicRoutes(secure.baseUrl),
    updateFeedRoute(secure.baseUrl),
    skillMediaRoute(),
  ]);

  const control: LocalServicesControl = {
    script: async (...answers) => traffic.script(answers),
    requests: async (service) => traffic.requests(service),
    setAccount: async (change) => account.change(change),
    signIn: async () => signIns.issue(),
    publishPackage: async (published) => registry.publish(published),
    async reset() {
      traffic.reset();
      account.reset();
      registry.reset();
    },
  };
  const secret = newControlSecret();
  open({ control, addresses, secret });
  return { ...control, addresses, controlUrl: `${addresses.webBaseUrl}${controlPath}${secret}`, close };
}
