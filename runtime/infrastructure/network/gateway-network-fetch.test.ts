import { expect, it } from 'vitest';
import { gatewayNetworkFetch } from './gateway-network-fetch.js';

it.each(['https://gateway.invalid/v1', 'https://127.0.0.1/v1', 'http://localhost/v1', 'http://127.0.0.1.invalid/v1'])(
  'does not go to %s without the filtering proxy',
  async (address) => {
    const { origin } = new URL(address);
    await expect(gatewayNetworkFetch(new Request(address))).rejects.toThrow(
      `The model gateway at ${origin} is out of reach`,
    );
  },
);
