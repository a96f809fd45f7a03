/*
 * Shows at most one canvas dialog at a time, chosen from the view state, and connects it to the
 * agent. A selector turns the view's fields into one tagged value, the presence layer receives it,
 * and a switch draws the matching dialog. Dialogs close by resetting their own field in the view,
 * so opening, closing and moving on all pass through that state. The mask and reference dialogs
 * also read the live nodes, because cards can change while a dialog is open.
 */
import type { ReactNode } from 'react';
import type { VevaviNode } from '../../../shared/contracts/vevavi.js';
import { useActiveVevavi } from '../../app/replica/use-workspace.js';
import { PresenceLayer } from '../../app/ui/presence-layer.js';
import type { PresencePhase } from '../../app/ui/use-presence-transition.js';
import type { CameraAngleRequest, ReferenceGeneration, VevaviMaskRequest } from '../context/dialog-requests.js';
import type { VevaviViewState } from '../context/vevavi-view.js';
import { useVevaviView, useWindowParts } from '../context/window-parts.js';
import { imageItemOfVersion } from '../rules/node-content.js';
import { CameraAngleDialog } from './camera-angle-dialog.js';
import { ReferenceGenerationDialog } from './reference-generation-dialog.js';
import { forgetMasks } from './use-mask-painting.js';
import { VevaviMaskDialog } from './vevavi-mask-dialog.js';
import { VevaviShortcutsDialog } from './vevavi-shortcuts-dialog.js';

/**
 * The kind decides which request comes along, so the switch below gets the right type in each
 * case.
 */
type OpenDialog =
  | { kind: 'shortcuts' }
  | { kind: 'camera-angle'; request: CameraAngleRequest }
  | { kind: 'mask'; request: VevaviMaskRequest }
  | { kind: 'references'; request: ReferenceGeneration };

/**
 * The order is a precedence: if several fields are set, the camera angle wins over the mask, the
 * mask over the references, and the shortcuts come last.
 */
function openDialog(view: VevaviViewState): OpenDialog | undefined {
  const { cameraAngle, vevaviMask, referenceGeneration, shortcutsOpen } = view;
  if (cameraAngle) return { kind: 'camera-angle', request: cameraAngle };
  if (vevaviMask) return { kind: 'mask', request: vevaviMask };
  if (referenceGeneration) return { kind: 'references', request: referenceGeneration };
  return shortcutsOpen ? { kind: 'shortcuts' } : undefined;
}

/** The dialogs of the canvas. They share one layer, because one of them leads to the next. */
export function VevaviDialogHost(): ReactNode {
  const dialog = useVevaviView(openDialog);
  return (
    <PresenceLayer value={dialog} modal>
      {(shown, phase) => <ShownDialog dialog={shown} phase={phase} />}
    </PresenceLayer>
  );
}

/**
 * Draws from the value handed over by the layer and not from the view, so it needs no case for "no
 * dialog".
 */
function ShownDialog({ dialog, phase }: { dialog: OpenDialog; phase: PresencePhase }): ReactNode {
  const { view } = useWindowParts();
  switch (dialog.kind) {
    case 'shortcuts':
      return <VevaviShortcutsDialog phase={phase} onClose={() => view.update({ shortcutsOpen: false })} />;
    case 'camera-angle': {
      // Submitting clears the camera angle and sets the reference request in one update. The
      // selector goes straight from one dialog to the next, with no moment in which none is open.
      const { sourceNodeId } = dialog.request;
      return (
        <CameraAngleDialog
          key={sourceNodeId}
          request={dialog.request}
          phase={phase}
          onClose={() => view.update({ cameraAngle: null })}
          onSubmit={(initialPrompt) =>
            view.update({ cameraAngle: null, referenceGeneration: { sourceNodeIds: [sourceNodeId], initialPrompt } })
          }
        />
      );
    }
    case 'mask':
      // The key gives another card a fresh dialog, so mode, brush and error do not carry over.
      return <Mask key={dialog.request.sourceNodeId} request={dialog.request} phase={phase} />;
    case 'references':
      return <References request={dialog.request} phase={phase} />;
  }
}

function Mask({ request, phase }: { request: VevaviMaskRequest; phase: PresencePhase }): ReactNode {
  const { view, agent } = useWindowParts();
  const { sourceNodeId, versionId } = request;
  // False when the card is gone as well as when it no longer holds an image of this version.
  // Either way the mask has lost its picture.
  const isShown = useActiveVevavi(({ nodes }) => {
    const source = nodes.find(({ id }) => id === sourceNodeId);
    return source !== undefined && imageItemOfVersion(source, versionId) !== undefined;
  });
  return (
    <VevaviMaskDialog
      request={request}
      isOtherPicture={!isShown}
      phase={phase}
      onClose={() => view.update({ vevaviMask: null })}
      onSubmit={async (edit) => {
        // The painted masks go only when the run reports success; otherwise they stay kept for
        // another try.
        if (await agent.runMaskEdit(edit)) forgetMasks(sourceNodeId);
      }}
    />
  );
}

function References({ request, phase }: { request: ReferenceGeneration; phase: PresencePhase }): ReactNode {
  const { view, agent } = useWindowParts();
  const { sourceNodeIds, initialPrompt } = request;
  // Follows the live nodes, so a card that is removed meanwhile drops out of the list.
  const sources = useActiveVevavi(({ nodes }) => nodesInOrder(nodes, sourceNodeIds));
  return (
    <ReferenceGenerationDialog
      key={[...sourceNodeIds, initialPrompt].join('\0')}
      sources={sources}
      initialPrompt={initialPrompt}
      phase={phase}
      onClose={() => view.update({ referenceGeneration: null })}
      onSubmit={(generation) => {
        // Masks of the source cards are dropped as the request goes out, without waiting for its
        // outcome.
        for (const nodeId of sourceNodeIds) forgetMasks(nodeId);
        void agent.runReferenceGeneration(generation);
      }}
    />
  );
}

/**
 * Keeps the order of the ids and not that of the nodes. An unknown id yields an empty list, which
 * flatMap swallows: ids b, x, a with no card x give b, a.
 */
function nodesInOrder(nodes: readonly VevaviNode[], ids: readonly string[]): VevaviNode[] {
  return ids.flatMap((id) => nodes.find((node) => node.id === id) ?? []);
}
