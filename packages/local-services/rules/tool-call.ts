/*
 * Turns the arguments a rule would like to send into ones that the offered tool's schema takes.
 * Value and schema are walked together: long strings and lists are cut, numbers are moved within
 * their limits, and what cannot fit becomes `undefined`. That travels upwards, since a member that
 * is lost falls away, but a required one takes its whole object with it, up to the call itself.
 */
import { isRecord } from '../http/service-route.js';
import type { ChatPart } from '../service-script.js';
import type { Task } from './task.js';

/** Calls the tool, or gives `undefined` when the request does not offer it with arguments like these. */
export function callTool({ tools }: Task, name: string, wanted: Record<string, unknown>): ChatPart[] | undefined {
  const tool = tools.find((offered) => offered.name === name);
  const fitted = tool && fitToSchema(wanted, tool.parameters);
  return fitted === undefined ? undefined : [{ toolCall: { name, arguments: fitted } }];
}

/** What the schema takes of the value, in the sizes that it allows; `undefined` when nothing useful is left. */
function fitToSchema(value: unknown, schema: unknown): unknown {
  if (!isRecord(schema)) return value;
  const choices = schema.anyOf ?? schema.oneOf;
  // The first choice that takes the value wins: 'video' fails `{ const: 'image' }` and passes `{
  // const: 'video' }`.
  if (Array.isArray(choices))
    return choices.map((choice) => fitToSchema(value, choice)).find((fitted) => fitted !== undefined);
  if ('const' in schema) return value === schema.const ? value : undefined;
  if (Array.isArray(schema.enum)) return schema.enum.includes(value) ? value : undefined;
  const { type } = schema;
  if (typeof value === 'string') {
    if ((type && type !== 'string') || value.length < size(schema.minLength, 0)) return undefined;
    return value.slice(0, size(schema.maxLength, value.length));
  }
  if (typeof value === 'number') {
    if (type && type !== 'number' && type !== 'integer') return undefined;
    // A missing limit falls back to the value and so changes nothing; 500 with a maximum of 100
    // gives 100.
    return Math.min(size(schema.maximum, value), Math.max(size(schema.minimum, value), value));
  }
  if (Array.isArray(value)) {
    // Misfits go before the count, so three items with one misfit fail a `minItems` of 3.
    const items = value.map((item) => fitToSchema(item, schema.items)).filter((item) => item !== undefined);
    if ((type && type !== 'array') || items.length < size(schema.minItems, 0)) return undefined;
    return items.slice(0, size(schema.maxItems, items.length));
  }
  return isRecord(value) ? fitMembers(value, schema) : value;
}

function fitMembers(value: Record<string, unknown>, schema: Record<string, unknown>): unknown {
  if (schema.type && schema.type !== 'object') return undefined;
  const { properties, required } = schema;
  if (!isRecord(properties)) return value;
  // Names that the schema does not list are dropped, so callers may pass arguments that only some
  // tools know.
  const members = Object.entries(value)
    .filter(([name]) => name in properties)
    .map(([name, member]) => [name, fitToSchema(member, properties[name])] as const)
    .filter(([, member]) => member !== undefined);
  const fitted = Object.fromEntries(members);
  return Array.isArray(required) && required.some((name) => !(name in fitted)) ? undefined : fitted;
}

const size = (limit: unknown, otherwise: number): number => (typeof limit === 'number' ? limit : otherwise);
