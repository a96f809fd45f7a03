/**
 * The way of every request to the model gateway. So far it leads only to the local services on this machine: the
 * filtering proxy that requests to other machines must pass is not built yet.
 */
export async function gatewayNetworkFetch(input: string | URL | Request, init?: RequestInit): Promise<Response> {
  const { protocol, hostname, origin } = new URL(input instanceof Request ? input.url : input);
  if (protocol !== 'http:' || hostname !== '127.0.0.1') {
    throw new Error(
      `The model gateway at ${origin} is out of reach: only local services on http://127.0.0.1 can be asked`,
    );
  }
  return fetch(input, init);
}
