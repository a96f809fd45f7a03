import { type ReactNode, useState } from 'react';
import { AgentInlineApproval } from '../../agent/approvals/agent-inline-approval.js';
import { approvalCapabilityLabel, approvalPresentation } from '../../agent/approvals/approval-presentation.js';
import { AgentWorkspace } from '../../agent/panel/agent-workspace.js';
import { vevaviNodeReferences, vevaviSelectionReferences } from '../../agent/references/vevavi-references.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { shownConversation } from '../../vevavi/context/shown-conversation.js';
import { approvals, type ConversationState, conversationStates } from '../conversation-states.js';
import { previewSnapshot } from '../preview-workspace.js';

const nothing = () => {};
const settled = async () => {};
const quiet: ReadonlySet<string> = new Set();

function Panel({ name, state }: { name: string; state: ConversationState }): ReactNode {
  const { busy = false, powerBalanceAmount = 1280, ...session } = state;
  const [snapshot] = useState(() => {
    const preview = previewSnapshot();
    const empty = { messages: [], agentActivity: [], runs: [], status: 'ready' as const };
    return { ...preview, activeSession: { ...preview.activeSession!, ...empty, ...session, id: `session-${name}` } };
  });
  const conversation = shownConversation(snapshot)!;
  const { t } = useLocale();
  return (
    <div style={{ display: 'grid', height: 760, border: '1px solid var(--rule)' }}>
      <AgentWorkspace
        session={conversation}
        sessions={snapshot.sessions}
        providers={snapshot.providers}
        busy={busy}
        busySessionIds={quiet}
        unreadSessionIds={quiet}
        vevaviReferences={
          name === 'plan' ? vevaviSelectionReferences(conversation, ['morning', 'brief'], t) : undefined
        }
        vevaviMentions={vevaviNodeReferences(conversation, t)}
        agentDefinitionId="vevavi-agent"
        powerBalanceAmount={powerBalanceAmount}
        onSend={async () => true}
        onResume={settled}
        onCancel={settled}
        onApprovalRespond={settled}
        onApprovalModeChange={nothing}
        onModelChange={nothing}
        onOpenMembership={nothing}
        onCreateSession={nothing}
        onSelectSession={nothing}
      />
    </div>
  );
}

/** Every state of a conversation side by side, and each kind of question. */
export default function Conversations(): ReactNode {
  const { t, locale } = useLocale();
  const columns = { display: 'grid', gridTemplateColumns: 'repeat(auto-fill, 390px)', gap: 16 };
  return (
    <main style={{ display: 'grid', gap: 24, padding: 24 }}>
      <div style={columns}>
        {Object.entries(conversationStates).map(([name, state]) => (
          <Panel key={name} name={name} state={state} />
        ))}
      </div>
      <div style={{ ...columns, alignItems: 'start' }}>
        {approvals.map((approval) => (
          <AgentInlineApproval
            key={approval.id}
            {...approvalPresentation(approval, t)}
            contextLabel={approvalCapabilityLabel(approval.capability, locale)}
            input={approval.input}
            allowedDecisions={approval.allowedDecisions}
            disabled={false}
            onDecision={nothing}
          />
        ))}
      </div>
    </main>
  );
}
