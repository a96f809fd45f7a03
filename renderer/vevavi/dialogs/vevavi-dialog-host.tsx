import type { ReactNode } from 'react';
import { useActiveVevavi } from '../../app/replica/use-workspace.js';
import { PresenceLayer } from '../../app/ui/presence-layer.js';
import type { PresencePhase } from '../../app/ui/use-presence-transition.js';
import type { CameraAngleRequest, VevaviMaskRequest } from '../context/dialog-requests.js';
import type { CreateNodeRequest, VevaviViewState } from '../context/vevavi-view.js';
import { useVevaviView, useWindowParts } from '../context/window-parts.js';
import { imageItemOfVersion } from '../rules/node-content.js';
import { CameraAngleDialog } from './camera-angle-dialog.js';
import { forgetMasks } from './use-mask-painting.js';
import { VevaviMaskDialog } from './vevavi-mask-dialog.js';
import { VevaviShortcutsDialog } from './vevavi-shortcuts-dialog.js';

type OpenDialog =
  | { kind: 'shortcuts' }
  | { kind: 'camera-angle'; request: CameraAngleRequest }
  | { kind: 'mask'; request: VevaviMaskRequest };

function openDialog(view: VevaviViewState): OpenDialog | undefined {
  const { cameraAngle, vevaviMask, shortcutsOpen } = view;
  if (cameraAngle) return { kind: 'camera-angle', request: cameraAngle };
  if (vevaviMask) return { kind: 'mask', request: vevaviMask };
  return shortcutsOpen ? { kind: 'shortcuts' } : undefined;
}

/** The dialogs of the canvas. They share one layer: no two are open at a time. */
export function VevaviDialogHost({ onDraft }: Pick<ShownDialogProps, 'onDraft'>): ReactNode {
  const dialog = useVevaviView(openDialog);
  return (
    <PresenceLayer value={dialog} modal>
      {(shown, phase) => <ShownDialog dialog={shown} phase={phase} onDraft={onDraft} />}
    </PresenceLayer>
  );
}

interface ShownDialogProps {
  dialog: OpenDialog;
  phase: PresencePhase;
  /** Makes the card at which the user goes on. */
  onDraft(request: CreateNodeRequest): void;
}

function ShownDialog({ dialog, phase, onDraft }: ShownDialogProps): ReactNode {
  const { view } = useWindowParts();
  switch (dialog.kind) {
    case 'shortcuts':
      return <VevaviShortcutsDialog phase={phase} onClose={() => view.update({ shortcutsOpen: false })} />;
    case 'camera-angle': {
      const { sourceNodeId } = dialog.request;
      return (
        <CameraAngleDialog
          key={sourceNodeId}
          request={dialog.request}
          phase={phase}
          onClose={() => view.update({ cameraAngle: null })}
          onSubmit={(prompt) => {
            view.update({ cameraAngle: null });
            onDraft({ sourceNodeIds: [sourceNodeId], prompt });
          }}
        />
      );
    }
    case 'mask':
      return <Mask key={dialog.request.sourceNodeId} request={dialog.request} phase={phase} />;
  }
}

function Mask({ request, phase }: { request: VevaviMaskRequest; phase: PresencePhase }): ReactNode {
  const { view, agent } = useWindowParts();
  const { sourceNodeId, versionId } = request;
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
        if (await agent.runMaskEdit(edit)) forgetMasks(sourceNodeId);
      }}
    />
  );
}
