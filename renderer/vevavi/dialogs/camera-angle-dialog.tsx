import { type ReactNode, useState } from 'react';
import { useLocale } from '../../app/locale/locale-provider.js';
import type { PresencePhase } from '../../app/ui/use-presence-transition.js';
import type { CameraAngleRequest } from '../context/dialog-requests.js';
import { cameraAnglePrompt, cameraAngleSummary, cameraAngleTransform, defaultCameraAngle } from './camera-angle.js';
import { PictureDialog, Segments, Slider } from './picture-dialog.js';
import { SourcePicture } from './source-picture.js';

/** Describes from where a picture is to be seen anew. Nothing is generated yet. */
export function CameraAngleDialog({
  request,
  phase,
  onClose,
  onSubmit,
}: {
  request: CameraAngleRequest;
  phase: PresencePhase;
  onClose(): void;
  onSubmit(prompt: string): void;
}): ReactNode {
  const { t, locale } = useLocale();
  const [settings, setSettings] = useState(defaultCameraAngle);
  const change = (changed: Partial<typeof settings>) => setSettings({ ...settings, ...changed });
  const { horizontalAngle, pitchAngle, cameraDistance, wideAngle } = settings;
  return (
    <PictureDialog
      texts={{
        eyebrow: 'cameraAngle.eyebrow',
        heading: 'cameraAngle.heading',
        description: 'cameraAngle.description',
        close: 'cameraAngle.close',
      }}
      phase={phase}
      picture={
        <>
          <SourcePicture request={request} style={{ transform: cameraAngleTransform(settings) }} />
          <output className="note">{cameraAngleSummary(settings, locale)}</output>
        </>
      }
      onClose={onClose}
      onSubmit={() => onSubmit(cameraAnglePrompt(settings, locale))}
    >
      <Slider
        label="cameraAngle.horizontal"
        shownValue={`${horizontalAngle}°`}
        value={horizontalAngle}
        min={-60}
        max={60}
        step={1}
        onChange={(value) => change({ horizontalAngle: value })}
      />
      <Slider
        label="cameraAngle.pitch"
        shownValue={`${pitchAngle}°`}
        value={pitchAngle}
        min={-45}
        max={45}
        step={1}
        onChange={(value) => change({ pitchAngle: value })}
      />
      <Slider
        label="cameraAngle.distance"
        shownValue={cameraDistance.toFixed(1)}
        value={cameraDistance}
        min={1}
        max={10}
        step={0.1}
        onChange={(value) => change({ cameraDistance: value })}
      />
      <div className="slider">
        {t('cameraAngle.lens')}
        <Segments
          label="cameraAngle.lens"
          options={[
            [false, 'cameraAngle.lens.standard'],
            [true, 'cameraAngle.lens.wide'],
          ]}
          value={wideAngle}
          onChange={(value) => change({ wideAngle: value })}
        />
      </div>
      <p className="note">{t('cameraAngle.costNote')}</p>
      <footer className="dialog__foot">
        <button type="button" className="btn" onClick={() => setSettings(defaultCameraAngle)}>
          {t('common.reset')}
        </button>
        <button type="submit" className="btn btn--solid">
          {t('cameraAngle.continue')}
        </button>
      </footer>
    </PictureDialog>
  );
}
