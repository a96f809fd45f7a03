/** The `ref` of a field in which one writes at once: goes on where the text ends, but begins to read at its top. */
export function writeOn(field: HTMLTextAreaElement | null): void {
  field?.focus({ preventScroll: true });
  field?.setSelectionRange(field.value.length, field.value.length);
  field?.scrollTo(0, 0);
}
