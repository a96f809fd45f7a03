/** What the host tells the runtime at its start: one text for each of these, in this order. */
export const launchArgumentNames = [
  'databasePath',
  'repoRoot',
  'artifactRoot',
  'agentDataRoot',
  'scratchRoot',
  'managedProjectsRoot',
  'hostExecutablePath',
  'migrationRunId',
  'migrationSourceWorkspaceVersion',
  'migrationTargetWorkspaceVersion',
  'hostProtocolVersion',
  'runtimeSessionNonce',
  'runtimeVersion',
  'runtimeMarket',
  'runtimeLocale',
  'runtimeSkillMediaBaseUrl',
  'membershipPageUrl',
] as const;

export type LaunchArgumentName = (typeof launchArgumentNames)[number];
