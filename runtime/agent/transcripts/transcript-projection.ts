import { isBranchEntry, type TranscriptEntry } from '../../../packages/agent-loop/index.js';
import type { AgentActivity } from '../../../shared/contracts/agent-execution.js';
import type { AppLocale } from '../../../shared/copy/locale.js';
import { endedActivity } from '../../../shared/replica/agent-activity.js';
import { inCreationOrder } from '../../../shared/replica/creation-order.js';
import { type ShownEntry, showEntry } from './shown-entry.js';

/** What pages show of a transcript, which is given entry by entry in the order of its file. */
export class TranscriptProjection {
  readonly #locale: AppLocale;
  readonly #entries = new Map<string, ShownEntry>();
  /** The last entry, with which the active branch ends. */
  #leafId: string | undefined;

  constructor(locale: AppLocale) {
    this.#locale = locale;
  }

  add(entry: TranscriptEntry): void {
    // Steering is shown once it is delivered as a message.
    if (!isBranchEntry(entry)) return;
    const shown = showEntry(entry, this.#locale);
    this.#entries.set(shown.id, shown);
    this.#leafId = shown.id;
  }

  /** The activities of the active branch, the oldest first. */
  activities(): AgentActivity[] {
    const activities = new Map<string, AgentActivity>();
    /** The calls of the turn that still lack their result. */
    let open: AgentActivity[] = [];
    for (const entry of this.#activeBranch()) {
      if (!entry.isToolResult) {
        // A turn begins when the tools of the last one have ended. One that was stopped leaves no result.
        for (const call of open) activities.set(call.id, endedActivity(call));
        open = entry.activities.filter(({ status }) => status === 'running');
      }
      for (const activity of entry.activities) {
        const call = entry.isToolResult && activities.get(activity.id);
        activities.set(activity.id, call ? { ...activity, ...startOf(call) } : activity);
        if (entry.isToolResult) open = open.filter(({ id }) => id !== activity.id);
      }
    }
    return inCreationOrder([...activities.values()]);
  }

  #activeBranch(): ShownEntry[] {
    const branch = new Set<ShownEntry>();
    let entry = this.#entries.get(this.#leafId ?? '');
    while (entry && !branch.has(entry)) {
      branch.add(entry);
      entry = this.#entries.get(entry.parentId ?? '');
    }
    return [...branch].reverse();
  }
}

function startOf({ input, createdAt }: AgentActivity): Pick<AgentActivity, 'input' | 'createdAt'> {
  return { ...(input !== undefined && { input }), createdAt };
}
