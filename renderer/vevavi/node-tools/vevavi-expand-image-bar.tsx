/*
 * Draws the form for an expansion order and places that order. The values of the fields live in a
 * card entry under entryKey. On each render they go with the source picture through
 * expandImageRequest, whose request feeds both the size note and the order, while its problem is
 * handed to PaidTool.
 */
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
  const { values: settings, field, forget } = useCardEntry(entryKey, initialExpandImageSettings(sourceItem));
  const { request, problem } = expandImageRequest(settings, sourceItem);
  // The props are spread first, so the attributes named after them win where both carry the same
  // key.
  return (
    <PaidTool
      {...props}
      tool="expand-image"
      label={t('expandImage.label')}
      problem={problem}
      note={request && t('imageTools.resultSize', { width: request.width, height: request.height })}
      onOrder={async () => {
        // The entry is forgotten only after onGenerate has answered with a truthy value; otherwise
        // the settings stay for another try. Without a request nothing is sent.
        if (request && (await props.onGenerate(request))) forget();
      }}
    >
      <div className="tool-bar__fields">
        <PixelField label="imageTools.width" {...field('width')} />
        <PixelField label="imageTools.height" {...field('height')} />
        <Choice
          place="wide"
          label="expandImage.placement"
          options={(['center', 'custom'] as const).map((place) => [place, t(`expandImage.placement.${place}`)])}
          {...field('placement')}
        />
        {settings.placement === 'custom' && (
          <>
            <PixelField label="expandImage.fillLeft" {...field('fillLeft')} />
            <PixelField label="expandImage.fillTop" {...field('fillTop')} />
          </>
        )}
        <BatchChoice {...field('batch')} />
      </div>
    </PaidTool>
  );
}
