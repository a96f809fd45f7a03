/** An id text that has been checked; its kind is named in messages only. Meant for modules that take ids from outside. */
export type TypedId = string;

const maxLength = 240;

export function typedId(kind: string, value: string): TypedId {
  const id = value.trim();
  if (!id) throw new Error(`${kind} ID cannot be empty`);
  if (id.length > maxLength) throw new Error(`${kind} ID cannot exceed ${maxLength} characters`);
  return id;
}

export interface TypedIdFactory {
  readonly kind: string;
  parse(value: string): TypedId;
  create(): TypedId;
}

export function createTypedIdFactory(kind: string, generate: () => string): Readonly<TypedIdFactory> {
  return Object.freeze({
    kind,
    parse: (value: string) => typedId(kind, value),
    create: () => typedId(kind, generate()),
  });
}
