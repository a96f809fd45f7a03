import { messageOf } from '../../../shared/values/message-of.js';

/** Where a stored value stands that cannot be read. */
export interface DamagedValue {
  table: string;
  column: string;
  /** The id of the row. */
  id: string;
}

const listeners = new Set<(value: DamagedValue) => void>();
const reported = new Set<string>();

/** Hears once of each damaged value that somebody came upon, in whichever database. Gives the function that ends it. */
export function watchDamagedValues(listener: (value: DamagedValue) => void): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

export function reportDamagedValue(value: DamagedValue, reason?: unknown): void {
  const key = [value.table, value.column, value.id].join('\0');
  if (reported.has(key)) return;
  reported.add(key);
  const why = reason === undefined ? '' : `: ${messageOf(reason)}`;
  console.error(`${value.table}.${value.column} of ${value.id} is damaged, and left out${why}`);
  for (const listener of listeners) listener(value);
}

/**
 * The one way to read JSON that a row holds. A damaged one hides nothing but itself: it counts as absent, and stays in the
 * database as it is.
 */
export function readStoredJson(json: unknown, place: DamagedValue): unknown {
  if (json === null || json === undefined) return undefined;
  try {
    return JSON.parse(String(json));
  } catch (error) {
    reportDamagedValue(place, error);
    return undefined;
  }
}

/** Reads the rows that can be read. */
export function readSoundRows<Row, Value>(
  rows: readonly Row[],
  placeOf: (row: Row) => DamagedValue,
  read: (row: Row) => Value,
): Value[] {
  return rows.flatMap((row) => {
    try {
      return [read(row)];
    } catch (error) {
      reportDamagedValue(placeOf(row), error);
      return [];
    }
  });
}
