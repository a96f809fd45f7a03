import { cutText } from '../../../../platform/file-names.js';

export const maxGrantLabelLength = 120;

/** Names a standing permission. A long command or address in it must not keep the user from being asked. */
export function grantLabel(text: string): string {
  return cutText(text, maxGrantLabelLength);
}
