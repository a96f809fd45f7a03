import './navigation.css';
import { MiniMap, Panel } from '@xyflow/react';
import type { ReactNode } from 'react';
import { useLocale } from '../../app/locale/locale-provider.js';
import { useEscapeKey } from '../../app/ui/use-outside-dismiss.js';
import type { ProjectedNode } from '../context/projected-node.js';
import { vevaviColors } from '../rules/vevavi-colors.js';

export const minimapSize = { width: 220, height: 132 } as const;

/** The whole canvas at a glance. Stands inside the graph view, which knows what the selection is. */
export function VevaviMinimap({
  nodeCount,
  selectedNodeIds,
  onFocusNode,
  onClose,
}: {
  nodeCount: number;
  selectedNodeIds: string[];
  onFocusNode(nodeId: string): void;
  onClose(): void;
}): ReactNode {
  const { t } = useLocale();
  useEscapeKey(onClose);
  const selected = new Set(selectedNodeIds);
  return (
    <Panel position="bottom-left" className="stage-aid">
      <section className="minimap" aria-label={t('vevaviView.minimap')}>
        {nodeCount > 0 ? (
          <MiniMap<ProjectedNode>
            {...minimapSize}
            pannable
            zoomable
            zoomStep={5}
            offsetScale={8}
            ariaLabel={t('minimap.overview')}
            nodeColor={({ data }) =>
              data.kind === 'instruction' ? vevaviColors.minimapInstruction : vevaviColors.minimapNode
            }
            nodeStrokeColor={({ id }) =>
              selected.has(id) ? vevaviColors.minimapSelectedStroke : vevaviColors.minimapDefaultStroke
            }
            nodeStrokeWidth={3}
            nodeBorderRadius={6}
            bgColor="transparent"
            maskColor={vevaviColors.minimapMask}
            maskStrokeColor={vevaviColors.minimapMaskStroke}
            maskStrokeWidth={1.5}
            onNodeClick={(_event, { id }) => onFocusNode(id)}
          />
        ) : (
          <p className="navigator__empty">{t('navigator.empty')}</p>
        )}
      </section>
    </Panel>
  );
}
