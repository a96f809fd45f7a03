/**
 * A benchmark is a ratio, never a bare time: the subject runs beside its baseline in one process, several times in turn,
 * so that a slow or busy machine changes nothing.
 */
export interface Benchmark {
  name: string;
  /** The ratio that must hold: subject's time over baseline's, or with `atLeast` the reverse reading. */
  target: number;
  atLeast?: boolean;
  prepare?(): void | Promise<void>;
  /** Either side may answer a figure of its own, such as frames drawn; without one its time counts. */
  subject(): unknown;
  baseline(): unknown;
  dispose?(): void | Promise<void>;
}

export interface BenchmarkResult {
  name: string;
  ratio: number;
  target: number;
  holds: boolean;
}

const rounds = 7;

async function measure(side: () => unknown): Promise<number> {
  const start = performance.now();
  const figure = await side();
  return typeof figure === 'number' ? figure : performance.now() - start;
}

const median = (values: number[]): number => values.sort((a, b) => a - b)[values.length >> 1] ?? Number.NaN;

export async function runBenchmark(benchmark: Benchmark): Promise<BenchmarkResult> {
  await benchmark.prepare?.();
  try {
    const subject: number[] = [];
    const baseline: number[] = [];
    for (let round = 0; round <= rounds; round += 1) {
      const times = [await measure(() => benchmark.baseline()), await measure(() => benchmark.subject())] as const;
      if (round === 0) continue; // warms both sides up
      baseline.push(times[0]);
      subject.push(times[1]);
    }
    const ratio = Math.round((median(subject) / median(baseline)) * 1000) / 1000;
    const holds = benchmark.atLeast ? ratio >= benchmark.target : ratio <= benchmark.target;
    return { name: benchmark.name, ratio, target: benchmark.target, holds };
  } finally {
    await benchmark.dispose?.();
  }
}
