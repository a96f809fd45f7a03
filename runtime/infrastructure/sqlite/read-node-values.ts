import type { VevaviNodeData } from '../../../shared/contracts/vevavi.js';
import { isRecord } from '../../../shared/values/is-record.js';

const reported = new Set<string>();

/**
 * What a card holds. Damaged data must not hide a canvas of thousands of cards: the card stands there empty, and can be
 * written anew or deleted.
 */
export function readNodeData(nodeId: unknown, json: unknown): VevaviNodeData {
  try {
    const data: unknown = JSON.parse(String(json));
    if (isRecord(data)) return data as VevaviNodeData;
  } catch {
    // Said below.
  }
  const id = String(nodeId);
  if (!reported.has(id))
    console.error(`The content of Vevavi Node ${id} is damaged in the database; it is shown empty`);
  reported.add(id);
  return { title: '' };
}

/** A damaged one is in the corner of the canvas. */
export function readCoordinate(value: unknown): number {
  const coordinate = Number(value);
  return Number.isFinite(coordinate) ? coordinate : 0;
}
