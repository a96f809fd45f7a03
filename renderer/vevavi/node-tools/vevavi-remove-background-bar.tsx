/*
 * Draws the form that orders a picture's subject on a new background. Mask type, background and
 * batch come from a card entry, while the chosen mask is a node handed in by the parent. Both meet
 * in removeBackgroundRequest, whose request is sent on order and whose problem goes to PaidTool.
 * The choice of a mask and the colour or preset field appear only for the settings that use them.
 */
import type { ReactNode } from 'react';
import { useLocale } from '../../app/locale/locale-provider.js';
import type { RemoveBackgroundBarInput } from '../context/node-bar-inputs.js';
import { useCardEntry } from '../direct-generation/use-card-entry.js';
import { referenceDisplayTitle } from '../rules/reference-nodes.js';
import { BatchChoice, PaidTool } from './paid-tool.js';
import {
  fittingMasks,
  initialRemoveBackgroundSettings,
  isColor,
  removeBackgroundRequest,
} from './remove-background-request.js';
import { Choice, PixelField } from './tool-bar.js';

/** Cuts the subject of a picture out and puts it before another background. */
export function VevaviRemoveBackgroundBar(props: RemoveBackgroundBarInput): ReactNode {
  // The mask is no part of the card entry: a new choice goes out through onMaskChange, with the id
  // of the former node and that of the new one. The empty option is passed on as undefined, which
  // means no mask.
  const { entryKey, sourceItem, maskNode, maskCandidates, onMaskChange } = props;
  const { t } = useLocale();
  const { values: settings, change, field, forget } = useCardEntry(entryKey, initialRemoveBackgroundSettings);
  // The colour is kept just as typed, even when half finished. The swatch shows white as long as
  // isColor does not accept the text, while the text field beside it keeps what was entered.
  const { maskType, background, color } = settings;
  const masks = fittingMasks(maskCandidates, sourceItem);
  // A node that is not among the fitting masks counts as none, so the list falls back to its empty
  // option and the request is built without it. The comparison is by identity: an equal copy of a
  // candidate would not be found.
  const mask = maskNode && masks.includes(maskNode) ? maskNode : undefined;
  const { request, problem } = removeBackgroundRequest(settings, mask);
  return (
    <PaidTool
      {...props}
      tool="remove-background"
      label={t('removeBackground.label')}
      problem={problem}
      onOrder={async () => {
        // Awaiting the answer before forgetting keeps the settings when onGenerate yields a falsy
        // value.
        if (request && (await props.onGenerate(request))) forget();
      }}
    >
      <div className="tool-bar__fields">
        <Choice
          place="wider"
          label="removeBackground.maskType"
          options={[
            ['autoSubjectSegment', t('removeBackground.mask.auto')],
            ['custom', t('removeBackground.mask.custom')],
          ]}
          {...field('maskType')}
        />
        <BatchChoice {...field('batch')} />
        {maskType === 'custom' && (
          <Choice
            place="wide"
            label="removeBackground.customMask"
            value={mask?.id ?? ''}
            options={[
              ['', t('removeBackground.selectMask')],
              ...masks.map((candidate) => [candidate.id, referenceDisplayTitle(candidate, t)] as const),
            ]}
            onChange={(nodeId) => onMaskChange(maskNode?.id, nodeId || undefined)}
          />
        )}
        <Choice
          place="wide"
          label="removeBackground.backgroundType"
          options={(['hex', 'preset'] as const).map((type) => [type, t(`removeBackground.background.${type}`)])}
          {...field('background')}
        />
        {background === 'hex' ? (
          <label className="wide">
            {t('removeBackground.backgroundColor')}
            <span className="color-field">
              <input
                type="color"
                className="input"
                aria-label={t('removeBackground.backgroundColor')}
                value={isColor(color) ? color : '#ffffff'}
                onChange={(event) => change({ color: event.target.value })}
              />
              <input
                className="input"
                maxLength={7}
                spellCheck={false}
                value={color}
                onChange={(event) => change({ color: event.target.value })}
              />
            </span>
          </label>
        ) : (
          <PixelField label="removeBackground.backgroundId" {...field('presetId')} />
        )}
      </div>
    </PaidTool>
  );
}
