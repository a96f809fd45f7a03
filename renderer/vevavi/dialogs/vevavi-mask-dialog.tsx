/*
 * Lets the user paint over a picture, describe the change and send both to the agent. Strokes and
 * text live in the painting hook, which keeps them beyond the dialog, while mode, brush size and
 * error last only as long as it is open. Submitting first checks what can be told at once, then
 * turns the strokes into an image and passes it on with the trimmed text. While that work runs the
 * dialog is held and a further submit is ignored. Painting or writing clears the error shown
 * before.
 */
import { type CSSProperties, type KeyboardEvent, type ReactNode, useId, useState } from 'react';
import { useErrorMessage } from '../../app/errors/use-error-message.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { DialogFoot } from '../../app/ui/dialog.js';
import { IconButton } from '../../app/ui/icon-button.js';
import { pressedKey } from '../../app/ui/pressed-key.js';
import { TextArea } from '../../app/ui/text-area.js';
import type { PresencePhase } from '../../app/ui/use-presence-transition.js';
import { useWork } from '../../app/ui/use-work.js';
import { writeOn } from '../../app/ui/write-on.js';
import type { MaskEdit, VevaviMaskRequest } from '../context/dialog-requests.js';
import { isTooShort } from './is-too-short.js';
import { type MaskStroke, maskBrushSizes, rasterizeMask } from './mask-stroke.js';
import { MaskSurface } from './mask-surface.js';
import { PictureDialog, Segments, Slider } from './picture-dialog.js';
import { SourcePicture } from './source-picture.js';
import { useMaskPainting } from './use-mask-painting.js';

/**
 * Handed to the text area as its limit; submitting only checks that the text is not too short.
 */
const longestRequirement = 1_200;

/** Paints the part of a picture that is to change, and has the agent change it. */
export function VevaviMaskDialog({
  request,
  isOtherPicture = false,
  phase,
  onClose,
  onSubmit,
}: {
  request: VevaviMaskRequest;
  /** The card has got another picture since, on which this mask means nothing. */
  isOtherPicture?: boolean;
  phase: PresencePhase;
  /**
   * Not called after a successful submit here; closing is then up to whoever supplied onSubmit.
   */
  onClose(): void;
  /** Settles when the mask has become a card, or its failure has been shown. */
  onSubmit(edit: MaskEdit): Promise<void>;
}): ReactNode {
  const { t } = useLocale();
  const errorMessage = useErrorMessage();
  const errorId = useId();
  // Derived from the request, which carries the picture's width and height, and used for both the
  // first size and the slider's limits.
  const brushSizes = maskBrushSizes(request);
  const [mode, setMode] = useState<MaskStroke['mode']>('paint');
  const [size, setSize] = useState(brushSizes.initial);
  const [error, setError] = useState<string>();
  const [working, work] = useWork();
  const painting = useMaskPainting(request);
  const { strokes, requirement } = painting;

  const submit = () => {
    const prompt = requirement.trim();
    // The other picture comes first, because no text could remedy it. The missing area is not
    // checked here, as it shows only once the strokes are rasterized.
    const obstacle = isOtherPicture
      ? 'mask.error.otherPicture'
      : isTooShort(prompt)
        ? 'mask.error.needPrompt'
        : undefined;
    // Without an obstacle this is undefined, which clears the error of the last attempt.
    setError(obstacle && t(obstacle));
    if (obstacle || working) return;
    void work(async () => {
      try {
        // An empty result means that there is no area to change. It gets its own message and never
        // reaches the agent.
        const maskDataUrl = await rasterizeMask(strokes, request);
        if (!maskDataUrl) setError(t('mask.error.needArea'));
        else await onSubmit({ prompt, maskDataUrl });
      } catch (failure) {
        // Catches a failure of the rasterizing as well as one of onSubmit, so neither ends as an
        // unhandled rejection.
        setError(errorMessage(failure, 'agent.error.maskImport'));
      }
    });
  };
  const onKeyDown = (event: KeyboardEvent) => {
    // In the text area these keys belong to the browser's own undo of typing, so strokes are left
    // alone there.
    const isText = event.target instanceof HTMLTextAreaElement;
    // Without Ctrl or ⌘ the key counts as empty and the handler returns, leaving the event
    // untouched.
    const key = !isText && (event.ctrlKey || event.metaKey) ? pressedKey(event) : '';
    if (key !== 'z' && key !== 'y') return;
    event.preventDefault();
    // Ctrl+Y and Ctrl+Shift+Z redo, plain Ctrl+Z undoes. With nothing to move, both leave the
    // strokes as they are.
    if (key === 'y' || event.shiftKey) painting.redo();
    else painting.undo();
  };
  return (
    <PictureDialog
      texts={{
        eyebrow: 'dialog.mask.eyebrow',
        heading: 'mask.label',
        description: 'mask.description',
        close: 'mask.close',
      }}
      phase={phase}
      held={working}
      picture={
        <>
          <SourcePicture request={request} style={{ '--ratio': request.width / request.height } as CSSProperties}>
            <MaskSurface
              picture={request}
              strokes={strokes}
              brush={{ mode, size }}
              onStroke={(stroke) => {
                // A new stroke also ends the chance to redo, and it may be the very area that the
                // last error asked for.
                painting.add(stroke);
                setError(undefined);
              }}
            />
          </SourcePicture>
          <p className="note">{t('mask.sizeHint', { width: request.width, height: request.height })}</p>
        </>
      }
      onClose={onClose}
      onSubmit={submit}
      onKeyDown={onKeyDown}
    >
      <div className="row picture-dialog__tools">
        <Segments
          label="mask.brushModes"
          options={[
            ['paint', 'mask.brush'],
            ['erase', 'mask.eraser'],
          ]}
          value={mode}
          onChange={(value) => setMode(value)}
        />
        <IconButton icon="undo" label={t('mask.undoStroke')} disabled={!painting.canUndo} onClick={painting.undo} />
        <IconButton icon="redo" label={t('mask.redoStroke')} disabled={!painting.canRedo} onClick={painting.redo} />
        <button
          type="button"
          className="btn btn--small"
          disabled={!painting.canUndo && !painting.canRedo}
          onClick={() => {
            // Empties the undone strokes too, which is why the button stays enabled while only
            // those are left. The written requirement remains.
            painting.clear();
            setError(undefined);
          }}
        >
          {t('mask.clear')}
        </button>
      </div>
      <Slider
        label="mask.brushSize"
        shownValue={`${size}px`}
        value={size}
        min={brushSizes.min}
        max={brushSizes.max}
        step={2}
        onChange={setSize}
      />
      <label className="field">
        <span className="field__label">{t('mask.requirement')}</span>
        <TextArea
          // On the first button, a blank of whoever writes at once would close the dialog.
          ref={writeOn}
          className="input"
          rows={6}
          maxLength={longestRequirement}
          placeholder={t('mask.placeholder')}
          value={requirement}
          aria-describedby={errorId}
          onChange={(event) => {
            // Goes through the painting hook, so the text is kept with each change just as the
            // strokes are.
            painting.write(event.currentTarget.value);
            setError(undefined);
          }}
        />
      </label>
      <p id={errorId} className={error ? 'dialog__error' : 'note'} role="status">
        {error ?? t('mask.note')}
      </p>
      <DialogFoot
        note={<span className="note">{t('referenceGeneration.costNote')}</span>}
        submitLabel={t('mask.submit')}
        disabled={working}
      />
    </PictureDialog>
  );
}
