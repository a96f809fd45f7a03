import type { RuntimeCommand } from '../../../shared/contracts/runtime-commands.js';
import type { InvokeCommand } from '../../app/replica/workspace-state.js';

/** Sends moves, group drops and resizes one after the other, in the order of the gestures that made them. */
export class GeometryQueue {
  private readonly invoke: InvokeCommand;
  private tail: Promise<void> = Promise.resolve();

  constructor(dependencies: { invoke: InvokeCommand }) {
    this.invoke = dependencies.invoke;
  }

  /** Resolves when all of them are answered. One that fails has told the user and does not hold up the next. */
  enqueue(commands: RuntimeCommand[]): Promise<void> {
    this.tail = this.tail.then(async () => {
      for (const command of commands) await this.invoke(command);
    });
    return this.tail;
  }

  /** What must not overtake a move waits for this: undo, redo, quick align and delete. */
  settled(): Promise<void> {
    return this.tail;
  }
}
