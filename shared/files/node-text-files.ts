const maximumTextBytes = 1024 ** 2;
const textName = /[^/\\]\.(?:md|txt|json|csv)$/i;

/** Whether a card can show all that is in a file of this name, if that is not too large. */
export function isTextFileName(name: string): boolean {
  return textName.test(name);
}

/** Whether a card shows all that is in the file. */
export function isNodeText(name: string, byteSize: number): boolean {
  return byteSize <= maximumTextBytes && isTextFileName(name);
}
