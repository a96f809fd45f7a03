/*
 * Shows one of three views for a tool that is paid for: the request for approval, the progress of
 * a run, or the form with its settings. Which one appears follows from the run, from whether an
 * order is being sent and from a refusal. The form stays closed to orders while anything is in the
 * way.
 */
import type { ReactNode } from 'react';
import { useLocale } from '../../app/locale/locale-provider.js';
import { useWork } from '../../app/ui/use-work.js';
import type { PaidImageInput } from '../context/node-bar-inputs.js';
import {
  DirectGenerationFailureStrip,
  PaidRunApproval,
  PaidRunProgress,
  useRefusal,
} from '../direct-generation/paid-run.js';
import { isUnderWay } from '../rules/direct-generation-runs.js';
import type { Problem } from './image-transform-requests.js';
import { nodeToolTitles } from './node-tool-titles.js';
import { Choice, PaidSubmit, SourcePicture, ToolBar } from './tool-bar.js';

/** A tool that costs something: it asks first, then shows how it goes, and what has gone wrong. */
export function PaidTool({
  tool,
  label,
  problem,
  note,
  onOrder,
  children,
  ...input
}: PaidImageInput & {
  tool: 'remove-background' | 'expand-image';
  label: string;
  problem?: Problem;
  /** What comes out, if there is anything to say of it. */
  note?: string;
  onOrder(): Promise<void>;
  children: ReactNode;
}): ReactNode {
  const { sourceNode, sourceItem, generationBlocked, generationRun: run } = input;
  const { t } = useLocale();
  const [sending, send] = useWork();
  const { isRefused, onApprovalRespond } = useRefusal(input);
  // Comes first, because a run that waits for approval needs an answer before any progress is
  // shown.
  if (run?.status === 'waiting_approval' && run.approval) {
    return <PaidRunApproval {...input} run={run} onApprovalRespond={onApprovalRespond} />;
  }
  // An order on its way shows progress even while `run` is still undefined. A refusal overrides
  // all three signs of work and brings the form back.
  if (!isRefused && (sending || input.isAtWork || isUnderWay(run))) {
    return <PaidRunProgress {...input} label={t(nodeToolTitles[tool])} run={run} />;
  }
  // The first obstacle wins, and the tool's own problem comes last. It replaces the note, disables
  // the button and makes `ToolBar` ignore a submit.
  const obstacle: Problem | undefined = generationBlocked
    ? { key: 'directGeneration.waitingForUpstream' }
    : input.isOtherPicture
      ? { key: 'imageTools.problem.otherPicture' }
      : problem;
  return (
    <>
      <ToolBar
        entryKey={input.entryKey}
        isTool
        label={label}
        references={<SourcePicture node={sourceNode} item={sourceItem} />}
        problem={obstacle}
        note={[note, t('directGeneration.requiresPower')].filter(Boolean).join(' · ')}
        submit={<PaidSubmit disabled={obstacle !== undefined} />}
        onSubmit={() => void send(onOrder)}
        onDismiss={input.onCancel}
      >
        {children}
      </ToolBar>
      <DirectGenerationFailureStrip {...input} run={run} />
    </>
  );
}

/**
 * Pairs of number and text, from 1 to 16. `Choice` looks the value up by index, so `onChange` gets
 * a number and not the string of the option.
 */
const batchSizes = Array.from({ length: 16 }, (_, index) => [index + 1, String(index + 1)] as const);

/** How many results are ordered. */
export function BatchChoice({ value, onChange }: { value: number; onChange(batch: number): void }): ReactNode {
  return <Choice label="removeBackground.batch" value={value} options={batchSizes} onChange={onChange} />;
}
