import type { LocalServiceName, ScriptedAnswer } from '../service-script.js';

export interface ServiceRequest {
  method: string;
  url: URL;
  /** What the address holds at the places that the route's path names. */
  names: Record<string, string>;
  headers: Record<string, string>;
  /** JSON and form fields as objects, text as text, anything else as bytes. */
  body: unknown;
  /** Fires when the client no longer listens. */
  gone: AbortSignal;
}

export interface ServiceAnswer {
  status?: number;
  headers?: Record<string, string>;
  /** JSON unless text, bytes or a stream of text. */
  body?: unknown;
}

export interface ServiceRoute {
  service: LocalServiceName;
  method: 'GET' | 'POST';
  /** Below the server's base address; `:name` stands for one part of the path. */
  path: string;
  answer(request: ServiceRequest): ServiceAnswer | Promise<ServiceAnswer>;
  /**
   * True when it does what it is asked for before it answers, so that a scripted answer that is late, lost or wrong
   * comes after that.
   */
  actsFirst?: true;
  /** Carries out scripts that say more than status and body. Without a result they count as any other. */
  play?(
    request: ServiceRequest,
    scripted: ScriptedAnswer,
  ): ServiceAnswer | undefined | Promise<ServiceAnswer | undefined>;
}

/** The names in the path, or `undefined` when the route has another one. */
export function matchPath(route: ServiceRoute, path: string): Record<string, string> | undefined {
  const pattern = route.path.replaceAll('.', '\\.').replace(/:(\w+)/g, '(?<$1>[^/]+)');
  const found = new RegExp(`^${pattern}$`).exec(path);
  if (!found) return undefined;
  try {
    return Object.fromEntries(
      Object.entries(found.groups ?? {}).map(([name, text]) => [name, decodeURIComponent(text)]),
    );
  } catch {
    return undefined; // "%" without a character behind it
  }
}

/** The member, if the value is an object and it is a text. */
export function textMember(value: unknown, name: string): string | undefined {
  const member = isRecord(value) ? value[name] : undefined;
  return typeof member === 'string' ? member : undefined;
}

export const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value) && !(value instanceof Uint8Array);
