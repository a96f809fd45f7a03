import type { IncomingMessage, RequestListener } from 'node:http';
import { readControlMessage, writeControlMessage } from './control-messages.js';
import { controlPath } from './http/service-server.js';
import type { LocalServicesControl } from './local-services.js';
import type { LocalServicesAddresses } from './open-servers.js';

export interface ControlTarget {
  control: LocalServicesControl;
  addresses: LocalServicesAddresses;
}

/** `POST /_control/<operation>` takes a list of arguments; `GET /_control/addresses` tells another start what runs here. */
export function controlListener(target: Promise<ControlTarget>): RequestListener {
  return (incoming, response) => {
    respond(incoming, target).then(
      (text) => response.writeHead(200, { 'content-type': 'application/json' }).end(text),
      (error: unknown) => response.writeHead(400).end(String(error)),
    );
  };
}

async function respond(incoming: IncomingMessage, target: Promise<ControlTarget>): Promise<string> {
  const { control, addresses } = await target;
  const { host, 'content-type': type } = incoming.headers;
  // Web pages must not script the agent's model: theirs come under another name, or without this type.
  if (host !== new URL(addresses.webBaseUrl).host) throw new Error('The control answers only to its own address');
  const operation = incoming.url?.slice(controlPath.length);
  if (incoming.method === 'GET' && operation === 'addresses') return writeControlMessage(addresses);
  if (incoming.method !== 'POST' || type !== 'application/json') throw new Error('The control takes JSON by POST');

  const chunks: Buffer[] = [];
  for await (const chunk of incoming) chunks.push(chunk);
  const operations = new Map<string | undefined, (...args: never[]) => Promise<unknown>>(Object.entries(control));
  const run = operations.get(operation);
  if (!run) throw new Error(`There is no operation "${operation}"`);
  return writeControlMessage(await run(...(readControlMessage(Buffer.concat(chunks).toString()) as never[])));
}
