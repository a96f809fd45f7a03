import type { ChildProcess } from 'node:child_process';
import type { SandboxCommandResult, SandboxRunnerRequest } from './sandbox-runner.js';

export interface SandboxProcess
  extends Pick<
    SandboxRunnerRequest,
    | 'timeoutMs'
    | 'outlastsDownloads'
    | 'proxiedBytes'
    | 'laterEnvironment'
    | 'maxOutputBytes'
    | 'keepsEndOfOutput'
    | 'signal'
    | 'onOutput'
  > {
  start(): ChildProcess;
  /** Ends the process with everything that it has started. Asked twice: first politely, then for good. */
  end(child: ChildProcess, signal: 'SIGTERM' | 'SIGKILL'): void;
}

const graceMs = 1_000;

/** Follows a process to its end, which comes in any case: by itself, or for one of three reasons. */
export function captureSandboxProcess(run: SandboxProcess): Promise<SandboxCommandResult> {
  let child: ChildProcess;
  try {
    child = run.start();
  } catch (error) {
    return Promise.resolve({ exitCode: null, output: '', spawnError: error as Error });
  }
  return new Promise((resolve) => {
    const { timeoutMs, laterEnvironment, maxOutputBytes, keepsEndOfOutput, signal, onOutput } = run;
    let output = '';
    let bytesLeft = maxOutputBytes;
    let terminationReason: SandboxCommandResult['terminationReason'];
    let timeout: NodeJS.Timeout | undefined;
    let killing: NodeJS.Timeout | undefined;
    let isSettled = false;
    let isOutputShortened = false;

    const stop = (reason: typeof terminationReason) => {
      if (terminationReason) return;
      terminationReason = reason;
      run.end(child, 'SIGTERM');
      killing = setTimeout(() => {
        run.end(child, 'SIGKILL');
        // Somebody who has left the process group may still hold them.
        for (const pipe of [child.stdout, child.stderr]) pipe?.destroy();
      }, graceMs).unref();
    };
    const shorten = () => {
      const end = endWithin(output, maxOutputBytes);
      isOutputShortened ||= end !== output;
      output = end;
    };
    const cancel = () => stop('cancelled');
    const startClock = () => {
      if (isSettled) return;
      const bytes = run.proxiedBytes?.();
      timeout = setTimeout(() => {
        if (run.outlastsDownloads && run.proxiedBytes?.() !== bytes) startClock();
        else stop('timed_out');
      }, timeoutMs).unref();
    };
    if (laterEnvironment) laterEnvironment.then(startClock, () => stop('cancelled'));
    else startClock();

    for (const pipe of [child.stdout!, child.stderr!]) {
      const decoder = new TextDecoder();
      pipe.on('data', (chunk: Buffer) => {
        if (keepsEndOfOutput) {
          output += decoder.decode(chunk, { stream: true });
          // Only now and then, because many small chunks may come.
          if (output.length > 2 * maxOutputBytes) shorten();
          onOutput?.(output);
          return;
        }
        output += decoder.decode(chunk.subarray(0, bytesLeft), { stream: true });
        const exceeds = chunk.length > bytesLeft;
        bytesLeft = Math.max(0, bytesLeft - chunk.length);
        onOutput?.(output);
        if (exceeds) stop('output_limit');
      });
      // Windows may report a broken pipe here alone, and one failed command must not end the runtime.
      pipe.on('error', (error) => child.emit('error', error));
    }
    const settle = (end: Pick<SandboxCommandResult, 'exitCode' | 'exitSignal' | 'spawnError'>) => {
      if (isSettled) return;
      isSettled = true;
      clearTimeout(timeout);
      clearTimeout(killing);
      signal?.removeEventListener('abort', cancel);
      // What it has started may have outlived it.
      if (terminationReason || end.spawnError) run.end(child, 'SIGKILL');
      if (keepsEndOfOutput) shorten();
      resolve({
        ...end,
        output,
        ...(isOutputShortened && { isOutputShortened }),
        ...(terminationReason && { terminationReason }),
      });
    };
    child.on('error', (spawnError) => settle({ exitCode: null, spawnError }));
    child.on('close', (exitCode, exitSignal) => settle({ exitCode, ...(exitSignal && { exitSignal }) }));
    signal?.addEventListener('abort', cancel, { once: true });
    if (signal?.aborted) cancel();
  });
}

function endWithin(text: string, maxBytes: number): string {
  if (Buffer.byteLength(text) <= maxBytes) return text;
  const end = Buffer.from(text).subarray(-maxBytes);
  // Not in the middle of a letter, whose further bytes all begin with the bits 10.
  const start = end.findIndex((byte) => (byte & 0xc0) !== 0x80);
  return end.subarray(start).toString();
}

/** Ends a child that leads a group of its own, and that group. */
export function killProcessGroup(child: ChildProcess, signal: 'SIGTERM' | 'SIGKILL'): void {
  try {
    if (child.pid !== undefined) process.kill(-child.pid, signal);
  } catch {
    child.kill(signal); // the group is gone, or not there yet
  }
}
