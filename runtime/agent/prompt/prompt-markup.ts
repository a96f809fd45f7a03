/** Characters that would end an element, or an attribute, of the system prompt. The ampersand goes first. */
export function escapeElement(value: string): string {
  return value.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;');
}

export function escapeXml(value: string): string {
  return escapeElement(value).replaceAll('"', '&quot;').replaceAll("'", '&apos;');
}

/** A part of the system prompt: its lines between the two tags. */
export function promptSection(tag: string, lines: readonly string[]): string {
  return [`<${tag}>`, ...lines, `</${tag}>`].join('\n');
}
