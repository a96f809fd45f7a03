import './dialogs.css';
import type { ComponentProps, KeyboardEvent, ReactNode } from 'react';
import { useLocale } from '../../app/locale/locale-provider.js';
import type { MessageKey } from '../../app/locale/message-catalog.js';
import { Dialog, DialogHead } from '../../app/ui/dialog.js';
import { Range } from '../../app/ui/range.js';
import type { PresencePhase } from '../../app/ui/use-presence-transition.js';

export interface PictureDialogProps {
  texts: Record<'eyebrow' | 'heading' | 'description' | 'close', MessageKey>;
  phase: PresencePhase;
  /** The dialog cannot be closed while it works. */
  working?: boolean;
  picture: ReactNode;
  /** What stands beside the picture. */
  children: ReactNode;
  onClose(): void;
  onSubmit(): void;
  onKeyDown?(event: KeyboardEvent): void;
}

/** What is done to a picture, with the picture as the largest thing in it. */
export function PictureDialog(props: PictureDialogProps): ReactNode {
  const { texts, phase, working, picture, children, onClose, onSubmit, onKeyDown } = props;
  const { t } = useLocale();
  return (
    <Dialog
      className="picture-dialog"
      phase={phase}
      held={working}
      onClose={onClose}
      onSubmit={onSubmit}
      onKeyDown={onKeyDown}
    >
      <div className="picture-dialog__view">{picture}</div>
      <div className="picture-dialog__side">
        <DialogHead
          eyebrow={t(texts.eyebrow)}
          heading={t(texts.heading)}
          note={t(texts.description)}
          closeLabel={t(texts.close)}
        />
        {children}
      </div>
    </Dialog>
  );
}

export function Slider({
  label,
  shownValue,
  ...range
}: { label: MessageKey; shownValue: string } & ComponentProps<typeof Range>): ReactNode {
  const { t } = useLocale();
  return (
    <label className="slider">
      {t(label)}
      <span className="count">{shownValue}</span>
      <Range {...range} aria-valuetext={shownValue} />
    </label>
  );
}

/** Two or three ways, side by side. */
export function Segments<Value extends string | boolean>({
  label,
  options,
  value,
  onChange,
}: {
  label: MessageKey;
  options: readonly (readonly [value: NoInfer<Value>, text: MessageKey])[];
  value: Value;
  onChange(value: Value): void;
}): ReactNode {
  const { t } = useLocale();
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset cannot lie in a row with others.
    <div className="segments" role="group" aria-label={t(label)}>
      {options.map(([option, text]) => (
        <button key={text} type="button" aria-pressed={option === value} onClick={() => onChange(option)}>
          {t(text)}
        </button>
      ))}
    </div>
  );
}
