/**
 * Collects the asset IDs that placeholders in an HTML text name, and swaps the placeholders for
 * content from a callback. Both functions use one pattern and trim what it captures, so the
 * callback sees an ID in the form in which it was collected.
 */
const placeholder = /\{\{asset:([^}]+)\}\}/g;
const mostPlaceholders = 256;
const mostAssets = 12;

/** The assets that a page embeds as `{{asset:ID}}`, in the order in which it first names them. */
export function extractHtmlAssetIds(html: string): string[] {
  const ids = new Set<string>();
  let count = 0;
  for (const [, name] of html.matchAll(placeholder)) {
    // Repeats count here, though `ids` keeps them once.
    count += 1;
    if (count > mostPlaceholders) {
      throw new Error(`HTML may reference at most ${mostPlaceholders} Vevavi image placeholders per request`);
    }
    const id = name!.trim();
    if (!/^[A-Za-z0-9._:-]{1,200}$/.test(id)) {
      throw new Error(`HTML Asset reference format is invalid: ${id.slice(0, 40)}`);
    }
    ids.add(id);
    // Tested after the add, so repeating one of twelve known IDs passes and a thirteenth throws.
    if (ids.size > mostAssets) throw new Error(`HTML may embed at most ${mostAssets} Vevavi images per request`);
  }
  return [...ids];
}

export function replaceHtmlAssets(html: string, contentOf: (id: string) => string): string {
  // With a function as the replacement, a "$&" in the content is inserted as it stands.
  return html.replace(placeholder, (_placeholder, name: string) => contentOf(name.trim()));
}
