/*
 * Turns the settings of a camera into a summary in words, a prompt built around that summary, and
 * a CSS transform for a preview. All three are pure functions of the same settings, so the same
 * input gives the same result.
 */
import { type AppLocale, DEFAULT_LOCALE } from '../../../shared/copy/locale.js';
import { translate } from '../../app/locale/translate.js';

export interface CameraAngleSettings {
  /** The angle to the right, in degrees. */
  horizontalAngle: number;
  /** The angle from above, in degrees. */
  pitchAngle: number;
  /**
   * Without a unit: a larger number makes the preview smaller.
   */
  cameraDistance: number;
  wideAngle: boolean;
}

export const defaultCameraAngle: CameraAngleSettings = {
  horizontalAngle: 0,
  pitchAngle: 10,
  cameraDistance: 5,
  wideAngle: false,
};

export function cameraAngleSummary(settings: CameraAngleSettings, locale: AppLocale = DEFAULT_LOCALE): string {
  const { horizontalAngle, pitchAngle, cameraDistance, wideAngle } = settings;
  // At 0 this picks the left key, which goes unused because the list below tests for 0 first. The
  // word carries the sign, so -30 becomes left with 30.
  const turned = horizontalAngle > 0 ? 'cameraAngle.right' : 'cameraAngle.left';
  const tilted = pitchAngle > 0 ? 'cameraAngle.high' : 'cameraAngle.low';
  return [
    translate(locale, horizontalAngle === 0 ? 'cameraAngle.front' : turned, { angle: Math.abs(horizontalAngle) }),
    translate(locale, pitchAngle === 0 ? 'cameraAngle.level' : tilted, { angle: Math.abs(pitchAngle) }),
    translate(locale, 'cameraAngle.distanceValue', { value: cameraDistance.toFixed(1) }),
    translate(locale, wideAngle ? 'cameraAngle.lens.wide' : 'cameraAngle.lens.standard'),
  ].join(' · ');
}

export const cameraAnglePrompt = (settings: CameraAngleSettings, locale: AppLocale): string =>
  translate(locale, 'cameraAngle.prompt', { view: cameraAngleSummary(settings, locale) });

/** Turns the flat picture a little, to show what is meant. */
export function cameraAngleTransform(settings: CameraAngleSettings): string {
  const { horizontalAngle, pitchAngle, cameraDistance, wideAngle } = settings;
  // The default distance 5 gives 1.08 - 0.175 = 0.905. The result is held between 0.72 and 1.08
  // below.
  const scale = 1.08 - 0.035 * cameraDistance - (wideAngle ? 0.08 : 0);
  return [
    'perspective(520px)',
    `rotateY(${-0.45 * horizontalAngle}deg)`,
    `rotateX(${0.35 * pitchAngle}deg)`,
    `scale(${Math.max(0.72, Math.min(1.08, scale))})`,
  ].join(' ');
}
