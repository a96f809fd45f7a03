/*
 * Draws either the skills or the tools of a workspace, as `view` says. The data comes in as props
 * and is not kept here: while a shell command runs, a timer asks the owner to refresh, and new
 * props redraw the list. Skills take their words from the copy helper of the featured screen.
 * Tools are grouped by a category worked out from their capability string.
 */
import './capabilities.css';
import { type ReactNode, useEffect, useEffectEvent } from 'react';
import { agentToolFacts } from '../../../shared/agents/agent-tools.js';
import type { WorkspaceCapabilities } from '../../../shared/contracts/workspace.js';
import type { AppLocale } from '../../../shared/copy/locale.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { featuredSkillCopy } from '../featured/featured-skill-copy.js';

export type CapabilityView = 'skills' | 'tools';

/**
 * Milliseconds between two refreshes while a command runs.
 */
const followingMs = 800;

/** The skills or the tools of the agent, with where they come from and what they do. */
export function CapabilityPanel({
  view,
  capabilities: { shell, skills, tools },
  onRefresh,
}: {
  view: CapabilityView;
  capabilities: WorkspaceCapabilities;
  onRefresh(): void;
}): ReactNode {
  const { t } = useLocale();
  // The effect event calls the latest `onRefresh` without being a dependency, so an owner that
  // passes a new function on each render does not restart the interval.
  const refresh = useEffectEvent(onRefresh);
  const isCommandRunning = shell.activeRunId !== undefined;
  useEffect(() => {
    // The effect depends on the boolean and not on the run id, so going straight from one run to
    // another keeps the timer. The first refresh comes after 800 ms, not at once.
    if (!isCommandRunning) return;
    const timer = setInterval(() => refresh(), followingMs);
    return () => clearInterval(timer);
  }, [isCommandRunning]);
  return (
    <section className="capabilities" aria-label={t('capability.label')}>
      {view === 'skills' ? <CapabilitySkillsList skills={skills} /> : <CapabilityToolsList tools={tools} />}
    </section>
  );
}

function CapabilitySkillsList({ skills }: Pick<WorkspaceCapabilities, 'skills'>): ReactNode {
  const { t, locale } = useLocale();
  if (skills.length === 0) return <p>{t('capability.skills.empty')}</p>;
  return skills.map((skill) => {
    // The helper reads `title`, so the display name is passed under that key. A name for the
    // locale still wins over it.
    const { title, description } = featuredSkillCopy({ ...skill, title: skill.displayName }, locale);
    return (
      <div key={skill.id} className="capability">
        <strong>{title}</strong>
        <span>{t(`capability.skills.source.${skill.source}`)}</span>
        <p>{description}</p>
        <code>/skill:{skill.name}</code>
      </div>
    );
  });
}

/** The groups come in the order of their first tools. */
function CapabilityToolsList({ tools }: Pick<WorkspaceCapabilities, 'tools'>): ReactNode {
  const { t, locale } = useLocale();
  // A Set drops repeats and keeps insertion order: tools of the categories web, agent, web give
  // the groups web, agent.
  const categories = new Set(tools.map(toolCategory));
  return [...categories].map((category) => (
    <section key={category}>
      <h3>{t(`capability.tools.category.${category}`)}</h3>
      {tools
        .filter((tool) => toolCategory(tool) === category)
        .map((tool) => (
          <div key={tool.capability} className={tool.enabled ? 'capability' : 'capability is-off'}>
            <strong>{tool.name}</strong>
            <span>{t(tool.enabled ? 'capability.tools.enabled' : 'capability.tools.disabled')}</span>
            <p>{toolDescription(tool, locale)}</p>
            <span>
              <code>{tool.capability}</code> · {tool.provider}
            </span>
            {tool.unavailableReason && <p className="note">{tool.unavailableReason}</p>}
          </div>
        ))}
    </section>
  ));
}

type Tool = WorkspaceCapabilities['tools'][number];

function toolCategory({ capability }: Tool): 'agent' | 'vevavi' | 'web' {
  // An exact match, tested first, since the pattern below would put this capability under
  // `vevavi`.
  if (capability === 'ambrel.browser') return 'web';
  return /^(?:agent\.|system\.shell\.|skill\.script\.execute$)/.test(capability) ? 'agent' : 'vevavi';
}

/** What the tool does, in the user's language where it is known here. */
function toolDescription({ name, description }: Tool, locale: AppLocale): string {
  return agentToolFacts(name)?.settings?.texts[locale === 'zh-CN' ? 0 : 1] ?? description;
}
