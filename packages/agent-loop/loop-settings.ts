import { readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';

export interface LoopSettingsOverrides {
  /** Repeating a failed model call, announced by events. */
  retry?: { enabled?: boolean; maxRetries?: number; baseDelayMs?: number };
  /** `maxRetries`: repetitions that nobody is told of, before the announced ones. */
  provider?: { timeoutMs?: number; maxRetries?: number; maxRetryDelayMs?: number };
  compaction?: { enabled?: boolean; reserveTokens?: number; keepRecentTokens?: number };
}

type LoopSettingsValues = {
  [Group in keyof LoopSettingsOverrides]-?: Required<NonNullable<LoopSettingsOverrides[Group]>>;
};

const longestFile = 100_000;
const defaults: LoopSettingsValues = {
  retry: { enabled: false, maxRetries: 2, baseDelayMs: 1_500 },
  provider: { timeoutMs: 120_000, maxRetries: 0, maxRetryDelayMs: 15_000 },
  compaction: { enabled: true, reserveTokens: 16_384, keepRecentTokens: 20_000 },
};

/**
 * The settings of a session. `settings.json` in the agent folder holds the user's own, `.pi/settings.json` in a trusted
 * project those of the project; nothing is ever written to either.
 */
export class LoopSettings {
  readonly projectTrusted: boolean;
  #values: LoopSettingsValues;

  constructor(options: { cwd: string; agentDir: string; projectTrusted: boolean }) {
    this.projectTrusted = options.projectTrusted;
    const files = [join(options.agentDir, 'settings.json')];
    if (options.projectTrusted) files.push(join(options.cwd, '.pi', 'settings.json'));
    this.#values = files.map(readSettingsFile).reduce<LoopSettingsValues>(merge, defaults);
  }

  get retry(): LoopSettingsValues['retry'] {
    return this.#values.retry;
  }

  get provider(): LoopSettingsValues['provider'] {
    return this.#values.provider;
  }

  get compaction(): LoopSettingsValues['compaction'] {
    return this.#values.compaction;
  }

  /** Changes the settings in memory only. */
  applyOverrides(overrides: LoopSettingsOverrides): void {
    this.#values = merge(this.#values, overrides);
  }
}

/** No file, or one that is no JSON, sets nothing: a slip in it must not keep the user from the conversation. */
function readSettingsFile(path: string): unknown {
  try {
    // A project can hold a link to a device, which never ends, and files of any size.
    const status = statSync(path);
    return status.isFile() && status.size <= longestFile ? JSON.parse(readFileSync(path, 'utf8')) : undefined;
  } catch {
    return undefined;
  }
}

/** Takes the values that are known and have the right type; a file may serve other programs too. */
function merge(base: LoopSettingsValues, changes: unknown): LoopSettingsValues {
  const mergeGroup = <Group extends object>(values: Group, group: keyof LoopSettingsValues): Group => {
    const given = member(changes, group);
    const taken = Object.entries(values).map(([name, value]) => {
      const other = member(given, name);
      return [name, isSameKind(other, value) ? other : value];
    });
    return Object.fromEntries(taken) as Group;
  };
  return {
    retry: mergeGroup(base.retry, 'retry'),
    provider: mergeGroup(base.provider, 'provider'),
    compaction: mergeGroup(base.compaction, 'compaction'),
  };
}

const member = (value: unknown, name: string): unknown =>
  typeof value === 'object' && value !== null ? (value as Record<string, unknown>)[name] : undefined;

const isSameKind = (value: unknown, example: unknown): boolean =>
  typeof value === typeof example && (typeof value !== 'number' || (Number.isFinite(value) && value >= 0));
