import { type ReactNode, useState } from 'react';
import type { VevaviHistoryEntry } from '../../../shared/contracts/vevavi.js';
import { useActiveVevavi } from '../../app/replica/use-workspace.js';
import { PresenceLayer } from '../../app/ui/presence-layer.js';
import { VevaviHistoryMenu } from '../navigation/vevavi-history-menu.js';

/** Around a tool that goes over one change. Its context menu, like that of a browser's arrows, goes over several at once. */
export function HistorySteps({
  direction,
  onSelect,
  children,
}: {
  direction: VevaviHistoryEntry['direction'];
  onSelect(entry: VevaviHistoryEntry): void;
  children: ReactNode;
}): ReactNode {
  const [isOpen, setOpen] = useState(false);
  const history = useActiveVevavi(({ vevaviHistory }) => (isOpen ? vevaviHistory.entries : undefined));
  const entries = history?.filter((entry) => entry.direction === direction) ?? [];
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the tool in it takes the focus and the menu key.
    <span
      className="stage__tool"
      onContextMenu={(event) => {
        event.preventDefault();
        setOpen(true);
      }}
    >
      {children}
      <PresenceLayer value={entries.length > 0 ? entries : undefined}>
        {(shown, phase) => (
          <VevaviHistoryMenu
            direction={direction}
            entries={shown}
            phase={phase}
            onSelect={onSelect}
            onClose={() => setOpen(false)}
          />
        )}
      </PresenceLayer>
    </span>
  );
}
