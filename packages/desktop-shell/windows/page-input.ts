import type { DebuggingSession } from '../browser/debugging-pipe.js';

export type InputModifier = 'alt' | 'control' | 'meta' | 'shift';

/** The mouse uses its left button, for single clicks. */
export type PageInput =
  | { kind: 'key'; action: 'down' | 'up'; key: string }
  | { kind: 'mouse'; action: 'move' | 'down' | 'up'; x: number; y: number; modifiers?: InputModifier[] };

const modifierBits: Readonly<Record<InputModifier, number>> = { alt: 1, control: 2, meta: 4, shift: 8 };
const mouseEvents = { move: 'mouseMoved', down: 'mousePressed', up: 'mouseReleased' } as const;

/** Input as if it came from the user's hand; it reaches the page whether or not its window is in front. */
export async function sendPageInput(session: DebuggingSession, input: PageInput): Promise<void> {
  if (input.kind === 'key') {
    const isModifier = ['Alt', 'Control', 'Meta', 'Shift'].includes(input.key);
    await session.send('Input.dispatchKeyEvent', {
      type: input.action === 'down' ? 'keyDown' : 'keyUp',
      key: input.key,
      ...(isModifier ? { code: `${input.key}Left` } : {}),
      ...(input.key.length === 1 ? { text: input.key } : {}),
    });
    return;
  }
  await session.send('Input.dispatchMouseEvent', {
    type: mouseEvents[input.action],
    x: input.x,
    y: input.y,
    modifiers: (input.modifiers ?? []).reduce((bits, modifier) => bits | modifierBits[modifier], 0),
    button: input.action === 'move' ? 'none' : 'left',
    clickCount: input.action === 'move' ? 0 : 1,
  });
}
