/*
 * Draws the form for the local picture tools and hands the chosen work to onGenerate. The settings
 * sit in a card entry under entryKey. In each render they pass with the mode and the source size
 * through planImageTransform, and that plan decides the problem text, the note, whether submit is
 * enabled and what is sent. ModeFields draws the inputs of the current mode and writes back to the
 * same entry. While work is under way, its progress takes the place of the form.
 */
import { type ReactNode, useState } from 'react';
import type { Size } from '../../../shared/contracts/foundation.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import type { Translate } from '../../app/locale/translate.js';
import { Range } from '../../app/ui/range.js';
import { useWork } from '../../app/ui/use-work.js';
import type { ImageToolMode, ImageTransformBarInput } from '../context/node-bar-inputs.js';
import { DirectGenerationFailureStrip, PaidRunProgress } from '../direct-generation/paid-run.js';
import { cardEntry, useCardEntry } from '../direct-generation/use-card-entry.js';
import { isUnderWay } from '../rules/direct-generation-runs.js';
import { CropPicture } from './crop-picture.js';
import {
  chosenCrop,
  type ImageToolPlan,
  type ImageToolSettings,
  initialImageToolSettings,
  planImageTransform,
  upscaleTargets,
} from './image-transform-requests.js';
import { nodeToolTitles } from './node-tool-titles.js';
import { Choice, PixelField, SourcePicture, ToolBar } from './tool-bar.js';

/**
 * Pairs of stored value and label. The const assertion keeps the values as literal types, so they
 * fit the format setting and not just any string.
 */
const formats = [
  ['png', 'PNG'],
  ['jpeg', 'JPEG'],
  ['webp', 'WebP'],
] as const;

/** Resizes, crops, splits, enlarges or turns a picture on this machine, which costs nothing. */
export function VevaviImageTransformBar(props: ImageTransformBarInput): ReactNode {
  const { entryKey, sourceNode, sourceItem, transform, run, onGenerate, onStop, onDismiss, onCancel } = props;
  const { t } = useLocale();
  const { mode } = transform;
  // Filled by SourcePicture through onMeasure. Until then it is undefined, and spreading undefined
  // adds nothing, so the item's own size stands; afterwards it wins, being spread last. It is held
  // here and not in the form, so it outlasts the progress view, which takes SourcePicture off the
  // page.
  const [measured, setMeasured] = useState<Size>();
  const [sending, send] = useWork();
  // Files that came by themselves do not know their size.
  const source = { ...sourceItem, ...measured };
  // What the entry already holds is read first and passed along, so the starting values are worked
  // out from earlier settings as well as from the picture.
  const initial = initialImageToolSettings(source, cardEntry<ImageToolSettings>(entryKey).read());
  const { values: settings, change, field, forget } = useCardEntry(entryKey, initial);
  // Worked out anew in each render instead of being stored, so a changed field or a newly measured
  // size reaches the note, the button and the request together.
  const plan = planImageTransform(mode, settings, source);
  const title = t(nodeToolTitles[mode]);

  // This return has to stay below the hooks, since React needs the same hooks to run in each
  // render. The sending flag covers the call made from this form; the other two cover work
  // reported through the props.
  if (sending || props.isAtWork || isUnderWay(run))
    return <PaidRunProgress label={title} run={run} onStop={onStop} onDismiss={onDismiss} />;
  return (
    <>
      <ToolBar
        entryKey={entryKey}
        isTool
        label={t('imageTools.inlineLabel', { mode: title })}
        references={<SourcePicture node={sourceNode} item={sourceItem} onMeasure={setMeasured} />}
        problem={plan.problem}
        choice={
          // There it has a place among the fields, because the note is long.
          mode !== 'upscale' && <Choice place="foot" label="imageTools.format" options={formats} {...field('format')} />
        }
        note={noteOf(mode, plan, sourceItem.isMoving || sourceItem.name.toLowerCase().endsWith('.gif'), t)}
        submit={
          <button type="submit" className="btn btn--solid btn--small" disabled={plan.problem !== undefined}>
            {t('imageTools.submit')}
          </button>
        }
        onSubmit={() => {
          // The check also narrows the plan to the variant that has a request and a size. A falsy
          // answer from onGenerate skips forget, so the settings are still there afterwards.
          if (!plan.problem) void send(async () => (await onGenerate(plan.request, plan.size)) && forget());
        }}
        onDismiss={onCancel}
      >
        {mode === 'crop' && source.width && source.height && (
          <CropPicture
            item={sourceItem}
            picture={{ width: source.width, height: source.height }}
            area={chosenCrop(settings, { width: source.width, height: source.height })}
            onChange={({ left, top, width, height }) =>
              change({
                cropLeft: String(left),
                cropTop: String(top),
                cropWidth: String(width),
                cropHeight: String(height),
              })
            }
          />
        )}
        <div className="tool-bar__fields">
          <ModeFields mode={mode} source={source} field={field} />
        </div>
        {settings.format !== 'png' && (
          <div className="tool-bar__fields">
            <label className="wider">
              {t('imageTools.quality', { value: settings.quality })}
              <Range min={1} max={100} value={settings.quality} onChange={(quality) => change({ quality })} />
            </label>
          </div>
        )}
      </ToolBar>
      <DirectGenerationFailureStrip run={run} fallback="imageTools.failed" />
    </>
  );
}

/**
 * The first match wins. A problem leaves the note empty, as there is no result to describe, and
 * pieces are told by their number instead of a size. The hint about the first frame comes before
 * the one about upscaling, so a GIF that is being enlarged shows its new size with the former
 * only.
 */
function noteOf(mode: ImageToolMode, plan: ImageToolPlan, isMoving: boolean, t: Translate): string {
  if (plan.problem) return '';
  const { request, size } = plan;
  if (request.pieces) return t('imageTools.resultPieces', { count: request.pieces.length });
  const result = t('imageTools.resultSize', { ...size });
  if (isMoving) return `${result} · ${t('imageTools.firstFrame')}`;
  return mode === 'upscale' ? `${result} · ${t('imageTools.upscaleLocal')}` : result;
}

interface ModeFieldsProps {
  mode: ImageToolMode;
  /**
   * Either side may be missing as long as the picture's size is not known.
   */
  source: Partial<Size>;
  /**
   * Taken from the hook's own return type, so the value and handler of an input keep the type of
   * the setting they are bound to.
   */
  field: ReturnType<typeof useCardEntry<ImageToolSettings>>['field'];
}

/**
 * Holds no settings itself: each call of field yields the props that tie one input to its setting
 * in the card entry.
 */
function ModeFields({ mode, source, field }: ModeFieldsProps): ReactNode {
  const { t } = useLocale();
  switch (mode) {
    case 'resize':
      return (
        <>
          <PixelField label="imageTools.width" {...field('width')} />
          <PixelField label="imageTools.height" {...field('height')} />
          <Choice
            place="wide"
            label="imageTools.fit"
            options={(['inside', 'contain', 'cover'] as const).map((fit) => [fit, t(`imageTools.fit.${fit}`)])}
            {...field('fit')}
          />
        </>
      );
    // These are the same four settings that CropPicture fills with strings, so the area in the
    // picture and the typed numbers share one state.
    case 'crop':
      return (['cropLeft', 'cropTop', 'cropWidth', 'cropHeight'] as const).map((edge) => (
        <PixelField key={edge} label={`imageTools.${edge}`} {...field(edge)} />
      ));
    // Two to four parts a side give grids from 2 × 2 = 4 up to 4 × 4 = 16 cells.
    case 'split':
      return (['splitRows', 'splitColumns'] as const).map((side) => (
        <Choice
          key={side}
          place="wide"
          label={`imageTools.${side}`}
          options={[2, 3, 4].map((count) => [count, String(count)])}
          {...field(side)}
        />
      ));
    case 'upscale': {
      // An unknown side counts as 0, so no target is flagged before a size is known. The third
      // member of an option is true where the target would not enlarge: for a picture of 3000 ×
      // 2000 the longer side is 3000, so a target of 2048, labelled 2K, would be flagged and one
      // of 4096 would not.
      const longerSide = Math.max(source.width ?? 0, source.height ?? 0);
      return (
        <>
          <Choice
            label="imageTools.upscaleTargets"
            options={upscaleTargets.map((target) => [target, `${target / 1_024}K`, target <= longerSide])}
            {...field('upscaleTarget')}
          />
          <Choice
            place="wide"
            label="imageTools.kernel"
            options={(['lanczos3', 'cubic', 'nearest'] as const).map((name) => [name, t(`imageTools.kernel.${name}`)])}
            {...field('kernel')}
          />
          <Choice label="imageTools.format" options={formats} {...field('format')} />
        </>
      );
    }
    // The angle stays a number in the settings; the degree sign belongs to the label alone.
    case 'orient':
      return (
        <>
          <Choice
            label="imageTools.rotate"
            options={([0, 90, 180, 270] as const).map((angle) => [angle, `${angle}°`])}
            {...field('rotate')}
          />
          <div className="tool-bar__checks wider">
            {(['flipHorizontal', 'flipVertical'] as const).map((flip) => {
              // Taken apart instead of spread, because a checkbox needs checked in place of value,
              // and its event has to be turned into a boolean first.
              const { value, onChange } = field(flip);
              return (
                <label key={flip} className="check">
                  <input type="checkbox" checked={value} onChange={(event) => onChange(event.target.checked)} />
                  {t(`imageTools.${flip}`)}
                </label>
              );
            })}
          </div>
        </>
      );
  }
}
