import { Handle, Position } from '@xyflow/react';
import type { KeyboardEvent, MouseEvent, ReactNode } from 'react';
import type { Point } from '../../../shared/contracts/foundation.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { isWritable } from '../../app/ui/write-ahead.js';
import { OverCards } from './over-cards.js';

/** Every connection runs from an output to an input. */
export const vevaviHandleIds = { input: 'target-left', output: 'source-right' } as const;

/** How far from the handle its menu opens. */
const menuDistance = 8;

export function NodeHandles({
  nodeId,
  selected,
  showInput,
  inputActive = false,
  suppressed = false,
  outputLabel,
  onOutputClick,
}: {
  nodeId: string;
  selected: boolean;
  /** A card without one gives nothing to take hold of, but relations still end there: the agent makes them too. */
  showInput: boolean;
  /** A dragged selection is about to be connected to this card. */
  inputActive?: boolean;
  /** The card is one of several selected ones, which share a handle of their own. */
  suppressed?: boolean;
  outputLabel?: string;
  onOutputClick?(clientPoint: Point): void;
}): ReactNode {
  const { t } = useLocale();
  const hidden = suppressed ? 'is-suppressed' : '';
  const use = (event: MouseEvent | KeyboardEvent) => {
    event.stopPropagation();
    const { right, top, height } = (
      event.currentTarget.firstElementChild ?? event.currentTarget
    ).getBoundingClientRect();
    onOutputClick?.({ x: right + menuDistance, y: top + height / 2 });
  };
  // Only the handle of the selected card is a stop for the Tab key: a canvas holds thousands.
  const pressable = onOutputClick && {
    role: 'button',
    tabIndex: selected && !suppressed ? 0 : -1,
    // Whoever has drawn a line and holds the space bar moves the view. With the focus here it would open the menu.
    onMouseDown: (event: MouseEvent) => {
      event.preventDefault();
      if (isWritable(document.activeElement)) (document.activeElement as HTMLElement).blur();
    },
    onClick: use,
    onKeyDown: (event: KeyboardEvent) => {
      if (event.key !== 'Enter' && event.key !== ' ') return;
      event.preventDefault();
      use(event);
    },
  };
  const grip = { nodeId, isOver: selected && !suppressed };
  return (
    <>
      <Handle
        type="target"
        id={vevaviHandleIds.input}
        position={Position.Left}
        className={`card-handle ${hidden} ${inputActive ? 'is-target' : ''}`}
        isConnectable={showInput && !suppressed}
        role={showInput ? 'img' : undefined}
        aria-label={showInput ? t('node.handle.input') : undefined}
      >
        {showInput && <Grip {...grip} side="target" />}
      </Handle>
      <Handle
        type="source"
        id={vevaviHandleIds.output}
        position={Position.Right}
        className={`card-handle ${hidden}`}
        isConnectable={!suppressed}
        role="img"
        aria-label={outputLabel ?? t(onOutputClick ? 'nodeType.createFromNode' : 'node.handle.output')}
        title={onOutputClick && (outputLabel ?? t('nodeType.createFromNode'))}
        {...pressable}
      >
        <Grip {...grip} side="source" />
      </Handle>
    </>
  );
}

/** What one takes hold of. At a selected card it is there twice, because another card may lie on the first one. */
function Grip({ nodeId, isOver, side }: { nodeId: string; isOver: boolean; side: 'source' | 'target' }): ReactNode {
  return (
    <>
      <span className="card-handle__grip" />
      {isOver && (
        <OverCards nodeId={nodeId}>
          <div className={`card-handle ${side}`}>
            <span className="card-handle__grip" />
          </div>
        </OverCards>
      )}
    </>
  );
}
