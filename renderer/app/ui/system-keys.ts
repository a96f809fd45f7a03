/** Of "⌘ / Ctrl + A" what is printed on the keys of this computer. */
export function systemKeys(keys: string, platform = document.documentElement.dataset.platform): string {
  if (platform === 'darwin') return keys.replace(/ \/ Ctrl( \+ Shift.*)?/, '');
  return platform ? keys.replace(/\S*⌘\S* \/ /, '') : keys;
}
