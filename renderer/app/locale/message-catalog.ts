import { type AgentToolName, agentTools } from '../../../shared/agents/agent-tools.js';
import { approvalMessages } from '../../agent/approvals/approval-messages.js';
import { composerMessages } from '../../agent/composer/composer-messages.js';
import { footerMessages } from '../../agent/composer-footer/footer-messages.js';
import { agentMessages } from '../../agent/panel/agent-messages.js';
import { skillMessages } from '../../agent/skills/skill-messages.js';
import { timelineMessages } from '../../agent/timeline/timeline-messages.js';
import { authMessages } from '../../screens/auth/auth-messages.js';
import { capabilityMessages } from '../../screens/capabilities/capability-messages.js';
import { featuredMessages } from '../../screens/featured/featured-messages.js';
import { materialMessages } from '../../screens/material-library/material-messages.js';
import { projectMessages } from '../../screens/projects/project-messages.js';
import { settingsMessages } from '../../screens/settings/settings-messages.js';
import { upgradeMessages } from '../../screens/upgrade/upgrade-messages.js';
import { artifactMessages } from '../../vevavi/artifact/artifact-messages.js';
import { dialogMessages } from '../../vevavi/dialogs/dialog-messages.js';
import { directGenerationMessages } from '../../vevavi/direct-generation/direct-generation-messages.js';
import { musicMessages } from '../../vevavi/music/music-messages.js';
import { navigationMessages } from '../../vevavi/navigation/navigation-messages.js';
import { nodeMessages } from '../../vevavi/node/node-messages.js';
import { nodeToolMessages } from '../../vevavi/node-tools/node-tool-messages.js';
import { sidebarMessages } from '../../vevavi/sidebar/sidebar-messages.js';
import { appMessages } from '../../vevavi/window/app-messages.js';
import { vevaviMessages } from '../../vevavi/workspace/vevavi-messages.js';
import { errorMessages } from '../errors/error-messages.js';
import { feedbackMessages } from '../feedback/feedback-messages.js';
import { uiMessages } from '../ui/ui-messages.js';
import { commonMessages } from './common-messages.js';
import type { MessageFamily } from './message-family.js';

/** What the agent does with a tool stands with the tool. */
const stepMessages = Object.fromEntries(
  Object.entries(agentTools).map(([name, { step }]) => [`agent.step.${name}`, step]),
) as Readonly<Record<`agent.step.${AgentToolName}`, MessageFamily[string]>>;

/** Every messages file of the pages, each written by the room that shows its texts. */
const families = [
  approvalMessages,
  composerMessages,
  footerMessages,
  agentMessages,
  skillMessages,
  timelineMessages,
  stepMessages,
  errorMessages,
  feedbackMessages,
  commonMessages,
  uiMessages,
  authMessages,
  capabilityMessages,
  featuredMessages,
  materialMessages,
  projectMessages,
  settingsMessages,
  upgradeMessages,
  artifactMessages,
  dialogMessages,
  directGenerationMessages,
  musicMessages,
  navigationMessages,
  nodeToolMessages,
  nodeMessages,
  sidebarMessages,
  appMessages,
  vevaviMessages,
] as const;

type KeyOf<Family> = Family extends unknown ? keyof Family : never;
export type MessageKey = KeyOf<(typeof families)[number]>;

/** Every window waits for this table, and spreading so many families into an object would take twenty times as long. */
export const messages: MessageFamily = Object.assign({}, ...families);

/** The event of a window in development whose texts have been edited. */
export const textsEdited = 'texts-edited';

// Takes edited texts into the table that all modules hold. Otherwise the whole window would be loaded again.
if (import.meta.hot) {
  const { data } = import.meta.hot;
  data.messages ??= messages;
  import.meta.hot.accept((edited) => {
    Object.assign(data.messages, edited?.messages);
    window.dispatchEvent(new Event(textsEdited));
  });
}
