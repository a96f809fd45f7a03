// Stands in for the Agent Runtime in tests: announces itself as one, and does what each request says.
import type { RuntimeProtocolReady } from '../../../shared/contracts/runtime-messages.js';

/** What a request of a test may carry in its `steps`, one after another. */
export type FakeRuntimeStep =
  | { post: object }
  | { answer: unknown }
  | { refuse: { failure?: object; error?: string } }
  | { print: string }
  /** Answers with every message of the host so far. */
  | 'answer-heard'
  | 'answer-arguments'
  | { exit: number };

export interface FakeRuntimeManners {
  announcement?: Partial<RuntimeProtocolReady> | 'none';
  /** Posted right after the announcement. */
  afterwards?: object;
  /** Ends before it has announced itself. */
  exitAtStart?: number;
  ignoresShutdown?: boolean;
}

const manners: FakeRuntimeManners = JSON.parse(process.env.FAKE_RUNTIME ?? '{}');
const args = process.argv.slice(2);
const heard: unknown[] = [];

function post(message: object): void {
  process.send?.(message);
}

function take(requestId: string, step: FakeRuntimeStep): void {
  if (step === 'answer-heard') post({ requestId, ok: true, data: heard });
  else if (step === 'answer-arguments') post({ requestId, ok: true, data: args });
  else if ('post' in step) post(step.post);
  else if ('answer' in step) post({ requestId, ok: true, data: step.answer });
  else if ('refuse' in step) post({ requestId, ok: false, ...step.refuse });
  else if ('print' in step) process.stdout.write(step.print);
  else process.exit(step.exit);
}

process.on('message', (message: { kind: string; requestId: string; query?: object; command?: object }) => {
  heard.push(message);
  if (message.kind === 'runtime.control.shutdown' && !manners.ignoresShutdown) process.exit(0);
  const { steps = [] } = { ...message.query, ...message.command } as { steps?: FakeRuntimeStep[] };
  for (const step of steps) take(message.requestId, step);
});
process.on('disconnect', () => process.exit());

if (manners.exitAtStart !== undefined) process.exit(manners.exitAtStart);
if (manners.announcement !== 'none') {
  post({
    type: 'runtime.protocol.ready',
    protocolVersion: 2,
    minimumHostProtocolVersion: 2,
    maximumHostProtocolVersion: 2,
    runtimeVersion: args[12],
    sessionNonce: args[11],
    capabilities: ['bootstrap-snapshot.v1', 'command-result.v1', 'feature-delta.v1', 'graceful-shutdown.v1'],
    ...manners.announcement,
  });
}
if (manners.afterwards) post(manners.afterwards);
