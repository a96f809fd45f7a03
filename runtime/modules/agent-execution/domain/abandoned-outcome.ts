/** An agent that heard of a failure alone would make the change again. */
export const adviceInDoubt = '. It may have taken effect; check that before running it again';

/** What the model is told of a call that was interrupted and will not be finished. */
export function abandonedOutcome({ stepKind }: { stepKind: string }): { type: 'error-text'; value: string } {
  const value = `The call was interrupted and cannot go on${stepKind === 'read' ? '' : adviceInDoubt}`;
  return { type: 'error-text', value };
}
