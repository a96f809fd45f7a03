import { expect, test } from 'vitest';
import { sampleNode } from '../../testing/sample-snapshot.js';
import { cameraAnglePrompt, cameraAngleSummary, cameraAngleTransform, defaultCameraAngle } from './camera-angle.js';
import { closestAspectRatio } from './closest-aspect-ratio.js';

test('a camera angle is said in the words of the reader, also to the agent', () => {
  const low = { horizontalAngle: -30, pitchAngle: -12, cameraDistance: 2.5, wideAngle: true };
  const level = { ...defaultCameraAngle, horizontalAngle: 45, pitchAngle: 0 };
  expect(cameraAngleSummary(defaultCameraAngle)).toBe('正面 · 俯 10° · 距离 5.0 · 标准镜头');
  expect(cameraAngleSummary(low, 'en-US')).toBe('Left 30° · Low angle 12° · Distance 2.5 · Wide angle');
  expect(cameraAngleSummary(level, 'en-US')).toBe('Right 45° · Eye level · Distance 5.0 · Standard lens');
  const [first, ...others] = cameraAnglePrompt(level, 'en-US').split('\n');
  expect(first).toContain('same subject: Right 45° · Eye level · Distance 5.0 · Standard lens.');
  expect(others).toHaveLength(2);
  expect(cameraAnglePrompt(level, 'zh-CN')).toContain('新机位：右 45° · 平视 · 距离 5.0 · 标准镜头。');
  expect(cameraAngleTransform({ ...level, cameraDistance: 10, wideAngle: true })).toBe(
    'perspective(520px) rotateY(-20.25deg) rotateX(0deg) scale(0.72)',
  );
});

test.each([
  [1_000, 1_000, '1:1'],
  [1_440, 960, '3:2'],
  [900, 1_200, '3:4'],
  [1_080, 1_920, '9:16'],
  [4_000, 1_000, '21:9'],
  [undefined, undefined, '1:1'],
])('a picture of %s × %s is made anew in %s', (width, height, ratio) => {
  const picture = { id: 'item', name: 'jar.png', kind: 'image' as const, size: 1, width, height };
  const assetRef = { assetId: 'asset', versionId: 'version', shape: 'file' as const };
  const node = sampleNode({ data: { title: 'Jar', items: [{ ...picture, assetRef }] } });
  expect(closestAspectRatio(node)).toBe(ratio);
});
