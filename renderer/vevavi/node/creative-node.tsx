import './node.css';
import { type NodeTypes, useUpdateNodeInternals } from '@xyflow/react';
import { memo, type ReactNode, useEffect, useRef } from 'react';
import { RenderProfileBoundary } from '../../app/ui/render-profile-boundary.js';
import type { CreativeNodeData, DrawnNode } from '../context/creative-node-data.js';
import { ContentCard } from './content-card.js';
import { GroupCard } from './group-card.js';

export type CreativeNodeProps = Omit<DrawnNode, 'selected'> & Partial<DrawnNode>;

/** Every card of the canvas, groups included. */
export function CreativeNode({ id, data, selected = false }: CreativeNodeProps): ReactNode {
  useHandlesMeasuredAgain(id, data);
  const Card = data.kind === 'group' ? GroupCard : ContentCard;
  return <Card id={id} data={data} selected={selected} />;
}

/** Connections end where the handles were measured; what makes them appear or go has to say so. */
function useHandlesMeasuredAgain(id: string, { kind, collapsed }: CreativeNodeData): void {
  const measureAgain = useUpdateNodeInternals();
  const measured = useRef({ kind, collapsed });
  useEffect(() => {
    if (measured.current.kind === kind && measured.current.collapsed === collapsed) return;
    measured.current = { kind, collapsed };
    measureAgain(id);
  }, [measureAgain, id, kind, collapsed]);
}

/** The graph view hands over more than a card draws, such as its place: a drag must not draw it again. */
const DrawnCard = memo(
  function DrawnCard(props: CreativeNodeProps): ReactNode {
    return (
      <RenderProfileBoundary id={`CreativeNode:${props.id}`}>
        <CreativeNode {...props} />
      </RenderProfileBoundary>
    );
  },
  (before, after) => before.id === after.id && before.data === after.data && before.selected === after.selected,
);

export const vevaviNodeTypes = { creative: DrawnCard } as unknown as NodeTypes;
