import { type ReactNode, useEffect, useMemo } from 'react';
import { useActiveVevavi } from '../../app/replica/use-workspace.js';
import { PresenceLayer } from '../../app/ui/presence-layer.js';
import { artifactLightboxTarget } from '../context/artifact-preview.js';
import type { VevaviContext } from '../context/vevavi-context.js';
import { useVevaviView } from '../context/window-parts.js';
import { nodeContentKind } from '../rules/node-content.js';
import { artifactActions } from './artifact-actions.js';
import { ArtifactDialog } from './artifact-dialog.js';

const closedViewer = { preview: undefined, historyOnlyNodeId: undefined };

/** The viewer above the window, while there is something to view. */
export function ArtifactViewer({ context }: { context: VevaviContext }): ReactNode {
  const { view } = context;
  const { preview, historyOnlyNodeId } = useVevaviView((state) => ({
    preview: state.preview,
    historyOnlyNodeId: state.historyOnlyNodeId,
  }));
  // Nothing of the canvas while there is nothing to view.
  const nodes = useActiveVevavi((vevavi) => (preview ? vevavi.nodes : undefined));
  const target = preview && nodes && artifactLightboxTarget(preview, nodes);
  const actions = useMemo(() => artifactActions(context), [context]);

  const left = target === undefined ? preview : undefined;
  useEffect(() => {
    if (!left) return;
    view.update(closedViewer);
    // Whoever is writing must not wonder where the words are.
    const { node } = left;
    const isTrashed = context.snapshot?.activeVevavi?.trash.some(({ id }) => id === node?.id);
    if (node && isTrashed && nodeContentKind(node) === 'text') {
      context.setError(context.t('artifact.textTrashedElsewhere'));
    }
  }, [left, view, context]);
  // Handed over together, so that the versions do not leave before the viewer has faded.
  const historyOnly = historyOnlyNodeId !== undefined && historyOnlyNodeId === target?.node?.id;
  const shown = target && { ...target, historyOnly };
  return (
    <PresenceLayer value={shown} modal>
      {(content, phase) => (
        <ArtifactDialog {...content} actions={actions} phase={phase} onClose={() => view.update(closedViewer)} />
      )}
    </PresenceLayer>
  );
}
