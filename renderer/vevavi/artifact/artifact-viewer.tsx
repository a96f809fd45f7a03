import { type ReactNode, useEffect, useMemo } from 'react';
import { useActiveVevavi } from '../../app/replica/use-workspace.js';
import { PresenceLayer } from '../../app/ui/presence-layer.js';
import { artifactLightboxTarget } from '../context/artifact-preview.js';
import type { VevaviContext } from '../context/vevavi-context.js';
import { useVevaviView } from '../context/window-parts.js';
import { nodeContentKind } from '../rules/node-content.js';
import { artifactActions } from './artifact-actions.js';
import { ArtifactDialog } from './artifact-dialog.js';
import { placeAtCard } from './place-at-card.js';

/** The viewer above the window, while there is something to view. */
export function ArtifactViewer({ context }: { context: VevaviContext }): ReactNode {
  const { view } = context;
  const preview = useVevaviView((state) => state.preview);
  // Nothing of the canvas while there is nothing to view.
  const nodes = useActiveVevavi((vevavi) => (preview ? vevavi.nodes : undefined));
  const target = preview && nodes && artifactLightboxTarget(preview, nodes);
  const actions = useMemo(() => artifactActions(context), [context]);

  const left = target === undefined ? preview : undefined;
  useEffect(() => {
    if (!left) return;
    view.update({ preview: undefined });
    // Whoever is writing must not wonder where the words are.
    const { node } = left;
    const isTrashed = context.snapshot?.activeVevavi?.trash.some(({ id }) => id === node?.id);
    if (node && isTrashed && nodeContentKind(node) === 'text') {
      context.setError(context.t('artifact.textTrashedElsewhere'));
    }
  }, [left, view, context]);
  return (
    <PresenceLayer value={target} modal>
      {(content, phase) => (
        <ArtifactDialog
          {...content}
          actions={actions}
          phase={phase}
          placeAtCard={(...wish) => placeAtCard(context, ...wish)}
          // A text is saved first, and meanwhile another one may have been opened.
          onClose={() => view.update((now) => (now.preview === preview ? { preview: undefined } : {}))}
        />
      )}
    </PresenceLayer>
  );
}
