/**
 * Two fingers on a touchpad that move apart come as a wheel with Ctrl held and small steps: 100 for each time that their
 * distance grows by e. A notch of a wheel is larger, also on a screen with enlarged pixels.
 */
export const isPinch = ({ ctrlKey, deltaMode, deltaY }: WheelEvent): boolean =>
  ctrlKey && deltaMode === 0 && Math.abs(deltaY) < 40;
