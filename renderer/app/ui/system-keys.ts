/** Names the keys as they are printed on this computer, one of the two ways in "⌘ / Ctrl + A". */
export function systemKeys(keys: string, platform = document.documentElement.dataset.platform): string {
  if (platform === 'darwin') return keys.replace(/ \/ Ctrl( \+ Shift.*)?/, '');
  return platform ? keys.replace(/\S*⌘\S* \/ /, '') : keys;
}
