export type CopyValues = Readonly<Record<string, string | number | undefined>>;

const placeholder = /{{\s*([\w.-]+)\s*(?::(.*?)\|(.*?))?}}/g;

/**
 * Puts values into `{{name}}` placeholders. One without a value stays as written, and inserted text is not searched again.
 * `{{count:Node|Nodes}}` becomes its first word where `count` is 1, and its second otherwise.
 */
export function interpolateMessage(text: string, values: CopyValues = {}): string {
  return text.replace(placeholder, (whole, name: string, one?: string, many?: string) => {
    const value = Object.hasOwn(values, name) ? values[name] : undefined;
    if (value === undefined) return whole;
    return (String(value) === '1' ? one : many) ?? String(value);
  });
}
