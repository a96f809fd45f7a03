/*
 * Opens a card either for writing or for looking, depending on whether its content counts as a
 * text. A text gets an editor whose state comes from `useNodeWriting` and is saved through
 * `actions.writeText`; the rest goes to `ItemDialog`. Closing, choosing a version and stepping
 * through versions first ask that state, so that written words are not lost on the way.
 */
import type { ReactNode } from 'react';
import type { Size } from '../../../shared/contracts/foundation.js';
import type { VevaviNode } from '../../../shared/contracts/vevavi.js';
import { isNodeText } from '../../../shared/files/node-text-files.js';
import { isWrittenText } from '../../../shared/vevavi/is-written-text.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import type { PresencePhase } from '../../app/ui/use-presence-transition.js';
import type { ArtifactPreview } from '../context/artifact-preview.js';
import { unsavedTexts } from '../context/unsaved-texts.js';
import { nodeContentKind, nodeDraft } from '../rules/node-content.js';
import { nodeTitle } from '../rules/node-title.js';
import type { ArtifactActions } from './artifact-actions.js';
import { ItemDialog } from './item-dialog.js';
import { NodeRevisionsPanel } from './node-revisions-panel.js';
import type { PlaceAtCard } from './place-at-card.js';
import { TextNodeEditor } from './text-node-editor.js';
import { useNodeWriting } from './use-node-writing.js';
import { ViewerFrame } from './viewer-frame.js';

export interface ArtifactDialogProps extends ArtifactPreview {
  actions: ArtifactActions;
  phase: PresencePhase;
  /** Where a text is written. */
  placeAtCard?(nodeId: string, size: Size, before?: PlaceAtCard): PlaceAtCard | undefined;
  onClose(): void;
}

/** One card or material: a text to write, or something to look at. */
export function ArtifactDialog(props: ArtifactDialogProps): ReactNode {
  const { node } = props;
  // The key gives each text card its own writing state. `node` is passed once more because only
  // here the type knows that it is present.
  return node && isText(node) ? <TextDialog key={node.id} {...props} node={node} /> : <ItemDialog {...props} />;
}

/**
 * The checks go from the plain case to the rare ones, and the first that fits decides.
 */
function isText(node: VevaviNode): boolean {
  // An empty draft counts too when a text was requested, so it opens with the editor.
  if (nodeContentKind(node) === 'text' || nodeDraft(node)?.requestedKind === 'text') return true;
  // Another program may have made the text too long for a card while somebody was writing there.
  if (node.kind === 'instruction' && unsavedTexts.read(node.id)) return true;
  // Earlier versions made a file of a text that another program had changed. The card still shows all of it.
  const [item, ...others] = node.data.items ?? [];
  // Exactly one item may be there, of kind `file`. A missing size counts as 0 and so does not by
  // itself rule the text out.
  const showsFile = item?.kind === 'file' && others.length === 0 && isNodeText(item.name, item.size ?? 0);
  return node.kind === 'instruction' && showsFile && isWrittenText(node.file?.revisions ?? []);
}

function TextDialog({
  node,
  historyOnly,
  actions,
  phase,
  placeAtCard,
  onClose,
}: ArtifactDialogProps & { node: VevaviNode }): ReactNode {
  const { t } = useLocale();
  const writing = useNodeWriting(node, actions.writeText);
  // `leave` answers false when the dialog has to stay open, for instance after a first refused
  // save. The notice about an emptied text follows `onClose`, when the viewer is already on its
  // way out.
  const close = async () => {
    if (!(await writing.leave())) return;
    onClose();
    if (writing.isEmptied) actions.tellKeptText();
  };
  const title = nodeTitle(node, t);
  // With `historyOnly` the frame gets no place at the card, and the panel of revisions stands
  // beside the editor. A version is chosen only after `saveWritten` has succeeded; a step is
  // ignored while words are written.
  return (
    <ViewerFrame
      title={title}
      label={t('artifact.nodeDetail', { title })}
      phase={phase}
      placeFor={historyOnly ? undefined : (size, before) => placeAtCard?.(node.id, size, before)}
      isSaved={writing.state === 'saved'}
      onClose={() => void close()}
    >
      <TextNodeEditor writing={writing} />
      {historyOnly && (
        <NodeRevisionsPanel
          node={node}
          onSetCurrentRevision={async (...version) =>
            (await writing.saveWritten()) && actions.setCurrentRevision(...version)
          }
          onStep={(direction) => {
            // The words were written after the choice.
            if (!writing.isWritten) actions.stepVersion(direction);
          }}
        />
      )}
    </ViewerFrame>
  );
}
