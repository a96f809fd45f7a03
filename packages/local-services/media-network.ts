import { lookup } from 'node:dns/promises';

/** Where generated media seem to be: the application takes them only from a public host over HTTPS. */
export const localMediaHost = 'media.ambrel.example';

/** Kept free for examples, so it belongs to nobody. */
const publicAddress = '203.0.113.10';

/** The network as the application sees it with these services: they answer for the media host, everything else is as usual. */
export function localMediaNetwork(getOpenApiBaseUrl: () => Promise<string>): {
  fetch(url: string | URL, options?: RequestInit): Promise<Response>;
  resolveHost(name: string): Promise<string[]>;
} {
  return {
    async fetch(url, options) {
      const { protocol, host, pathname } = new URL(url);
      if (protocol !== 'https:' || host !== localMediaHost) return fetch(url, options);
      return fetch(`${await getOpenApiBaseUrl()}/media${pathname}`, options);
    },
    async resolveHost(name) {
      if (name === localMediaHost) return [publicAddress];
      return (await lookup(name, { all: true })).map(({ address }) => address);
    },
  };
}
