/*
 * Shows the skills or the tools of the active session through one shared component, which picks
 * between the panel, a failure and a waiting text.
 */
import type { ReactNode } from 'react';
import { useLocale } from '../../app/locale/locale-provider.js';
import { useWorkspaceCapabilities } from '../../app/replica/use-workspace-capabilities.js';
import { CapabilityPanel, type CapabilityView } from '../capabilities/capability-panel.js';
import { useSettings } from './use-settings-replica.js';

export const SkillsList = () => <Capabilities view="skills" />;
export const ToolsList = () => <Capabilities view="tools" />;

/** What the agent can use in the project that is open. */
function Capabilities({ view }: { view: CapabilityView }): ReactNode {
  const { t } = useLocale();
  const { components, activeSessionId } = useSettings();
  const { capabilities, failure, read } = useWorkspaceCapabilities(activeSessionId, {
    failureKey: 'settings.error.capabilities',
    // An update may have brought other skills.
    reloadKey: components?.checkedAt,
  });
  // After a change of project the capabilities at hand may still be those of the former one; the
  // comparison keeps them off the screen.
  if (capabilities && capabilities.sessionId === activeSessionId) {
    return <CapabilityPanel view={view} capabilities={capabilities} onRefresh={read} />;
  }
  if (failure) return <p role="alert">{failure}</p>;
  // As long as the components are unknown, a missing session id proves nothing, so the text stays
  // at loading.
  const hasNoProject = components !== undefined && activeSessionId === undefined;
  return <p role="status">{t(hasNoProject ? 'settings.workspace.empty' : 'settings.workspace.loading')}</p>;
}
