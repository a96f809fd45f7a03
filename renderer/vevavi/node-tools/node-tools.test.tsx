// @vitest-environment happy-dom
import * as fc from 'fast-check';
import { act } from 'react';
import { expect, test, vi } from 'vitest';
import type { AgentRun } from '../../../shared/contracts/agent-execution.js';
import type { ArtifactItem } from '../../../shared/contracts/assets.js';
import type { VevaviNode } from '../../../shared/contracts/vevavi.js';
import { done, run } from '../../testing/conversation-states.js';
import { HeldReplica, InWindow } from '../../testing/in-window.js';
import { pageUser } from '../../testing/page-user.js';
import { renderPage } from '../../testing/render-page.js';
import { sampleSnapshot } from '../../testing/sample-snapshot.js';
import type { ImageToolMode } from '../context/node-bar-inputs.js';
import { cardEntry } from '../direct-generation/use-card-entry.js';
import { areaBetween, movedArea, resizedArea } from './crop-area.js';
import { expandImageRequest, initialExpandImageSettings } from './expand-image-request.js';
import { type ImageToolSettings, initialImageToolSettings, planImageTransform } from './image-transform-requests.js';
import { VevaviImageTransformBar } from './vevavi-image-transform-bar.js';
import { VevaviRemoveBackgroundBar } from './vevavi-remove-background-bar.js';
import { VevaviTextGenerationBar } from './vevavi-text-generation-bar.js';

/**
 * Lays `changes` over the settings a tool begins with for a picture of this size, so a test names
 * only the fields it is about. The same width and height go in twice, once for the initial
 * settings and once as the source size.
 */
const plan = (mode: ImageToolMode, width: number, height: number, changes: Partial<ImageToolSettings> = {}) =>
  planImageTransform(
    mode,
    { ...initialImageToolSettings({ width, height, name: 'boat.png' }), ...changes },
    { width, height },
  );

// Each row starts from 1,000 × 600. Width 500 with fit inside halves both sides to 500 × 300,
// although the height field still says 600. With contain, the frame of 2,000 × 600 is the result
// itself. Upscaling to 1,024 gives 600 × 1.024 = 614.4, so 614; to 2,048 it gives 1,228.8, so
// 1,229. An untouched orient tool turns by 90° and swaps the sides.
test.each<[ImageToolMode, Partial<ImageToolSettings>, request: object, size: [number, number]]>([
  ['resize', { width: '500' }, { width: 500, height: 600, fit: 'inside', withoutEnlargement: true }, [500, 300]],
  ['resize', { width: '2000', fit: 'contain' }, { width: 2_000, height: 600, fit: 'contain' }, [2_000, 600]],
  ['crop', { cropLeft: '10', cropWidth: '990' }, { crop: { left: 10, top: 0, width: 990, height: 600 } }, [990, 600]],
  ['upscale', {}, { width: 1_024, withoutEnlargement: false }, [1_024, 614]],
  ['upscale', { upscaleTarget: 2_048 }, { width: 2_048, fit: 'inside' }, [2_048, 1_229]],
  ['orient', {}, { rotate: 90 }, [600, 1_000]],
  ['orient', { rotate: 0, flipVertical: true }, { rotate: 0, flipVertical: true }, [1_000, 600]],
])('%s with %j makes what it says', (mode, changes, request, [width, height]) => {
  // A partial match: a request may carry further fields, such as the format, without failing here.
  expect(plan(mode, 1_000, 600, changes)).toMatchObject({ request, size: { width, height } });
});

// The ending decides, in any case of letters. AVIF turns into WebP, while GIF and a name without
// an ending come out as PNG.
test.each([
  ['IMG_0001.JPG', 'jpeg'],
  ['sticker.webp', 'webp'],
  ['photo.avif', 'webp'],
  ['dance.gif', 'png'],
  ['GPT Image 2 results', 'png'],
])('%s becomes a %s, unless the user wants another format', (name, format) => {
  expect(initialImageToolSettings({ name }).format).toBe(format);
});

// The first picture has sides below 8,192 but too many pixels, so both shrink by the same factor,
// to 7,302 × 5,477 = 39,993,054 pixels. In the second the long side is brought to 8,192, a factor
// of 0.4096, and 1,000 × 0.4096 = 409.6 is rounded down.
test.each([
  [8_064, 6_048, 7_302, 5_477],
  [20_000, 1_000, 8_192, 409],
])('a picture of %s × %s px can be made smaller as soon as its tool opens', (width, height, ...size) => {
  // No changes are passed: the proposal must be a valid request by itself, not one that first
  // shows a problem.
  const made = plan('resize', width, height);
  expect(made).toMatchObject({ request: { width: size[0], height: size[1] } });
});

test('the pieces of a split cover the picture once, to the pixel', async () => {
  // Sides start at 4 because a picture can be cut into up to 4 parts each way; a shorter side
  // would be refused as too small and has its own row below.
  const count = fc.constantFrom(2, 3, 4);
  const length = fc.integer({ min: 4, max: 60 });
  await fc.assert(
    fc.property(length, length, count, count, (width, height, splitRows, splitColumns) => {
      const made = plan('split', width, height, { splitRows, splitColumns });
      // One counter for each pixel, row by row: in a picture 4 px wide, x = 1 in row 2 is counter
      // 2 × 4 + 1 = 9.
      const covered = new Uint8Array(width * height);
      // A refused plan yields no pieces, so the counters stay 0 and the property fails instead of
      // passing unnoticed.
      for (const piece of made.problem ? [] : made.request.pieces!) {
        for (let y = piece.top; y < piece.top + piece.height; y += 1) {
          for (let x = piece.left; x < piece.left + piece.width; x += 1) covered[y * width + x]! += 1;
        }
      }
      // A 0 would be a gap between pieces and a 2 an overlap.
      return covered.every((times) => times === 1);
    }),
  );
});

// Most rows sit just past a limit: a crop that starts at 1 and keeps its width of 1,000 ends at
// 1,001, and 8,193 is one more than a side may have. Turning 8,000 × 6,000 fails on its 48 million
// pixels though both sides are short enough. A source of 20,000 × 15,000 is refused even for a
// crop 10 px wide, so the size of the result does not excuse that of the source.
test.each<[string, ImageToolMode, [number, number], Partial<ImageToolSettings>]>([
  ['outside', 'crop', [1_000, 600], { cropLeft: '1' }],
  ['pixels', 'crop', [1_000, 600], { cropTop: '1.5' }],
  ['pixels', 'resize', [1_000, 600], { width: '' }],
  ['enlarges', 'resize', [1_000, 600], { width: '1001', fit: 'cover' }],
  ['tooLarge', 'resize', [1_000, 600], { width: '8193', fit: 'contain' }],
  ['tooManyPixels', 'upscale', [3_000, 2_000], { upscaleTarget: 8_192 }],
  ['tooLarge', 'orient', [9_000, 600], {}],
  ['sourceTooLarge', 'crop', [20_000, 15_000], { cropWidth: '10' }],
  ['tooManyPixels', 'orient', [8_000, 6_000], {}],
  ['largest', 'upscale', [8_192, 600], {}],
  ['nothing', 'orient', [1_000, 600], { rotate: 0 }],
  ['tooSmall', 'split', [3, 600], { splitColumns: 4 }],
  ['unknownSize', 'crop', [0, 0], {}],
])('says "%s" before anything is sent: %s of %j with %j', (problem, mode, [width, height], changes) => {
  // Compares the key alone; the values that go into the message are left open.
  expect(plan(mode, width, height, changes)).toMatchObject({ problem: { key: `imageTools.problem.${problem}` } });
});

test('draws what stays of a picture in any direction, and moves it no further than the edges', () => {
  // The drag runs from upper right to lower left. The smaller coordinates become left and top, and
  // the distances 400 − 100 and 250 − 50 become the size.
  const area = areaBetween({ x: 400, y: 50 }, { x: 100, y: 250 });
  expect(area).toEqual({ left: 100, top: 50, width: 300, height: 200 });
  // Each call moves the original area, so the three moves below do not add up.
  const move = (x: number, y: number) => movedArea(area, { x, y }, { width: 1_000, height: 600 });
  expect(move(20, -10)).toEqual({ ...area, left: 120, top: 40 });
  // The size is kept and the position is held back: left ends at 1,000 − 300 = 700 and top at 600
  // − 200 = 400.
  expect(move(900, 900)).toEqual({ ...area, left: 700, top: 400 });
  expect(move(-900, -900)).toEqual({ ...area, left: 0, top: 0 });
});

// A grip names the sides it pulls: x −1 is left, 1 is right, 0 is neither, and y does the same for
// top and bottom. The opposite side stays put, and a frame keeps at least 1 px. In the last row
// the lower right corner stays at 400, 250. Full width 400 would need a height of 267 at 3:2, but
// there are only 250 px above that corner, so the frame becomes 375 × 250 with left at 25.
test.each<[string, Parameters<typeof resizedArea>[1]['grip'], [number, number], boolean, number[]]>([
  ['an edge moves alone', { x: 1, y: 0 }, [20, 99], false, [100, 50, 320, 200]],
  ['a corner moves two sides', { x: -1, y: -1 }, [-20, 10], false, [80, 60, 320, 190]],
  ['nothing passes the picture', { x: -1, y: 1 }, [-900, 900], false, [0, 50, 400, 550]],
  ['nothing passes the other side', { x: 1, y: 1 }, [-900, -900], false, [100, 50, 1, 1]],
  ['a corner keeps the shape', { x: 1, y: 1 }, [150, 0], true, [100, 50, 450, 300]],
  ['also when it is pulled inwards', { x: 1, y: 1 }, [-150, 0], true, [100, 50, 150, 100]],
  ['an edge keeps it as well', { x: 0, y: -1 }, [0, 100], true, [100, 150, 150, 100]],
  ['and the picture still holds', { x: -1, y: -1 }, [-900, 0], true, [25, 0, 375, 250]],
])('a grip changes the frame: %s', (_case, grip, [x, y], keepsShape, [left, top, width, height]) => {
  const area = { left: 100, top: 50, width: 300, height: 200 };
  const picture = { width: 1_000, height: 600 };
  expect(resizedArea(area, { grip, by: { x, y }, picture, keepsShape })).toEqual({ left, top, width, height });
});

// Width grows first, up to 4,096. A picture already that wide grows in height instead, and one
// larger than that both ways gets no request.
test.each<[[number, number], request: object | undefined]>([
  [[3_000, 2_000], { width: 4_096, height: 2_000 }],
  [[4_096, 3_000], { width: 4_096, height: 4_096 }],
  [[5_000, 5_000], undefined],
])('proposes how a picture of %j may grow', ([width, height], request) => {
  const settings = initialExpandImageSettings({ width, height });
  // An undefined `request` passes through `&&` unchanged, so the last row expects no request at
  // all.
  expect(expandImageRequest(settings, { width, height }).request).toEqual(request && { ...request, batch: 1 });
});

test('keeps the picture within its new frame', () => {
  const source = { width: 800, height: 600 };
  const settings = { ...initialExpandImageSettings(source), placement: 'custom', fillTop: '0' } as const;
  // 400 is the last place that fits: 400 + 800 fills a frame 1,200 px wide, and 401 would push the
  // picture over its right edge.
  expect(expandImageRequest({ ...settings, fillLeft: '400' }, source).request).toMatchObject({ fillLeft: 400 });
  expect(expandImageRequest({ ...settings, fillLeft: '401' }, source).problem?.key).toBe(
    'expandImage.problem.placement',
  );
});

/**
 * Shared by the bars below. Stop is pressed in the last test alone, which is also where its calls
 * are checked.
 */
const onStop = vi.fn(async () => {});

/**
 * What is entered at a card outlives its bar, so a random id keeps one test from finding the
 * entries of another.
 */
const card = (title: string, data: object = {}) =>
  ({
    id: `${title} ${crypto.randomUUID()}`,
    kind: 'instruction',
    position: { x: 0, y: 0 },
    data: { title, ...data },
  }) as VevaviNode;
/**
 * Id and version are the same string, which lets a test expect `'mask'` as a version. The height
 * is fixed at 600, so a different width is enough to make a picture that does not fit.
 */
const item = (versionId: string, width = 1_000): ArtifactItem => ({
  id: versionId,
  name: `${versionId}.png`,
  kind: 'image',
  width,
  height: 600,
  assetRef: { assetId: 'asset', versionId, shape: 'file' },
});
const source = { sourceNode: card('Boat'), sourceItem: item('boat') };

/**
 * `text` is a function because it must read the page anew after each step.
 */
function show(bar: React.ReactNode) {
  const page = renderPage(bar);
  return { user: pageUser(page.container), text: () => page.container.textContent, rerender: page.rerender };
}

test('what was entered stays when the bar was away, and goes out once', async () => {
  const onGenerate = vi.fn(async () => true);
  const node = card('Crop');
  const transform = { mode: 'crop', sourceVersionId: 'boat' } as const;
  const bar = (
    <VevaviImageTransformBar
      {...source}
      entryKey={node.id}
      transform={transform}
      onGenerate={onGenerate}
      onDismiss={() => {}}
      onCancel={() => {}}
      onStop={onStop}
    />
  );
  const { user, text, rerender } = show(bar);
  // One pixel wider than the picture: the bar names the limit, and submitting must not reach
  // `onGenerate`.
  await user.write('Crop width', '1001');
  expect(text()).toContain('The area must lie within 1000 × 600 px');
  await user.submit();
  expect(onGenerate).not.toHaveBeenCalled();
  await user.write('Crop width', '400');
  // Takes the bar off the page and brings it back with the same `entryKey`. Its component state is
  // lost in between, so the 400 must come from what is kept under that key.
  rerender(null);
  rerender(bar);
  expect(text()).toContain('400 × 600 px');
  await user.press('Create version');
  expect(onGenerate).toHaveBeenCalledExactlyOnceWith(
    expect.objectContaining({ crop: { left: 0, top: 0, width: 400, height: 600 } }),
    { width: 400, height: 600 },
  );
});

test('undo and redo go through all settings of a tool, wherever the focus is, and beyond them change nothing', async () => {
  // Stored before the bar appears, so that it opens as JPEG and shows the quality that the test
  // also changes.
  cardEntry('moved frame').keep({ format: 'jpeg' });
  const { user, text } = show(
    <VevaviImageTransformBar
      {...source}
      entryKey="moved frame"
      transform={{ mode: 'crop', sourceVersionId: 'boat' }}
      onGenerate={async () => true}
      onDismiss={() => {}}
      onCancel={() => {}}
      onStop={onStop}
    />,
  );
  const frame = user.button('Frame of what stays');
  // The frame is placed in percent of the picture: a crop width of 400 out of 1,000 is 40%, and
  // one press of an arrow key moves it by 1 px, or 0.1%.
  const seen = () => [frame.style.left, frame.style.width, text().match(/Quality (\d+)/)?.[1]];
  const step = async (key: string, from: Element, shiftKey = false) => {
    const pressed = new KeyboardEvent('keydown', { key, shiftKey, ctrlKey: true, bubbles: true, cancelable: true });
    // `dispatchEvent` returns false once a handler has prevented the default, so true here means
    // the bar took the key. That must hold even when nothing is left to undo.
    expect(await act(async () => !from.dispatchEvent(pressed))).toBe(true);
    return seen();
  };
  const start = seen();
  await user.write('Crop width', '400');
  const narrow = seen();
  // Two presses in a row make one step: a single undo below leads from 0.2% straight back to 0%.
  await user.key('ArrowRight', frame);
  await user.key('ArrowRight', frame);
  const moved = seen();
  expect([start, narrow, moved]).toEqual([
    ['0%', '100%', '90'],
    ['0%', '40%', '90'],
    ['0.2%', '40%', '90'],
  ]);
  const quality = document.querySelector('input[type="range"]')!;
  // Both values belong to one step as well, so undo goes from 70 to 90 and does not stop at 80.
  for (const value of ['80', '70']) await user.write('Quality', value);
  const coarse = seen();
  expect(coarse).toEqual(['0.2%', '40%', '70']);
  expect(await step('z', quality)).toEqual(moved);
  expect(await step('z', frame)).toEqual(narrow);
  expect(await step('z', frame)).toEqual(start);
  expect(await step('z', frame)).toEqual(start);
  // Redo answers to Shift+Z as well as to Y.
  expect(await step('Z', frame, true)).toEqual(narrow);
  expect(await step('y', quality)).toEqual(moved);
  expect(await step('y', quality)).toEqual(coarse);
});

test('a picture that is only flipped is not turned, unless the user has chosen that', async () => {
  const onGenerate = vi.fn(async () => false);
  const { user } = show(
    <VevaviImageTransformBar
      {...source}
      entryKey="flip"
      transform={{ mode: 'orient', sourceVersionId: 'boat' }}
      onGenerate={onGenerate}
      onDismiss={() => {}}
      onCancel={() => {}}
      onStop={onStop}
    />,
  );
  // The first checkbox flips horizontally, the second vertically.
  const flip = (side: number) => act(async () => document.querySelectorAll<HTMLElement>('.check input')[side]!.click());
  await flip(0);
  await user.press('Create version');
  // The tool opens with a turn of 90°, yet a flip alone sends 0. After the user has picked 180°
  // below, a further flip leaves that choice as it is.
  expect(onGenerate.mock.lastCall).toMatchObject([{ rotate: 0, flipHorizontal: true }, {}]);
  await user.choose('Rotate', '180°');
  await flip(1);
  await user.press('Create version');
  expect(onGenerate.mock.lastCall).toMatchObject([{ rotate: 180, flipVertical: true }, {}]);
});

test('a mask must be as large as its picture', async () => {
  const onMaskChange = vi.fn();
  const onGenerate = vi.fn(async () => true);
  const mask = card('Mask', { items: [item('mask')] });
  // `draft` is declared further down, so this may be called only after that line has run.
  const bar = (maskNode?: VevaviNode) => (
    <VevaviRemoveBackgroundBar
      {...source}
      entryKey={draft.id}
      maskNode={maskNode}
      maskCandidates={[mask, card('Small', { items: [item('small', 10)] })]}
      generationBlocked={false}
      onMaskChange={onMaskChange}
      onGenerate={onGenerate}
      onDismiss={() => {}}
      onCancel={() => {}}
      onStop={onStop}
      onApprovalRespond={async () => {}}
      onFetchPaid={async () => {}}
      onGiveUpPaid={async () => {}}
    />
  );
  const draft = card('Remove bg');
  const { user, text, rerender } = show(bar());
  await user.choose('Subject mask', 'Custom mask');
  expect(text()).toContain('Choose a mask image');
  // The small mask is 10 px wide and its picture 1,000, so it is not offered.
  expect(text()).not.toContain('Small');
  await user.choose('Mask image', 'Mask');
  expect(onMaskChange).toHaveBeenCalledWith(undefined, mask.id);
  // The bar reports the chosen mask but takes it from its props; the test has to hand it back
  // before the order can be complete.
  rerender(bar(mask));
  await user.press('Start generating');
  expect(onGenerate).toHaveBeenCalledWith({
    maskType: 'custom',
    background: { type: 'hex', value: '#ffffff' },
    customMaskNodeId: mask.id,
    customMaskVersionId: 'mask',
    batch: 1,
  });
});

/**
 * The least a text bar needs. Tests put their own props after the spread, so that theirs win.
 */
const textBar = {
  referenceNodes: [],
  referenceCandidates: [],
  models: [{ id: 'studio-4', label: 'Studio 4' }],
  defaultModel: 'studio-4',
  busy: false,
  onAddReference: () => {},
  onRemoveReference: () => {},
  onEntered: async () => {},
  onGenerate: async () => true,
  onDismiss: () => {},
  onStop,
};

test('a text begins with what it was written from, without the settings', async () => {
  const onGenerate = vi.fn(async () => true);
  // The block after the blank line is cut off before the prompt is shown or sent. The draft names
  // no model, so the default one goes out.
  const prompt = 'A note\n\nUse these generation settings:\n- Model: Studio 4';
  const { user } = show(
    <VevaviTextGenerationBar
      {...textBar}
      node={card('Note', { draft: { requestedKind: 'text', prompt } })}
      onGenerate={onGenerate}
    />,
  );
  await user.press('Start generating');
  expect(onGenerate).toHaveBeenCalledWith({ prompt: 'A note', modelId: 'studio-4' });
});

test('only the own run of a text is stopped at its card, not the task for which it was selected', async () => {
  const node = card('Note');
  const bar = (work: AgentRun) => show(<VevaviTextGenerationBar {...textBar} node={node} busy run={work} />).text();
  // Without a node id the run belongs to a task at large. The card shows that it is running but
  // offers no Stop until the run carries this card's own id.
  const task = { ...run('running', 1), vevaviNodeId: undefined };
  expect(bar(task)).toContain('Running');
  expect(bar(task)).not.toContain('Stop');
  expect(bar({ ...task, vevaviNodeId: node.id })).toContain('Stop');
});

test('what the agent answers in words stands at its text, until that is written anew', () => {
  const asked = run('completed', 5);
  // The second answer has a different `runId` and must not show up at this text.
  const agentActivity = [
    done(4, 1, { kind: 'assistant', content: 'It is short enough.' }),
    done(3, 1, { kind: 'assistant', content: 'Hello', runId: 'another' }),
  ];
  const replica = new HeldReplica(sampleSnapshot({ session: { runs: [asked], agentActivity } }));
  const bar = (revisedAgo: number) => {
    // The age of the revision decides: written 60 seconds ago, the text is older than the answer,
    // which stays; written 2 seconds ago, it is newer and the answer goes.
    const revisions = [{ id: 'r1', createdAt: new Date(Date.now() - revisedAgo * 1_000).toISOString() }];
    const node = { ...card('Note'), file: { currentRevisionId: 'r1', revisions } } as VevaviNode;
    return (
      <InWindow replica={replica}>
        <VevaviTextGenerationBar {...textBar} node={node} run={asked} />
      </InWindow>
    );
  };
  const { text, rerender } = show(bar(60));
  expect(text()).toContain('It is short enough.');
  expect(text()).not.toContain('Hello');
  rerender(bar(2));
  expect(text()).not.toContain('It is short enough.');
});

test('a tool at work says so, and can be stopped', async () => {
  const work = run('running', 1);
  const { text, user } = show(
    <VevaviImageTransformBar
      {...source}
      entryKey="split"
      transform={{ mode: 'split', sourceVersionId: 'boat' }}
      run={work}
      onGenerate={async () => true}
      onDismiss={() => {}}
      onCancel={() => {}}
      onStop={onStop}
    />,
  );
  expect(text()).toContain('Running');
  await user.press('Stop');
  // The handler gets the id of the run, not that of the card.
  expect(onStop).toHaveBeenCalledWith(work.id);
});
