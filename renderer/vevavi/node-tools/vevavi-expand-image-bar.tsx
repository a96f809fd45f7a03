import type { ReactNode } from 'react';
import { useLocale } from '../../app/locale/locale-provider.js';
import type { ExpandImageBarInput } from '../context/node-bar-inputs.js';
import { useCardEntry } from '../direct-generation/use-card-entry.js';
import { expandImageRequest, initialExpandImageSettings } from './expand-image-request.js';
import { BatchChoice, PaidTool } from './paid-tool.js';
import { Choice, PixelField } from './tool-bar.js';

/** Has more painted around a picture. */
export function VevaviExpandImageBar(props: ExpandImageBarInput): ReactNode {
  const { entryKey, sourceItem } = props;
  const { t } = useLocale();
  const { values: settings, change, forget } = useCardEntry(entryKey, initialExpandImageSettings(sourceItem));
  const { request, problem } = expandImageRequest(settings, sourceItem);
  const { width, height, placement, fillLeft, fillTop, batch } = settings;
  return (
    <PaidTool
      {...props}
      tool="expand-image"
      label={t('expandImage.label')}
      problem={problem}
      note={request && t('imageTools.resultSize', { width: request.width, height: request.height })}
      onOrder={async () => {
        if (request && (await props.onGenerate(request))) forget();
      }}
    >
      <div className="tool-bar__fields">
        <PixelField label="imageTools.width" value={width} onChange={(value) => change({ width: value })} />
        <PixelField label="imageTools.height" value={height} onChange={(value) => change({ height: value })} />
        <Choice
          width="wide"
          label="expandImage.placement"
          value={placement}
          options={(['center', 'custom'] as const).map((place) => [place, t(`expandImage.placement.${place}`)])}
          onChange={(value) => change({ placement: value })}
        />
        {placement === 'custom' && (
          <>
            <PixelField
              label="expandImage.fillLeft"
              value={fillLeft}
              onChange={(value) => change({ fillLeft: value })}
            />
            <PixelField label="expandImage.fillTop" value={fillTop} onChange={(value) => change({ fillTop: value })} />
          </>
        )}
        <BatchChoice value={batch} onChange={(value) => change({ batch: value })} />
      </div>
    </PaidTool>
  );
}
