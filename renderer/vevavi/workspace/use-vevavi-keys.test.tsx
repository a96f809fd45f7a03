// @vitest-environment happy-dom
import type { ReactNode } from 'react';
import { expect, test } from 'vitest';
import { renderPage } from '../../testing/render-page.js';
import type { VevaviContext } from '../context/vevavi-context.js';
import { useVevaviKeys } from './use-vevavi-keys.js';

const view = { getState: () => ({ selectedNodeIds: [] }) };

function CanvasButton({ context }: { context: VevaviContext }): ReactNode {
  const onMoveStart = useVevaviKeys(context, () => {});
  return <button type="button" onWheel={onMoveStart} />;
}

test('a space bar that was held to move the view does not press the button that was used last', () => {
  const { container } = renderPage(<CanvasButton context={{ view } as unknown as VevaviContext} />);
  const button = container.querySelector('button')!;
  const isPrevented = (type: string) =>
    !button.dispatchEvent(new KeyboardEvent(type, { key: ' ', bubbles: true, cancelable: true }));
  expect(isPrevented('keydown')).toBe(false);
  button.dispatchEvent(new Event('wheel', { bubbles: true }));
  expect(isPrevented('keyup')).toBe(true);
  expect([isPrevented('keydown'), isPrevented('keyup')]).toEqual([false, false]);
});
