/*
 * Lays out dialogs that work on one picture and supplies controls to stand beside it. The picture
 * fills the view part, while a translated head and the caller's children share the side part; the
 * remaining props go straight to the dialog. The controls hold no state of their own: they show
 * the value they are given and leave it to the caller to store a change. Texts come in as message
 * keys and are translated here.
 */
import './dialogs.css';
import type { ComponentProps, ReactNode } from 'react';
import { useLocale } from '../../app/locale/locale-provider.js';
import type { MessageKey } from '../../app/locale/message-catalog.js';
import { Dialog, DialogHead } from '../../app/ui/dialog.js';
import { Range } from '../../app/ui/range.js';

/** What is done to a picture, with the picture as the largest thing in it. All else stands beside it. */
export function PictureDialog({
  texts,
  picture,
  children,
  ...dialog
}: {
  texts: Record<'eyebrow' | 'heading' | 'description' | 'close', MessageKey>;
  picture: ReactNode;
} & ComponentProps<typeof Dialog>): ReactNode {
  const { t } = useLocale();
  return (
    <Dialog className="picture-dialog" {...dialog}>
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

/**
 * The shown value doubles as aria-valuetext, so that a screen reader says "12px" and not a bare
 * 12.
 */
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
  /**
   * NoInfer keeps the options from widening the type, so one that does not fit fails to compile.
   * The text serves as React key, since a boolean cannot, and must differ between options.
   */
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
