export type CopyValues = Readonly<Record<string, string | number>>;

/** Puts values into `{{name}}` placeholders, one after another; what has no value stays as it stands. */
export function fillCopy(template: string, values: CopyValues = {}): string {
  let text = template;
  for (const [name, value] of Object.entries(values)) {
    // A function, because "$&" and its like in a plain replacement text would be taken for patterns.
    text = text.replaceAll(`{{${name}}}`, () => String(value));
  }
  return text;
}
