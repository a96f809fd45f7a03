export type CopyValues = Readonly<Record<string, string | number>>;

const placeholder = /{{(\w+)(?::(.*?)\|(.*?))?}}/g;

/**
 * Puts values into `{{name}}` placeholders; what has no value stays as it stands. `{{count:Node|Nodes}}` stands for the first
 * word where `count` is 1, and for the second otherwise.
 */
export function fillCopy(template: string, values: CopyValues = {}): string {
  return template.replace(placeholder, (whole, name: string, one?: string, many?: string) => {
    const value = values[name];
    if (value === undefined) return whole;
    return String((value === 1 ? one : many) ?? value);
  });
}
