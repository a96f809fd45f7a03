import '../direct-generation/direct-generation.css';
import './node-tools.css';
import { type ReactNode, useId, useRef } from 'react';
import type { ArtifactItem } from '../../../shared/contracts/assets.js';
import type { Size } from '../../../shared/contracts/foundation.js';
import type { VevaviNode } from '../../../shared/contracts/vevavi.js';
import { smallestPictureCopy } from '../../../shared/files/picture-copy.js';
import { composerDrafts } from '../../agent/composer/composer-drafts.js';
import { usePreview } from '../../app/bridge/use-preview.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import type { MessageKey } from '../../app/locale/message-catalog.js';
import { hasOpenList } from '../../app/ui/has-open-list.js';
import { Icon } from '../../app/ui/icon.js';
import { IconButton } from '../../app/ui/icon-button.js';
import { stepOfKey } from '../../app/ui/pressed-key.js';
import { submitWithKey } from '../../app/ui/submit-with-key.js';
import { keepFromCanvas, stepInBar } from '../direct-generation/step-in-bar.js';
import { referenceDisplayTitle } from '../rules/reference-nodes.js';
import type { Problem } from './image-transform-requests.js';

export interface ToolBarProps {
  /** The key under which the bar keeps what the user enters there. */
  entryKey: string;
  /** One undo too many must not change the canvas behind, and close the tool with it. */
  isTool?: boolean;
  label: string;
  /** What it is made from. */
  references: ReactNode;
  /** What is in the way; the bar says it instead of the note. */
  problem?: Problem;
  /** Stands at the foot, before the note. */
  choice?: ReactNode;
  /** What comes out, or what it takes. */
  note: string;
  submit: ReactNode;
  onSubmit(): void;
  onDismiss(): void;
  children: ReactNode;
}

/** The settings of a tool at its card. */
export function ToolBar(props: ToolBarProps): ReactNode {
  const { entryKey, isTool, label, references, problem, choice, note, submit, onSubmit, onDismiss, children } = props;
  const { t } = useLocale();
  const noteId = useId();
  return (
    <form
      className="generation-bar tool-bar"
      aria-label={label}
      aria-describedby={noteId}
      onKeyDown={(event) => {
        submitWithKey(event);
        if (isTool && stepInBar(event, entryKey)) return;
        if (isTool && stepOfKey(event)) keepFromCanvas(event);
        if (event.key !== 'Escape' || event.nativeEvent.isComposing || hasOpenList(event.currentTarget)) return;
        event.stopPropagation();
        onDismiss();
      }}
      onPointerDownCapture={() => composerDrafts.letGo(entryKey)}
      onSubmit={(event) => {
        event.preventDefault();
        if (!problem) onSubmit();
      }}
    >
      <div className="generation-bar__windows">
        <IconButton icon="close" label={t('common.close')} small onClick={onDismiss} />
      </div>
      <div className="note row generation-bar__references">{references}</div>
      {children}
      <div className="row generation-bar__foot">
        {choice}
        <span id={noteId} className="note" role="status">
          {problem ? t(problem.key, problem.values) : note}
        </span>
        {submit}
      </div>
    </form>
  );
}

/** Sends an order that costs something. */
export function PaidSubmit({ disabled }: { disabled: boolean }): ReactNode {
  const { t } = useLocale();
  const label = t('directGeneration.submitWithPower');
  return <IconButton icon="send" label={label} className="icon-btn--solid" type="submit" disabled={disabled} />;
}

/** The picture that a tool works on. */
export function SourcePicture({
  node,
  item,
  onMeasure,
}: {
  node: VevaviNode;
  item: ArtifactItem;
  /** Tells the size as it is shown, of files that do not know it themselves. */
  onMeasure?(size: Size): void;
}): ReactNode {
  const { t } = useLocale();
  const element = useRef<HTMLSpanElement>(null);
  const isKnown = Boolean(item.width && item.height);
  const copy = isKnown || !onMeasure ? smallestPictureCopy : undefined;
  const { src, failed, onLoad, onError } = usePreview(item, element, { copy });
  return (
    <>
      {t('directGeneration.referenceLabel')}
      <span ref={element} className="chip">
        {src && !failed ? (
          <img
            src={src}
            alt=""
            draggable={false}
            onLoad={({ currentTarget: { naturalWidth: width, naturalHeight: height } }) => {
              onLoad();
              if (!copy) onMeasure?.({ width, height });
            }}
            onError={onError}
          />
        ) : (
          <span className="chip__kind">
            <Icon name="image" className="icon--small" />
          </span>
        )}
        <span className="cut">{referenceDisplayTitle(node, t)}</span>
      </span>
    </>
  );
}

export function PixelField({
  label,
  value,
  onChange,
}: {
  label: MessageKey;
  value: string;
  onChange(value: string): void;
}): ReactNode {
  const { t } = useLocale();
  return (
    <label>
      {t(label)}
      <input
        className="input"
        inputMode="numeric"
        autoComplete="off"
        value={value}
        onChange={(event) => onChange(event.target.value)}
      />
    </label>
  );
}

export function Choice<Value extends string | number>({
  label,
  value,
  options,
  onChange,
  place,
}: {
  label: MessageKey;
  value: Value;
  options: readonly (readonly [value: Value, text: string, disabled?: boolean])[];
  onChange(value: Value): void;
  /** A field has one of the bar's four columns, a wide one two and a wider one three. At the foot a choice says itself what it is. */
  place?: 'wide' | 'wider' | 'foot';
}): ReactNode {
  const { t } = useLocale();
  const id = useId();
  const isAtFoot = place === 'foot';
  const select = (
    <select
      id={id}
      className={isAtFoot ? 'btn btn--small' : 'input'}
      aria-label={isAtFoot ? t(label) : undefined}
      value={value}
      onChange={({ target }) => onChange(options[target.selectedIndex]![0])}
    >
      {options.map(([option, text, disabled]) => (
        <option key={option} value={option} disabled={disabled}>
          {text}
        </option>
      ))}
    </select>
  );
  if (isAtFoot) return select;
  return (
    <label htmlFor={id} className={place}>
      {t(label)}
      {select}
    </label>
  );
}
