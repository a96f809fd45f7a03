import { cardItem, cardMembers, draftMembers, type VevaviNodeData } from '../../../shared/contracts/card-data.js';
import { kindOf, type ValueTest } from '../../../shared/contracts/value-tests.js';
import { isRecord } from '../../../shared/values/is-record.js';
import { parseJson } from '../../../shared/values/parse-json.js';

const reported = new Set<string>();

type MemberTests = readonly (readonly [name: string, isReadable: ValueTest])[];

/** What everybody relies on who draws or reads a card. */
const testsOf = (members: Readonly<Record<string, { test: ValueTest }>>): MemberTests =>
  Object.entries(members).map(([name, { test }]) => [name, kindOf(test)]);
const dataTests = testsOf(cardMembers);
const draftTests = testsOf(draftMembers);
const isReadableItem = kindOf(cardItem);

/** What could not be read of a card. Copies of its data take the member along, and nobody else sees it. */
const unread = Symbol('unread');
interface UnreadMembers {
  members: Record<string, unknown>;
  items: unknown[];
}

/**
 * What a card holds. Damaged data must not hide a canvas of thousands of cards: the card stands there without them, and can
 * be written anew or deleted. They may also come from a project folder or a canvas file that somebody else has written.
 */
export function readNodeData(nodeId: unknown, json: unknown): VevaviNodeData {
  const data = parseJson(String(json));
  if (!isRecord(data)) {
    report(nodeId);
    return { title: '' };
  }
  const left: UnreadMembers = { members: {}, items: [] };
  if (Array.isArray(data.items) && !data.items.every(isReadableItem)) {
    left.items = data.items.filter((item) => !isReadableItem(item));
    data.items = data.items.filter(isReadableItem);
    report(nodeId);
  }
  removeDamaged(nodeId, data, dataTests, left.members);
  if (left.items.length > 0 || Object.keys(left.members).length > 0) Object.assign(data, { [unread]: left });
  if (data.draft) removeDamaged(nodeId, data.draft as Record<string, unknown>, draftTests);
  data.title ??= '';
  return data as VevaviNodeData;
}

/** The one way to store what a card holds: with what could not be read, unless it was written anew. */
export function nodeDataJson(data: VevaviNodeData): string {
  const left = (data as { [unread]?: UnreadMembers })[unread];
  if (!left) return JSON.stringify(data);
  const items = left.items.length > 0 ? { items: [...(data.items ?? []), ...left.items] } : {};
  return JSON.stringify({ ...left.members, ...data, ...items });
}

function removeDamaged(
  nodeId: unknown,
  members: Record<string, unknown>,
  tests: MemberTests,
  removed: Record<string, unknown> = {},
): void {
  for (const [name, isReadable] of tests) {
    const value = members[name];
    if (value === undefined || isReadable(value)) continue;
    // Older canvases hold sizes as texts.
    const number = typeof value === 'string' && value.trim() ? Number(value) : Number.NaN;
    if (Number.isFinite(number) && isReadable(number)) {
      members[name] = number;
      continue;
    }
    if (value !== null) {
      report(nodeId);
      removed[name] = value;
    }
    delete members[name];
  }
}

function report(nodeId: unknown): void {
  const id = String(nodeId);
  if (reported.has(id)) return;
  reported.add(id);
  console.error(`The content of Vevavi Node ${id} is damaged in the database; it is shown without what cannot be read`);
}

/** A damaged one is in the corner of the canvas. */
export function readCoordinate(value: unknown): number {
  const coordinate = Number(value);
  return Number.isFinite(coordinate) ? coordinate : 0;
}
