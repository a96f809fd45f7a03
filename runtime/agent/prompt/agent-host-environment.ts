/*
 * Describes the machine and the workspace to the model as a block of tagged lines.
 * `collectAgentHostEnvironment` gathers the facts into a plain object, and
 * `renderAgentEnvironmentContext` turns that into text without looking at the machine again.
 * `buildAgentEnvironmentContext` does both in one go. Clock, time zone and architecture can be
 * passed in, which makes the result repeatable.
 */
import type {
  HostRuntimes,
  ProjectShellRuntime,
  SandboxRuntimeCapability,
} from '../../infrastructure/process/host-runtimes.js';
import { escapeElement } from './prompt-markup.js';

/** What the agent must know of the machine. */
export interface AgentHostEnvironment {
  operatingSystem: string;
  platform: string;
  architecture: string;
  cwd: string;
  workspaceKind: 'project_folder' | 'session_workspace';
  /**
   * Derived from the same flag as `workspaceKind`, so the two must agree in an object that is
   * built by hand.
   */
  projectFolderBound: boolean;
  /** The date where the user is, as YYYY-MM-DD. */
  currentDate: string;
  timezone: string;
  /** The language in which the user reads the application. */
  interfaceLanguage?: string;
  shell: ProjectShellRuntime;
  sandbox: SandboxRuntimeCapability;
  networkAccess: 'public_by_default_local_requires_approval';
  homeSemantics: 'isolated_session_home';
}

export interface HostEnvironmentOptions {
  /** Looked at anew each time: a shell may have been installed meanwhile. */
  hostRuntimes: HostRuntimes;
  services?: { getAppLocale(): string };
  timezone?: string;
  now?: Date;
  architecture?: string;
}

/**
 * A platform that is not listed here is shown under its raw name.
 */
const operatingSystems: Readonly<Record<string, string>> = { darwin: 'macOS', win32: 'Windows', linux: 'Linux' };

export function collectAgentHostEnvironment(
  cwd: string,
  projectFolderBound: boolean,
  { hostRuntimes, services, now = new Date(), architecture = process.arch, ...options }: HostEnvironmentOptions,
): AgentHostEnvironment {
  const { platform } = hostRuntimes;
  // `||` lets an empty name fall through to the zone of the system, and then to UTC.
  const timezone = options.timezone || Intl.DateTimeFormat().resolvedOptions().timeZone || 'UTC';
  return {
    operatingSystem: operatingSystems[platform] ?? platform,
    platform,
    architecture,
    cwd,
    workspaceKind: projectFolderBound ? 'project_folder' : 'session_workspace',
    projectFolderBound,
    currentDate: dateInTimezone(now, timezone),
    timezone,
    ...(services && { interfaceLanguage: services.getAppLocale() }),
    shell: hostRuntimes.shell(),
    sandbox: hostRuntimes.sandbox(),
    networkAccess: 'public_by_default_local_requires_approval',
    homeSemantics: 'isolated_session_home',
  };
}

export function renderAgentEnvironmentContext(environment: AgentHostEnvironment): string {
  const { shell, sandbox } = environment;
  // The keys become the tags and their order the order of the lines. `interface_language` is left
  // out altogether when no language is known.
  const members = {
    operating_system: escapeElement(environment.operatingSystem),
    platform: escapeElement(environment.platform),
    architecture: escapeElement(environment.architecture),
    shell: escapeElement(shell.shell),
    shell_language: shell.commandLanguage,
    shell_available: shell.available,
    cwd: escapeElement(environment.cwd),
    workspace_kind: environment.workspaceKind,
    project_folder_bound: environment.projectFolderBound,
    current_date: environment.currentDate,
    timezone: escapeElement(environment.timezone),
    ...(environment.interfaceLanguage && { interface_language: environment.interfaceLanguage }),
    sandbox: sandboxScope(environment),
    sandbox_backend: sandbox.sandboxBackend,
    network_access: environment.networkAccess,
    home_semantics: environment.homeSemantics,
  };
  const lines = Object.entries(members).map(([tag, value]) => `  <${tag}>${value}</${tag}>`);
  return ['<environment_context>', ...lines, '</environment_context>'].join('\n');
}

export function buildAgentEnvironmentContext(
  cwd: string,
  projectFolderBound: boolean,
  options: HostEnvironmentOptions,
): string {
  return renderAgentEnvironmentContext(collectAgentHostEnvironment(cwd, projectFolderBound, options));
}

export function dateInTimezone(date: Date, timeZone: string): string {
  // The locale is fixed so that digits and calendar do not depend on the system; only the zone
  // moves the day. 02:00 UTC on 1 January 2024 gives `2023-12-31` for `America/New_York`. An
  // unknown zone throws a `RangeError`.
  const format = new Intl.DateTimeFormat('en-US', { timeZone, year: 'numeric', month: '2-digit', day: '2-digit' });
  // Picking the parts by type makes the month-first order of the locale irrelevant.
  const parts = new Map(format.formatToParts(date).map(({ type, value }) => [type, value]));
  return `${parts.get('year')}-${parts.get('month')}-${parts.get('day')}`;
}

function sandboxScope({ shell, sandbox }: AgentHostEnvironment): string {
  // An available shell decides alone; the sandbox counts only without one.
  if (shell.available) return 'project_scoped';
  return sandbox.available ? 'structured_tools_sandboxed' : 'structured_tools_only';
}
