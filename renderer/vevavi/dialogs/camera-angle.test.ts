/*
 * Pins the exact wording of angles in both languages, the form of the prompt and the limit of the
 * preview's scale.
 */
import { expect, test } from 'vitest';
import { cameraAnglePrompt, cameraAngleSummary, cameraAngleTransform, defaultCameraAngle } from './camera-angle.js';

test('a camera angle is said in the words of the reader, also to the agent', () => {
  // Negative angles are read as left and low, without their sign.
  const low = { horizontalAngle: -30, pitchAngle: -12, cameraDistance: 2.5, wideAngle: true };
  const level = { ...defaultCameraAngle, horizontalAngle: 45, pitchAngle: 0 };
  expect(cameraAngleSummary(defaultCameraAngle)).toBe('正面 · 俯 10° · 距离 5.0 · 标准镜头');
  expect(cameraAngleSummary(low, 'en-US')).toBe('Left 30° · Low angle 12° · Distance 2.5 · Wide angle');
  expect(cameraAngleSummary(level, 'en-US')).toBe('Right 45° · Eye level · Distance 5.0 · Standard lens');
  const [first, ...others] = cameraAnglePrompt(level, 'en-US').split('\n');
  expect(first).toContain('same subject: Right 45° · Eye level · Distance 5.0 · Standard lens.');
  // The angle is in the first of three lines.
  expect(others).toHaveLength(2);
  expect(cameraAnglePrompt(level, 'zh-CN')).toContain('新机位：右 45° · 平视 · 距离 5.0 · 标准镜头。');
  // The scale would be 1.08 - 0.35 - 0.08 = 0.65, so the lower limit 0.72 takes over.
  expect(cameraAngleTransform({ ...level, cameraDistance: 10, wideAngle: true })).toBe(
    'perspective(520px) rotateY(-20.25deg) rotateX(0deg) scale(0.72)',
  );
});
