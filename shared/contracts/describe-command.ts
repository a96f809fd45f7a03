import { type FieldTests, text, type ValuesOf } from './value-tests.js';

/** Fields that the host looks at together. */
interface CommandPart<Fields extends FieldTests = FieldTests> {
  readonly fields: Fields;
  /** What a page is told when one of them is wrong. Without it the host passes them on, and the runtime alone looks at them. */
  readonly refusal?: string;
  /** Tests what one field says about another. The fields have passed their own tests. */
  readonly whole?: (values: never) => boolean;
}

export interface CommandDescription<Fields extends FieldTests = FieldTests, IsForPages extends boolean = boolean> {
  /** Everything else is the host's own to send. */
  readonly isForPages: IsForPages;
  /** The parts in the order in which they are looked at. */
  readonly parts: readonly CommandPart[];
  readonly fields: Fields;
}

type FieldsOf<Parts extends readonly CommandPart[]> = Parts extends readonly [
  CommandPart<infer Fields>,
  ...infer Others extends readonly CommandPart[],
]
  ? Fields & FieldsOf<Others>
  : Record<never, never>;

function describe<Parts extends readonly CommandPart[], IsForPages extends boolean>(
  isForPages: IsForPages,
  parts: Parts,
): CommandDescription<FieldsOf<Parts>, IsForPages> {
  return { isForPages, parts, fields: Object.assign({}, ...parts.map(({ fields }) => fields)) };
}

export const fromPage = <const Parts extends readonly CommandPart[]>(...parts: Parts) => describe(true, parts);
export const fromHost = <Fields extends FieldTests>(fields: Fields) => describe(false, [{ fields }] as const);

/** The host refuses a command with these words when one of the fields is wrong. */
export const refuse = <Fields extends FieldTests>(
  refusal: string,
  fields: Fields,
  whole?: (values: ValuesOf<Fields>) => boolean,
) => ({ refusal, fields, whole });
/** The host passes these fields on as they are; the runtime looks at them. */
export const pass = <Fields extends FieldTests>(fields: Fields) => ({ fields });

/** The session must be the one that the host shows. Commands of the canvas must name that one in any case, and first of all. */
export const shownSession = text();
