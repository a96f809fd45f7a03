import type { ReactNode } from 'react';

/** The heights of the bars in percent. No file is read for them: they are the sign for sound in general. */
export const audioWaveformHeights = [
  22, 44, 68, 36, 78, 52, 88, 62, 34, 72, 96, 56, 82, 42, 66, 90, 48, 76, 30, 58, 86, 64, 40, 74, 92, 54, 80, 46, 70,
  38, 60, 84,
] as const;

const barWidth = 3;
const barDistance = 5;
const width = audioWaveformHeights.length * barDistance - (barDistance - barWidth);
/** One path instead of an element for each bar: a canvas may hold hundreds of them. */
const path = audioWaveformHeights
  .map((height, index) => `M${index * barDistance + barWidth / 2} ${50 - height / 2}v${height}`)
  .join('');

export function AudioWaveform({ label }: { label: string }): ReactNode {
  return (
    <svg
      className="waveform"
      viewBox={`0 0 ${width} 100`}
      preserveAspectRatio="none"
      role="img"
      aria-label={label}
      fill="none"
      stroke="currentColor"
      strokeWidth={barWidth}
    >
      <path d={path} />
    </svg>
  );
}
