/** The `ref` of a field in which one writes at once: where the text ends, or at its beginning where the end is out of sight. */
export function writeOn(field: HTMLTextAreaElement | null): void {
  if (!field) return;
  const place = field.scrollHeight > field.clientHeight ? 0 : field.value.length;
  field.focus({ preventScroll: true });
  field.setSelectionRange(place, place);
}
