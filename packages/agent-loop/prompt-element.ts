/**
 * A text for the model between two tags. It may come from files and web pages, so a tag of that name within it is written
 * in another way: it could end the element early, and what follows would pass for our own words.
 */
export function promptElement(tag: string, text: string): string {
  const inner = text.replace(new RegExp(`<(?=\\s*/?\\s*${tag})`, 'gi'), '&lt;');
  return `<${tag}>\n${inner}\n</${tag}>`;
}
