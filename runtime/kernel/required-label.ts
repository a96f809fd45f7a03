const maxLength = 240;

/** Trims a text that names something and refuses an empty or overlong one; `name` opens the message. */
export function requiredLabel(name: string, value: string): string {
  const label = value.trim();
  if (!label) throw new Error(`${name} must not be empty`);
  if (label.length > maxLength) throw new Error(`${name} must not exceed ${maxLength} characters`);
  return label;
}
