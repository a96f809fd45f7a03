/*
 * Lets another process run the control's operations over HTTP. A request waits for the target, is
 * matched by method and path, and has its body read as the argument list. The result goes back as
 * JSON, and an error at any of these steps becomes a 400 with its text.
 */
import { randomBytes } from 'node:crypto';
import type { IncomingMessage, RequestListener } from 'node:http';
import { readControlMessage, writeControlMessage } from './control-messages.js';
import { controlPath } from './http/service-server.js';
import type { LocalServicesControl } from './local-services.js';
import type { LocalServicesAddresses } from './open-servers.js';

export interface ControlTarget {
  control: LocalServicesControl;
  addresses: LocalServicesAddresses;
  /** Below `controlPath`. Other users of the machine, and web pages, reach the port too but cannot guess it. */
  secret: string;
}

/**
 * 24 bytes give 32 base64url characters, which can stand in a path without escaping.
 */
export const newControlSecret = () => randomBytes(24).toString('base64url');

/**
 * `POST /_control/<secret>/<operation>` takes a list of arguments; `GET /_control/addresses` tells another start what
 * runs here.
 */
export function controlListener(target: Promise<ControlTarget>): RequestListener {
  return (incoming, response) => {
    respond(incoming, target).then(
      (text) => response.writeHead(200, { 'content-type': 'application/json' }).end(text),
      (error: unknown) => response.writeHead(400).end(String(error)),
    );
  };
}

async function respond(incoming: IncomingMessage, target: Promise<ControlTarget>): Promise<string> {
  const { control, addresses, secret } = await target;
  // Cut by length alone, so this expects only addresses that begin with `controlPath`.
  const path = incoming.url?.slice(controlPath.length);
  // Answered without the secret, so the addresses must not contain it.
  if (incoming.method === 'GET' && path === 'addresses') return writeControlMessage(addresses);

  // The secret is part of the key, so one lookup checks both it and the name. The functions are
  // called detached from `control` and cannot rely on `this`.
  const operations = new Map<string | undefined, (...args: never[]) => Promise<unknown>>(
    Object.entries(control).map(([name, run]) => [`${secret}/${name}`, run]),
  );
  const run = operations.get(path);
  if (incoming.method !== 'POST' || !run) throw new Error('The control has no such operation, or another secret');
  const chunks: Buffer[] = [];
  for await (const chunk of incoming) chunks.push(chunk);
  // The body must be a JSON list because it is spread; an operation without arguments takes `[]`.
  return writeControlMessage(await run(...(readControlMessage(Buffer.concat(chunks).toString()) as never[])));
}
