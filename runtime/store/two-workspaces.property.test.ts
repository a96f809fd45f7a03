import * as fc from 'fast-check';
import { it, vi } from 'vitest';
import {
  type Choice,
  contentSteps,
  type SharedTurn,
  type Step,
  steps,
  takeTurns,
  workTogether,
} from './two-people-fixture.js';

/**
 * Whoever changes how folders are written tries new histories for an hour: TRY_SECONDS=3600. Every run of all tests goes
 * through the same ones for a minute at most, so that a rare finding meets who looks for it, and not a change of something
 * else.
 */
const { TRY_SECONDS } = process.env;
const histories = TRY_SECONDS ? { numRuns: Number.MAX_SAFE_INTEGER } : { numRuns: 60, seed: 2 };
/** Both tests together take a minute at most. */
const limitMs = TRY_SECONDS ? 60_000 : 30_000;
/** Each is a test of its own: until a test ends, all that it has opened stays in memory. */
const minutes = Array.from({ length: Math.ceil(Number(TRY_SECONDS ?? 60) / 60) }, (_, minute) => minute + 1);

/** What once went wrong. */
const examples: Choice[][] = [
  // To remove a project and open it again is no change, beside which that of somebody else would be one apart.
  [
    ['remove', false, 1],
    ['reopen', false, 0],
    ['write', true, 0],
    ['handOver', true, 0],
  ],
  [
    ['remove', false, 1],
    ['share', true, 0],
    ['write', true, 0],
    ['handOver', true, 0],
  ],
  // Both have written a package since they parted, one of them without having changed anything.
  [
    ['say', true, 0],
    ['restart', true, 0],
    ['handOver', true, 0],
  ],
  [
    ['deleteCanvas', true, 0],
    ['handOver', true, 0],
  ],
  [['exchange', true, 0]],
  // Since its database was put back, nothing says to which project the copies of a card belong.
  [
    ['putBack', false, 7],
    ['create', false, 0],
    ['unplug', false, 0],
    ['exchange', false, 0],
  ],
  [
    ['damageFolder', true, 2],
    ['remove', true, 0],
  ],
  [
    ['damageFolder', true, 5],
    ['addCanvas', true, 0],
    ['copy', true, 0],
  ],
  // A picture of one project is used in the other when the folder of the first one turns out to be newer.
  [
    ['deliver', false, 3],
    ['putBack', false, 9],
    ['putBack', false, 0],
  ],
  // The folder of one comes to the other, whose own is away, and both have written as many packages.
  [
    ['putBack', true, 0],
    ['putBack', false, 15],
    ['unplug', false, 3],
    ['renameCanvas', true, 0],
    ['share', true, 0],
  ],
  // One has a conversation of the other under an id of their own, and then gets the same folder once more.
  [
    ['think', true, 0],
    ['remove', false, 1],
    ['share', true, 0],
    ['handOver', true, 0],
  ],
  // The package is damaged while the project has no canvas.
  [
    ['deleteCanvas', true, 0],
    ['damageFolder', true, 0],
    ['addCanvas', true, 0],
  ],
  // A picture stands only in a collection, because its canvas is gone.
  [
    ['collect', true, 0],
    ['deleteCanvas', true, 0],
    ['copy', true, 0],
  ],
  // The same, and another project comes to the place of this one.
  [
    ['collect', false, 1],
    ['deleteCanvas', false, 1],
    ['putBack', false, 0],
    ['exchange', false, 0],
  ],
  // A picture stands only in a collection, and its file in the project was edited by another program.
  [
    ['stock', true, 0],
    ['retouch', true, 0],
    ['copy', true, 0],
  ],
  // A text is written just before the drive goes, and the drive is back after the next start.
  [
    ['rewrite', true, 0],
    ['unplug', true, 0],
    ['restart', true, 0],
    ['plugIn', true, 0],
    ['copy', true, 0],
  ],
  // The folder moves while all canvases in it are archived.
  [
    ['archive', true, 0],
    ['move', true, 0],
  ],
  // A picture was placed once more from the library and thrown away there.
  [
    ['addCanvas', true, 0],
    ['fromLibrary', true, 0],
    ['trash', true, 0],
    ['copy', true, 0],
  ],
  // A copy is copied, in which everything has got other ids.
  [
    ['copy', true, 0],
    ['trash', true, 1],
    ['copy', true, 1],
  ],
  // The folder of one was moved, while the other has gone on.
  [
    ['move', false, 3],
    ['stock', true, 15],
    ['handOver', true, 19],
  ],
  // The rows of one are damaged when the folder of the other comes.
  [
    ['stock', true, 0],
    ['damageRows', false, 0],
    ['handOver', true, 0],
  ],
  // A canvas was changed by another program just before its project was copied to somebody who has it already.
  [
    ['renameOutside', true, 0],
    ['share', true, 0],
    ['remove', false, 2],
  ],
  // A shared folder lacks the package, and nobody has changed anything.
  [
    ['loseThePackage', false, 3],
    ['copy', false, 3],
  ],
  [
    ['damageFolder', false, 7],
    ['share', false, 3],
  ],
  // What an agent remembers is shown to whoever opens the project, which is no change of theirs.
  [
    ['create', false, 0],
    ['remove', false, 10],
    ['remember', true, 0],
    ['addCanvas', true, 0],
    ['share', true, 0],
    ['handOver', true, 0],
  ],
  // A text is edited and renamed by another program, and the application ends before its folder says so.
  [
    ['editOutside', true, 7],
    ['renameOutside', true, 7],
    ['remove', true, 0],
  ],
  [
    ['editOutside', true, 7],
    ['renameOutside', true, 7],
    ['kill', true, 0],
    ['say', true, 1],
    ['copy', true, 0],
  ],
  // A text was edited by another program, and again in a copy of its project.
  [
    ['editOutside', true, 13],
    ['goBack', true, 18],
    ['copy', true, 16],
    ['rewrite', true, 19],
    ['deliver', true, 5],
  ],
];

const turnExamples: SharedTurn[][] = [
  // Parts of a package come before its manifest, while the other one looks around.
  [
    [false, [], []],
    [true, [['paint', 0]], []],
  ],
  // A delivered picture is edited in a project that shows no canvas, and whose package so says nothing of it.
  [
    [
      false,
      [
        ['paint', 0],
        ['archive', 0],
      ],
      [],
    ],
    [false, [['retouch', 0]], []],
  ],
  // The package comes before the new text of a card, of which the old one lies in the folder still.
  [
    [false, [['connect', 0]], [8, 32]],
    [true, [['rewrite', 12]], []],
    [
      true,
      [
        ['renameOutside', 8],
        ['rewrite', 19],
        ['connect', 16],
        ['paint', 3],
        ['import', 19],
      ],
      [26, 25, 20, 18, 39, 3, 4, 9, 45],
    ],
  ],
  // Parts of a package come while the one before it says the same as the other workspace.
  [
    [false, [['archive', 0]], []],
    [true, [['archive', 0]], []],
    [true, [], []],
    [false, [['paint', 0]], []],
  ],
  // Two pictures that show the same stand in the library alone.
  [
    [
      false,
      [
        ['crop', 1],
        ['deleteCanvas', 0],
        ['addCanvas', 0],
      ],
      [],
    ],
    [false, [['write', 0]], []],
    [
      true,
      [
        ['collect', 2],
        ['collect', 3],
        ['collect', 4],
      ],
      [],
    ],
  ],
  // A picture is taken out of the library and still lies on a card, and the canvas where it was made goes.
  [
    [
      false,
      [
        ['addCanvas', 0],
        ['fromLibrary', 0],
      ],
      [],
    ],
    [false, [['unlist', 0]], []],
    [false, [['deleteCanvas', 7]], []],
  ],
  // The copy of such a card comes after the card itself was thrown away.
  [
    [false, [['addCanvas', 0]], []],
    [
      false,
      [
        ['unlist', 0],
        ['fromLibrary', 0],
      ],
      [],
    ],
    [false, [['paint', 3]], []],
    [
      false,
      [
        ['duplicate', 15],
        ['trash', 0],
      ],
      [22],
    ],
  ],
];

it.each(minutes)(
  'two people find again what they have made, whatever becomes of their folders (minute %i)',
  {
    timeout: 300_000,
  },
  async () => {
    // What is damaged or away is told to the log each time.
    for (const level of ['warn', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {});
    const making: Step[] = ['write', 'import', 'say', 'think', 'rewrite', 'editOutside'];
    const step = fc.constantFrom(...(Object.keys(steps) as Step[]), ...making);
    const choices = fc.array(fc.tuple(step, fc.boolean(), fc.nat(20)), { maxLength: 40, size: 'max' });
    await fc.assert(fc.asyncProperty(choices, workTogether), {
      plugins: [fc.unbiased(), fc.interruptAfterTimeLimit(limitMs)],
      ...histories,
      examples: examples.map((example): [Choice[]] => [example]),
    });
  },
);

it.each(minutes)(
  'two people take turns in one folder, and one looks around while it is synchronised (minute %i)',
  { timeout: 300_000 },
  async () => {
    for (const level of ['warn', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {});
    const work = fc.array(fc.tuple(fc.constantFrom(...contentSteps), fc.nat(20)), { maxLength: 6, size: 'max' });
    const order = fc.array(fc.nat(50), { maxLength: 12, size: 'max' });
    const turns = fc.array(fc.tuple(fc.boolean(), work, order), { maxLength: 6, size: 'max' });
    await fc.assert(fc.asyncProperty(turns, takeTurns), {
      plugins: [fc.unbiased(), fc.interruptAfterTimeLimit(limitMs)],
      ...histories,
      examples: turnExamples.map((example): [SharedTurn[]] => [example]),
    });
  },
);
