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
  const { entryKey, sourceItem, maskNode, maskCandidates, onMaskChange } = props;
  const { t } = useLocale();
  const { values: settings, change, forget } = useCardEntry(entryKey, initialRemoveBackgroundSettings);
  const { maskType, background, color, presetId, batch } = settings;
  const masks = fittingMasks(maskCandidates, sourceItem);
  const mask = maskNode && masks.includes(maskNode) ? maskNode : undefined;
  const { request, problem } = removeBackgroundRequest(settings, mask);
  return (
    <PaidTool
      {...props}
      tool="remove-background"
      label={t('removeBackground.label')}
      problem={problem}
      onOrder={async () => {
        if (request && (await props.onGenerate(request))) forget();
      }}
    >
      <div className="tool-bar__fields">
        <Choice
          width="wider"
          label="removeBackground.maskType"
          value={maskType}
          options={[
            ['autoSubjectSegment', t('removeBackground.mask.auto')],
            ['custom', t('removeBackground.mask.custom')],
          ]}
          onChange={(value) => change({ maskType: value })}
        />
        <BatchChoice value={batch} onChange={(value) => change({ batch: value })} />
        {maskType === 'custom' && (
          <Choice
            width="wide"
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
          width="wide"
          label="removeBackground.backgroundType"
          value={background}
          options={(['hex', 'preset'] as const).map((type) => [type, t(`removeBackground.background.${type}`)])}
          onChange={(value) => change({ background: value })}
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
          <PixelField
            label="removeBackground.backgroundId"
            value={presetId}
            onChange={(value) => change({ presetId: value })}
          />
        )}
      </div>
    </PaidTool>
  );
}
