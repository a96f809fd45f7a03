/*
 * Shows the agent workspace once for each sample conversation state, followed by the inline
 * approval for each sample question. Every panel gets its own replica and view through `InWindow`,
 * so the panels do not share a session. The decisions on the approvals lead nowhere.
 */
import { type ReactNode, useState } from 'react';
import { AgentInlineApproval } from '../../agent/approvals/agent-inline-approval.js';
import { approvalCapabilityLabel, approvalPresentation } from '../../agent/approvals/approval-presentation.js';
import { AgentWorkspace } from '../../agent/panel/agent-workspace.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { approvals, type ConversationState, conversationStates } from '../conversation-states.js';
import { sampleAuth } from '../fake-ambrel-desktop.js';
import { HeldReplica, heldView, InWindow } from '../in-window.js';
import { previewSnapshot } from '../preview-workspace.js';

const nothing = () => {};

function Panel({ name, state }: { name: string; state: ConversationState }): ReactNode {
  // `busy` and the balance are not session fields, so they are split off; the rest overrides the
  // session.
  const { busy = false, powerBalanceAmount = 1280, ...session } = state;
  // The initializer runs once per panel, so a new render keeps the same replica and whatever state
  // it holds.
  const [replica] = useState(() => {
    const preview = previewSnapshot();
    const empty = { messages: [], agentActivity: [], runs: [], status: 'ready' as const };
    const id = `session-${name}`;
    // The order matters: preview session, then emptied lists, then the state of this panel.
    // Without `empty`, messages and runs of the preview would show through in states that do not
    // set them. The id comes last so that it matches the one in `busySessionIds`.
    const snapshot = { ...preview, activeSession: { ...preview.activeSession!, ...empty, ...session, id } };
    return new HeldReplica(snapshot, {
      busySessionIds: new Set(busy ? [id] : []),
      authSnapshot: { ...sampleAuth, account: { ...sampleAuth.account!, powerBalanceAmount } },
    });
  });
  // Only the state named `plan` starts with cards selected.
  const [view] = useState(() => heldView({ selectedNodeIds: name === 'plan' ? ['morning', 'brief'] : [] }));
  return (
    <div style={{ display: 'grid', height: 760, border: '1px solid var(--rule)' }}>
      <InWindow replica={replica} view={view}>
        <AgentWorkspace />
      </InWindow>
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
            contextLabel={approvalCapabilityLabel(approval, locale)}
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
