import { currentRuntimeProtocolVersion } from '../../shared/compatibility/data-format-versions.js';
import type { Market } from '../../shared/contracts/foundation.js';
import { type LaunchArgumentName, launchArgumentNames } from '../../shared/contracts/runtime-launch.js';
import { skillMediaBaseUrls } from '../../shared/contracts/skill-media-base-urls.js';
import type { AppLocale } from '../../shared/copy/locale.js';

/** What the host tells this process at its start. */
export interface RuntimeLaunchArguments {
  databasePath: string;
  /** The folder of the application's own files. */
  repoRoot: string;
  artifactRoot: string;
  /** Transcripts of conversations. */
  agentDataRoot: string;
  scratchRoot: string;
  managedProjectsRoot: string;
  hostExecutablePath: string;
  /** The host's upgrade of the data, and the schema versions between which it goes. */
  migrationRunId: string;
  migrationSourceWorkspaceVersion: number;
  migrationTargetWorkspaceVersion: number;
  hostProtocolVersion: number;
  /** Drawn for this start; the host waits for it in the announcement. */
  runtimeSessionNonce: string;
  runtimeVersion: string;
  runtimeMarket: Market;
  /** The product's, for finding skills. What the user reads is in the locale that the workspace stores. */
  runtimeLocale: AppLocale;
  runtimeSkillMediaBaseUrl: string;
  /** Where the user gets more power or another plan. */
  membershipPageUrl?: string;
}

/** The market and what follows it have a default. */
const requiredCount = launchArgumentNames.indexOf('runtimeMarket');

/** Tells the rest of the process by `AMBREL_MARKET` for which market it works. */
export function parseRuntimeLaunchArguments(values: readonly string[], env: NodeJS.ProcessEnv): RuntimeLaunchArguments {
  const isComplete = values.length >= requiredCount && values.slice(0, requiredCount).every(Boolean);
  if (!isComplete) throw new Error('Agent Runtime startup arguments are missing');
  const texts = Object.fromEntries(launchArgumentNames.map((name, position) => [name, values[position]]));
  const given = texts as Record<LaunchArgumentName, string>;
  const runtimeMarket = given.runtimeMarket === 'cn' ? 'cn' : 'global';
  env.AMBREL_MARKET = runtimeMarket;
  return checked({
    ...given,
    migrationSourceWorkspaceVersion: Number(given.migrationSourceWorkspaceVersion),
    migrationTargetWorkspaceVersion: Number(given.migrationTargetWorkspaceVersion),
    hostProtocolVersion: Number(given.hostProtocolVersion),
    runtimeMarket,
    runtimeLocale: given.runtimeLocale === 'zh-CN' ? 'zh-CN' : 'en-US',
    runtimeSkillMediaBaseUrl: (given.runtimeSkillMediaBaseUrl ?? skillMediaBaseUrls[runtimeMarket]).replace(/\/$/, ''),
    membershipPageUrl: given.membershipPageUrl || undefined,
  });
}

function checked(launch: RuntimeLaunchArguments): RuntimeLaunchArguments {
  if (!isNameUpTo(128, launch.migrationRunId)) throw new Error('Agent Runtime migration run identity is invalid');
  const { migrationSourceWorkspaceVersion: source, migrationTargetWorkspaceVersion: target } = launch;
  if (![source, target].every(Number.isSafeInteger) || source < 1 || target < source) {
    throw new Error('Agent Runtime Workspace migration version vector is invalid');
  }
  const isOurHost =
    launch.hostProtocolVersion === currentRuntimeProtocolVersion &&
    /^[\da-f-]{36}$/i.test(launch.runtimeSessionNonce) &&
    isNameUpTo(120, launch.runtimeVersion);
  if (!isOurHost) throw new Error('Agent Runtime Host protocol identity is invalid');
  if (!launch.runtimeSkillMediaBaseUrl.startsWith('https://')) throw new Error('Skill media base URL must use HTTPS');
  return launch;
}

const isNameUpTo = (length: number, value: string): boolean => value.trim() !== '' && value.length <= length;
