/*
 * Puts the title line above a card and the content below it. Words that are not saved yet replace
 * the stored description first, and everything after that reads the combined data. The title line
 * also carries the state of the work or the mark of a failure. Below it comes the draft, the
 * written text or the asset grid that the caller has made, depending on draft and presentation.
 * WorkState is exported because collapsed groups show the same line.
 */
import type { ReactNode } from 'react';
import { useLocale } from '../../app/locale/locale-provider.js';
import { textLanguage } from '../../app/locale/text-language.js';
import { Icon, WorkingMark } from '../../app/ui/icon.js';
import type { CardWork, CreativeNodeData } from '../context/creative-node-data.js';
import { isUnsaved, useUnsavedText } from '../context/unsaved-texts.js';
import { nodeDraft, textOfCard } from '../rules/node-content.js';
import { DraftContent } from './draft-content.js';
import { FailedDraft, FailedOrder } from './failed-order.js';
import { HiddenTextMark } from './hidden-text-mark.js';
import { type NodePresentation, saysItsTitle } from './node-presentation.js';
import { WrittenText } from './written-text.js';

/** Long enough to be cut, and ends in a number, with or without the ending of a file, or in "2 of 4". */
const numberedTitle = /^(.{13,}?)( \d+(?:\.\w{1,5}| of \d+|（共 \d+ 张）)?)$/;

/** The title of a card, which stands above it like a caption, and what it holds. */
export function CreativeNodeBody({
  nodeId,
  data: stored,
  displayTitle,
  draft,
  userSized,
  presentation,
  assetGrid,
}: {
  nodeId: string;
  data: CreativeNodeData;
  displayTitle: string;
  draft: boolean;
  userSized: boolean;
  presentation: NodePresentation;
  assetGrid?: ReactNode;
}): ReactNode {
  const { t } = useLocale();
  const unsaved = useUnsavedText(nodeId);
  // Unsaved words are shown just while the card still has the text that they were written over. If
  // the stored text has changed since, the stored one is drawn, though the title line still says
  // that something is unsaved.
  const isWritten = unsaved !== undefined && isUnsaved(unsaved) && unsaved.over === textOfCard({ data: stored }).trim();
  // A copy, so the stored data stays as it is.
  const data = isWritten ? { ...stored, description: unsaved.text } : stored;
  // Of results made together only the number tells one from the next, so it is never cut off.
  const [, series = displayTitle, number] = (presentation === 'assets' && numberedTitle.exec(displayTitle)) || [];
  const isSaid = saysItsTitle(data);
  // For assets, "A boat in the harbour 12.png" is split into "A boat in the harbour", which may be
  // cut, and " 12.png", which stays. "Boat 12.png" has fewer than 13 characters before its number,
  // so it does not match and is shown whole as the series. A failure at a finished card or draft
  // goes to its own component, since it has to remember what the user has been told.
  return (
    <>
      <div className={`row creative-node__title ${data.title ? '' : 'is-empty'}`} title={displayTitle}>
        <span className={`cut ${isSaid ? 'is-said' : ''}`} dir="auto" lang={textLanguage(displayTitle)}>
          {series}
        </span>
        {number && <span className="creative-node__number">{number}</span>}
        {unsaved && isUnsaved(unsaved) && <span className="creative-node__unsaved">{t('node.unsaved')}</span>}
        {data.work === 'failed' ? <FailedOrder nodeId={nodeId} /> : <WorkState work={data.work} />}
        {draft && !data.work && <FailedDraft nodeId={nodeId} prompt={nodeDraft({ data })?.prompt} />}
      </div>
      {draft ? (
        <DraftContent nodeId={nodeId} data={data} />
      ) : (
        <>
          {presentation === 'instruction' && <Instruction nodeId={nodeId} data={data} userSized={userSized} />}
          {presentation === 'assets' && assetGrid}
        </>
      )}
    </>
  );
}

/** Says what goes on at a card, in the line of its title. */
export function WorkState({ work }: { work?: CardWork }): ReactNode {
  const { t } = useLocale();
  if (!work) return null;
  // Waiting for the user is the urgent case, so it has a look of its own and leaves before the
  // general line below.
  if (work === 'waiting') {
    return (
      <strong className="creative-node__running is-urgent" role="status">
        <Icon name="harness" className="icon--small" />
        <span className="cut">{t('node.status.waitingApproval')}</span>
      </strong>
    );
  }
  // Queued work has not begun and gets no working mark. The state itself is part of the copy key,
  // so a new state needs a text under node.status.
  return (
    <span className="creative-node__running" role="status">
      {work !== 'queued' && <WorkingMark />}
      {t(`node.status.${work}`)}
    </span>
  );
}

function Instruction({
  nodeId,
  data,
  userSized,
}: {
  nodeId: string;
  data: CreativeNodeData;
  userSized: boolean;
}): ReactNode {
  const { t } = useLocale();
  const { description, contentKind } = data;
  // Undefined unless both fields have the right types, and then the line with ratio and branches
  // is left out.
  const generation = generationOf(data);
  return (
    <>
      {description && <WrittenText text={description} userSized={userSized} />}
      {description && userSized && <HiddenTextMark nodeId={nodeId} data={data} />}
      {contentKind && contentKind !== 'text' && (
        <p className="row creative-node__kind">
          <Icon name="file" className="icon--small" />
          <span>{contentKind.toUpperCase()}</span>
          <span className="creative-node__hint">{t('node.doubleClickEdit')}</span>
        </p>
      )}
      {generation && (
        <p className="row creative-node__kind">
          {generation.aspectRatio} · {t('node.branchCount', { count: generation.branchCount })}
        </p>
      )}
    </>
  );
}

function generationOf({ generation }: CreativeNodeData): { aspectRatio: string; branchCount: number } | undefined {
  // The check for null is needed as well, because typeof null is 'object' and taking fields from
  // null would throw.
  if (typeof generation !== 'object' || generation === null) return undefined;
  // Typed as unknown, so that the compiler demands the checks below before either value is used.
  const { aspectRatio, branchCount } = generation as { aspectRatio?: unknown; branchCount?: unknown };
  // The card may come from a project of anybody.
  if (typeof aspectRatio !== 'string' || typeof branchCount !== 'number') return undefined;
  // With '16:9' and 4 both values are passed on; with '16:9' and the string '4' the whole result
  // would be undefined.
  return { aspectRatio, branchCount };
}
