import type { Benchmark } from './benchmark.js';
import { runBenchmark } from './benchmark.js';

// One process for each benchmark: its file is the only argument.
const [file] = process.argv.slice(2);
const { default: benchmark } = (await import(file ?? '')) as { default: Benchmark };
console.log(JSON.stringify(await runBenchmark(benchmark)));
process.exit(0);
