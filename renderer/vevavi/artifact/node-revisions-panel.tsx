/*
 * Lists the versions of a card's file and lets an earlier one be made current. A click runs
 * through `makeCurrent`, which blocks the whole list, waits for the answer and hands it up through
 * `onRestored`; the panel then changes its footer. Which version is current is not kept here but
 * read from `node`, so the list moves on only when a new `node` comes in. The panel also listens
 * on the window for the undo and redo keys, which the list alone does not.
 */
import { type ReactNode, useEffect, useEffectEvent, useRef, useState } from 'react';
import type { NodeRevision, VevaviNode } from '../../../shared/contracts/vevavi.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import type { MessageKey } from '../../app/locale/message-catalog.js';
import { claimFocus } from '../../app/ui/claim-focus.js';
import { DetailRow } from '../../app/ui/detail-row.js';
import { Fold } from '../../app/ui/fold.js';
import { formatByteSize } from '../../app/ui/format-byte-size.js';
import { hear } from '../../app/ui/hear.js';
import { stepOfKey } from '../../app/ui/pressed-key.js';

/** Answers whether the card has changed. */
type SetCurrentRevision = (nodeId: string, revisionId: string) => Promise<boolean>;

export function NodeRevisionsPanel({
  node,
  onSetCurrentRevision,
  onStep,
}: {
  node: VevaviNode;
  onSetCurrentRevision: SetCurrentRevision;
  onStep(direction: 'undo' | 'redo'): void;
}): ReactNode {
  const { t } = useLocale();
  // As an effect event it sees the `onStep` of the latest render, although the listener below is
  // attached just once.
  const keydown = useEffectEvent((event: KeyboardEvent) => {
    const direction = stepOfKey(event);
    if (!direction) return;
    // This comes before the check for repeats, so a held key is kept from the browser's own undo
    // too, yet makes a single step.
    event.preventDefault();
    // Whoever holds the key in a text means its words alone.
    if (!event.repeat) onStep(direction);
  });
  // `hear` gives back the function that stops listening, and the effect returns it as its cleanup.
  useEffect(() => hear(window, { keydown }), []);
  // Holds the last answer, not whether anything ever changed: a later `false` brings the count
  // back.
  const [changed, setChanged] = useState(false);
  const count = node.file?.revisions.length ?? 0;
  return (
    <aside className="viewer__side" aria-label={t('node.revisions.label')}>
      <NodeRevisionsList node={node} onSetCurrentRevision={onSetCurrentRevision} onRestored={setChanged} />
      <footer className="note" role="status">
        {changed ? t('node.revisions.updated') : t('node.revisions.count', { count })}
      </footer>
    </aside>
  );
}

/** The versions of a card's file. A click makes an earlier one current. */
export function NodeRevisionsList({
  node,
  onSetCurrentRevision,
  onRestored,
}: {
  node: VevaviNode;
  onSetCurrentRevision: SetCurrentRevision;
  onRestored(changed: boolean): void;
}): ReactNode {
  const { t } = useLocale();
  const list = useRef<HTMLOListElement>(null);
  const [changing, setChanging] = useState(false);
  const { revisions = [], currentRevisionId, isMissing = false } = node.file ?? {};
  // The hooks must stay above this return, or their number would differ between renders once a
  // file gains its first version.
  if (!revisions.length) return <p className="note">{t('node.revisions.empty')}</p>;

  const makeCurrent = async (revisionId: string) => {
    // Blocks every version button until the answer is there, so that two changes cannot overlap
    // from this list.
    setChanging(true);
    try {
      onRestored(await onSetCurrentRevision(node.id, revisionId));
    } finally {
      // In `finally`, because a rejected change would otherwise leave the list blocked for good.
      // `onRestored` is not called in that case, and the footer keeps what it said.
      setChanging(false);
      // The button of the current version can no longer have the focus.
      claimFocus(() => list.current?.querySelector<HTMLElement>('button:not(:disabled)'));
    }
  };
  return (
    <ol ref={list} className="revisions artifact-version-list">
      {revisions.map((revision) => (
        <Revision
          key={revision.id}
          revision={revision}
          isCurrent={revision.id === currentRevisionId}
          isMissing={isMissing}
          disabled={changing}
          onMakeCurrent={() => void makeCurrent(revision.id)}
        />
      ))}
    </ol>
  );
}

function Revision({
  revision,
  isCurrent,
  isMissing,
  disabled,
  onMakeCurrent,
}: {
  revision: NodeRevision;
  isCurrent: boolean;
  isMissing: boolean;
  disabled: boolean;
  onMakeCurrent(): void;
}): ReactNode {
  const { t, formatDate } = useLocale();
  const { number, origin, availability, createdAt, recipe } = revision;
  // Such a version can never be chosen, whether it is current or not.
  const onlyKnown = availability === 'metadata_only';
  // A current version whose file is missing is not in place, so its button stays usable to put the
  // file back.
  const isInPlace = isCurrent && !isMissing;
  // The later assignment wins. Current and missing gives `putBack`; if only its metadata is known,
  // that label replaces it and the button is disabled. Current and not missing ends as `current`,
  // even with metadata alone.
  let label: MessageKey = isCurrent ? 'node.revisions.putBack' : 'node.revisions.setCurrent';
  if (onlyKnown) label = 'node.revisions.metadataOnly';
  if (isInPlace) label = 'node.revisions.current';
  // `is-active` and `aria-current` follow `isCurrent` and not `isInPlace`, so the current version
  // stays marked while its file is missing. The recipe is tested against `undefined`, which means
  // a `null` would still get its fold.
  return (
    <li className={isCurrent ? 'is-active' : ''}>
      <button
        type="button"
        className="artifact-restore-version"
        aria-current={isCurrent || undefined}
        disabled={isInPlace || onlyKnown || disabled}
        onClick={onMakeCurrent}
      >
        <b>v{number}</b>
        <span>
          {t(label)}
          <small>
            {t(`node.revisions.origin.${origin}`)} · {t(`node.revisions.availability.${availability}`)}
          </small>
          <time dateTime={createdAt}>{formatDate(createdAt)}</time>
        </span>
      </button>
      <Fold title={t('node.revisions.detail')}>
        <RevisionFacts revision={revision} />
      </Fold>
      {recipe !== undefined && (
        <Fold title={t('node.revisions.conditions')}>
          <pre>{JSON.stringify(recipe, null, 2)}</pre>
        </Fold>
      )}
    </li>
  );
}

/**
 * A version without sources joins to an empty string, while the other values go to their rows as
 * they are, except for the formatted size.
 */
function RevisionFacts({ revision }: { revision: NodeRevision }): ReactNode {
  const { t } = useLocale();
  return (
    <dl className="facts">
      <DetailRow label={t('node.info.revisionId')} value={revision.id} />
      <DetailRow label={t('node.revisions.sourceRevisions')} value={revision.sourceRevisionIds.join(', ')} />
      <DetailRow label={t('node.info.contentHash')} value={revision.contentHash} />
      <DetailRow label={t('node.info.size')} value={formatByteSize(revision.byteSize)} />
      <DetailRow label={t('node.info.locator')} value={revision.locator} />
      <DetailRow label={t('node.info.agentRun')} value={revision.agentRunId} />
    </dl>
  );
}
