export const TOVIN_AGENT_DEFAULT_MODEL_ID = 'deepseek-v4-flash';

/** The models that a build knows without asking the gateway. */
export const TOVIN_AGENT_MODEL_OPTIONS: readonly Readonly<{ id: string; label: string }>[] = [
  { id: TOVIN_AGENT_DEFAULT_MODEL_ID, label: 'DeepSeek V4 Flash' },
  { id: 'deepseek-v4-pro', label: 'DeepSeek V4 Pro' },
  { id: 'gemini-3.5-flash', label: 'Gemini 3.5 Flash' },
  { id: 'kimi-k3', label: 'Kimi K3' },
  { id: 'glm-5.3', label: 'GLM 5.3' },
  { id: 'hy3', label: 'HY3' },
];

export function isTovinAgentModelId(value: unknown): boolean {
  return TOVIN_AGENT_MODEL_OPTIONS.some(({ id }) => id === value);
}

/** The known models; a current one that is not among them comes first, so that it can stay selected. */
export function tovinAgentModelOptions(currentModel?: string): { id: string; label: string }[] {
  const options = TOVIN_AGENT_MODEL_OPTIONS.map((option) => ({ ...option }));
  return !currentModel || isTovinAgentModelId(currentModel)
    ? options
    : [{ id: currentModel, label: currentModel }, ...options];
}

/** The requested model if the gateway offers it, else the configured one, the default, or whatever there is. */
export function resolveTovinAgentModel(
  requested: string | undefined,
  configured: string,
  available: readonly { id: string; protocol?: string }[] = [],
): string {
  const wishes = [requested?.trim() ?? '', configured.trim()] as const;
  const [first] = available;
  // Without a catalog nothing can be ruled out.
  if (!first || isStandIn(available, wishes[1])) return wishes[0] || wishes[1];
  const offered = [...wishes, TOVIN_AGENT_DEFAULT_MODEL_ID].find(
    (wish) => wish && available.some(({ id }) => id === wish),
  );
  return offered ?? (first.id || wishes[1]);
}

/**
 * Tells a list that stands in until the gateway has answered: it holds the configured model alone, without what only
 * the catalog tells of it.
 */
function isStandIn(available: readonly { id: string; protocol?: string }[], configured: string): boolean {
  return available.length === 1 && available[0]?.id === configured && available[0].protocol === undefined;
}
