import type { ArtifactItem } from '../../../shared/contracts/assets.js';
import type { VevaviNode } from '../../../shared/contracts/vevavi.js';
import { isNodeText } from '../../../shared/files/node-text-files.js';
import { beginsWithTitle } from '../../../shared/vevavi/written-lines.js';
import type { CreativeNodeData } from '../context/creative-node-data.js';

/** Pictures and other files lie bare on the canvas; what is written gets a sheet of its own. */
export type NodePresentation = 'assets' | 'instruction' | 'summary';

export function nodePresentation(
  kind: VevaviNode['kind'] = 'artifact',
  items: readonly ArtifactItem[] = [],
): NodePresentation {
  if (kind === 'instruction' && holdsNoText(items)) return 'assets';
  if (kind === 'instruction') return kind;
  return kind !== 'group' && items.length > 0 ? 'assets' : 'summary';
}

/** Files that others have put into the folder of the canvas are written cards, also those that nobody can read there. */
function holdsNoText(items: readonly ArtifactItem[]): boolean {
  return items.length > 0 && items.every(({ kind, name, size = 0 }) => kind === 'file' && !isNodeText(name, size));
}

/** Whether the words on a card begin with its title, so that none stands above it. */
export const saysItsTitle = ({ kind, items, draft, description = '', title }: CreativeNodeData): boolean =>
  !draft && nodePresentation(kind, items) === 'instruction' && beginsWithTitle(description, title);
