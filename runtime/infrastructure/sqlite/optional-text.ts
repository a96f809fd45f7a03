/** A member that is there only when its column holds text: `{ ...optionalText('detail', row.detail) }`. */
export function optionalText<Name extends string>(name: Name, value: unknown): { [K in Name]?: string } {
  return (typeof value === 'string' ? { [name]: value } : {}) as { [K in Name]?: string };
}
