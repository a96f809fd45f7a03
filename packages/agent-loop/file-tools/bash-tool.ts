import { type Static, Type } from '@sinclair/typebox';
import { type AgentTool, textResult } from '../agent-tool.js';
import { characterStart, standardOutputBytes } from './truncate-head.js';

/** Runs a command. `timeout` is in seconds. */
export interface BashOperations {
  exec(
    command: string,
    cwd: string,
    options: { timeout?: number; signal?: AbortSignal; onData(data: Uint8Array): void },
  ): Promise<{ exitCode: number }>;
}

const updateIntervalMs = 200;

const parameters = Type.Object({
  command: Type.String({ minLength: 1, description: 'Command to run' }),
  timeout: Type.Optional(Type.Number({ exclusiveMinimum: 0, description: 'Seconds that it may take' })),
});

/** There is no way to run commands of its own: whoever offers a shell also decides what confines it. */
export function createBashToolDefinition(cwd: string, options: { operations: BashOperations }): AgentTool {
  return {
    name: 'bash',
    label: 'bash',
    description: 'Run a shell command in the working folder. Long output keeps its end.',
    promptSnippet: 'Run shell commands',
    // Commands of one turn often build on each other.
    executionMode: 'sequential',
    parameters,
    async execute(_toolCallId, args, signal, onUpdate) {
      const { command, timeout } = args as Static<typeof parameters>;
      const output = new OutputTail();
      let shownAt = 0;
      const onData = (data: Uint8Array) => {
        output.push(data);
        if (!onUpdate || Date.now() - shownAt < updateIntervalMs) return;
        shownAt = Date.now();
        onUpdate(textResult(output.text()));
      };
      const limits = { ...(timeout === undefined ? {} : { timeout }), ...(signal ? { signal } : {}) };
      const { exitCode } = await options.operations.exec(command, cwd, { ...limits, onData });
      const text = output.text() || '(no output)';
      if (exitCode !== 0) throw new Error(`${text}\n\nThe command ended with exit code ${exitCode}`);
      return textResult(text);
    },
  };
}

/** Keeps the end of a command's output, which tells how it went, however much the command writes. */
class OutputTail {
  #chunks: Uint8Array[] = [];
  #keptBytes = 0;
  #droppedBytes = 0;

  push(data: Uint8Array): void {
    this.#chunks.push(data.slice());
    this.#keptBytes += data.length;
    // Joined only now and then, so that many small pieces cost no more than a few large ones.
    if (this.#keptBytes > 4 * standardOutputBytes) this.#shorten();
  }

  text(): string {
    this.#shorten();
    const text = Buffer.concat(this.#chunks).toString().trimEnd();
    return this.#droppedBytes > 0 ? `[${this.#droppedBytes} bytes before this are left out]\n${text}` : text;
  }

  #shorten(): void {
    const all = Buffer.concat(this.#chunks);
    const start = all.length > standardOutputBytes ? characterStart(all, all.length - standardOutputBytes) : 0;
    this.#chunks = [all.subarray(start)];
    this.#keptBytes = all.length - start;
    this.#droppedBytes += start;
  }
}
