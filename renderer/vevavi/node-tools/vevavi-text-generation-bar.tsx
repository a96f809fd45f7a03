/*
 * Draws the prompt form with which the agent is asked for a card's text, then the progress and any
 * answer in words. Prompt and model live in a card entry under the key of the node, which ToolBar
 * gets as well. A submit first reports through onEntered, then calls onGenerate, and clears the
 * entry once that succeeds. After a completed run, AnswerInWords looks in the session's activity
 * for something to show below the form.
 */
import { type ReactNode, useState } from 'react';
import type { AgentRun } from '../../../shared/contracts/agent-execution.js';
import type { VevaviNode } from '../../../shared/contracts/vevavi.js';
import { MessageResponse } from '../../agent/timeline/message-response.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { useActiveSession } from '../../app/replica/use-workspace.js';
import type { TextGenerationBarInput } from '../context/node-bar-inputs.js';
import { PaidRunProgress } from '../direct-generation/paid-run.js';
import { textKey } from '../direct-generation/prompt-steps.js';
import { References } from '../direct-generation/reference-chips.js';
import type { TextRequest } from '../direct-generation/store-entries.js';
import { useCardEntry } from '../direct-generation/use-card-entry.js';
import { useIsWriting } from '../direct-generation/use-is-writing.js';
import { useLeaving } from '../direct-generation/use-leaving.js';
import { wasFilledSince } from '../rules/node-content.js';
import { initialTextModel, initialTextPrompt } from './text-prompt.js';
import { Choice, PaidSubmit, ToolBar } from './tool-bar.js';

/** Has the agent write a text card. */
export function VevaviTextGenerationBar(props: TextGenerationBarInput): ReactNode {
  const { node, models, busy, onGenerate, onDismiss } = props;
  const { t } = useLocale();
  // Covers the time from the submit until onGenerate has answered, whether or not busy is set yet.
  const [sending, setSending] = useState(false);
  const entry = useCardEntry<TextRequest>(textKey(node.id), {
    prompt: initialTextPrompt(node, props.historicalPrompt),
    modelId: initialTextModel(props),
  });
  const { prompt, modelId } = entry.values;
  const isWriting = useIsWriting(node.id);
  // These handlers are spread on the text area, so leaving it reports the entry to the parent.
  const leaving = useLeaving(() => void props.onEntered());
  // While someone is writing at this card, busy alone does not replace the form, so the text area
  // stays in place; the submit is disabled meanwhile. An order sent from here shows its progress
  // in either case.
  if (sending || (busy && !isWriting)) {
    const { run } = props;
    // With the run of the conversation, all else that it does would end.
    const onStop = run?.vevaviNodeId ? props.onStop : undefined;
    const text = props.waitsForAgent ? t('node.waitsForAgent') : undefined;
    return (
      <PaidRunProgress label={t('node.draftKind.text')} text={text} run={run} onStop={onStop} onDismiss={onDismiss} />
    );
  }
  return (
    <>
      <ToolBar
        entryKey={textKey(node.id)}
        label={`${t('directGeneration.label')} · ${t('node.draftKind.text')}`}
        references={<References {...props} />}
        choice={
          <Choice
            place="foot"
            label="directGeneration.modelPicker"
            value={modelId}
            options={models.map(({ id, label }) => [id, label])}
            onChange={(chosen) => {
              // The entry gets the new model before onEntered is called, so the report follows the
              // change and does not precede it.
              entry.change({ modelId: chosen });
              void props.onEntered();
            }}
          />
        }
        note={t('directGeneration.requiresPower')}
        submit={<PaidSubmit disabled={busy || !prompt.trim() || !modelId} />}
        onSubmit={async () => {
          // The same conditions that disable the button, checked once more at the submit itself. A
          // prompt of nothing but spaces counts as empty.
          if (busy || !prompt.trim() || !modelId) return;
          // Set before the first await, so the progress view already replaces the form while
          // onEntered is still running.
          setSending(true);
          await props.onEntered();
          // The prompt is sent without its outer spaces, and the entry is kept if the answer is
          // falsy, so the words are not lost.
          if (await onGenerate({ prompt: prompt.trim(), modelId })) entry.forget();
          setSending(false);
        }}
        onDismiss={onDismiss}
      >
        <textarea
          className="tool-bar__text"
          dir="auto"
          placeholder={t('directGeneration.textPlaceholder')}
          aria-label={t('directGeneration.textPlaceholder')}
          {...entry.words('prompt')}
          {...leaving}
        />
      </ToolBar>
      {props.run?.status === 'completed' && <AnswerInWords node={node} run={props.run} />}
    </>
  );
}

/** What the agent has said of a text that it left as it was. A request at a card is not part of the conversation. */
function AnswerInWords({ node, run }: { node: VevaviNode; run: AgentRun }): ReactNode {
  // Searches from the end for this run's last assistant entry that has more than blank content.
  // With "Draft", "Done" and "  " in that order, the result is "Done". The selector returns a
  // string or undefined, not a new object for each call.
  const answer = useActiveSession(
    ({ agentActivity }) =>
      agentActivity.findLast(({ runId, kind, content }) => runId === run.id && kind === 'assistant' && content?.trim())
        ?.content,
  );
  // If the card was filled after the run was created, the outcome stands on the card itself and
  // nothing is added here.
  if (!answer || wasFilledSince(node, run.createdAt)) return null;
  return (
    <div className="bar bar--status tool-bar__answer" role="status">
      <MessageResponse text={answer} />
    </div>
  );
}
