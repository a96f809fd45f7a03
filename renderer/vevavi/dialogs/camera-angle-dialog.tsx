/*
 * Lets the user set an angle for a picture with sliders and a lens switch, and hands the caller a
 * finished prompt. All settings live in one state object: each control merges its own field into
 * it. The picture's transform, the summary below it and the prompt are derived from that object
 * with the functions of `camera-angle.js`, so what is seen and what is sent agree. The settings
 * become a prompt only on submit, and closing passes nothing on.
 */
import { type ReactNode, useState } from 'react';
import { largestPictureCopy } from '../../../shared/files/picture-copy.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import type { PresencePhase } from '../../app/ui/use-presence-transition.js';
import type { CameraAngleRequest } from '../context/dialog-requests.js';
import { cameraAnglePrompt, cameraAngleSummary, cameraAngleTransform, defaultCameraAngle } from './camera-angle.js';
import { PictureDialog, Segments, Slider } from './picture-dialog.js';
import { SourcePicture } from './source-picture.js';

/**
 * `as const` keeps each name a literal, so `settings[name]` is a number here and never the boolean
 * of the lens. Every range must include the default of its setting, as 1 to 10 does the distance
 * 5.
 */
const sliders = [
  { name: 'horizontalAngle', label: 'cameraAngle.horizontal', min: -60, max: 60, step: 1 },
  { name: 'pitchAngle', label: 'cameraAngle.pitch', min: -45, max: 45, step: 1 },
  { name: 'cameraDistance', label: 'cameraAngle.distance', min: 1, max: 10, step: 0.1 },
] as const;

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
  /**
   * Gets the whole text in the language of the reader, not the settings.
   */
  onSubmit(prompt: string): void;
}): ReactNode {
  const { t, locale } = useLocale();
  const [settings, setSettings] = useState(defaultCameraAngle);
  // Makes a new object each time: React draws again only for another one, and the reset button
  // puts back the shared default, which must stay unchanged.
  const change = (changed: Partial<typeof settings>) => setSettings({ ...settings, ...changed });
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
          <SourcePicture
            request={request}
            copy={largestPictureCopy}
            style={{ transform: cameraAngleTransform(settings) }}
          />
          <output className="note">{cameraAngleSummary(settings, locale)}</output>
        </>
      }
      onClose={onClose}
      onSubmit={() => onSubmit(cameraAnglePrompt(settings, locale))}
    >
      {sliders.map(({ name, label, ...range }) => (
        <Slider
          key={name}
          label={label}
          shownValue={name === 'cameraDistance' ? settings[name].toFixed(1) : `${settings[name]}°`}
          value={settings[name]}
          {...range}
          onChange={(value) => change({ [name]: value })}
        />
      ))}
      <div className="slider">
        {t('cameraAngle.lens')}
        <Segments
          label="cameraAngle.lens"
          options={[
            [false, 'cameraAngle.lens.standard'],
            [true, 'cameraAngle.lens.wide'],
          ]}
          value={settings.wideAngle}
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
