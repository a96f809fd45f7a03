/*
 * Draws what stands in a card before it has content. The requested kind and the prompt lead to one
 * of four looks: the words of a text, an invitation to begin, a prompt with a picture or video
 * mark, or an empty box. A prompt that names other cards is shown with their titles, which are
 * looked up in the active vevavi. The branches go from the special to the general, so their order
 * matters.
 */
import type { ReactNode } from 'react';
import { namesReferences, readPrompt, replaceReferenceTokens } from '../../../shared/generation/prompt-references.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { useActiveVevavi, useWorkspace } from '../../app/replica/use-workspace.js';
import { Icon, type IconName } from '../../app/ui/icon.js';
import type { CreativeNodeData } from '../context/creative-node-data.js';
import { nodeDraft } from '../rules/node-content.js';
import { referenceDisplayTitle, referenceNodes } from '../rules/reference-nodes.js';

/** An empty picture box, as in a layout, until something fills it. */
export function DraftContent({ nodeId, data }: { nodeId: string; data: CreativeNodeData }): ReactNode {
  const { t } = useLocale();
  // A card without draft details leaves both values undefined and ends at the empty box without a
  // mark.
  const { requestedKind, prompt } = nodeDraft({ data }) ?? {};
  // An empty description gives way to the prompt because of the ||, where ?? would show an empty
  // paragraph.
  if (requestedKind === 'text' && (data.description || prompt)) {
    return (
      <section className="draft draft--prompt">
        <Icon name="edit" />
        <p className="first-lines">{data.description || prompt}</p>
      </section>
    );
  }
  if (requestedKind === 'text') {
    return <Invitation kind="text" icon="edit" label={t('node.textNotEdited')} text={t('node.clickGenerateText')} />;
  }
  // Audio is settled here whether or not there is a prompt, so a prompt of an audio draft is not
  // shown.
  if (requestedKind === 'audio') {
    const text = t('node.openAudioOrFindMusic');
    return <Invitation kind="audio" icon="audio" label={t('node.audioNotSelected')} text={text} />;
  }
  // Every kind but video gets the picture mark, an undefined one included. The empty box below
  // hides the mark when no kind was requested.
  const icon = requestedKind === 'video' ? 'video' : 'image';
  if (prompt) {
    return (
      <section className="draft draft--prompt" aria-label={t('node.contentNotCreated')}>
        <Icon name={icon} />
        <p className="first-lines">
          {namesReferences.test(prompt) ? <PromptWithTitles nodeId={nodeId} prompt={prompt} /> : prompt}
        </p>
        <PaidNote nodeId={nodeId} />
      </section>
    );
  }
  return (
    <section className="draft picture-box" aria-label={t('node.contentNotCreated')} title={t('node.contentNotCreated')}>
      {requestedKind && (
        <span className="draft__mark">
          <Icon name={icon} />
        </span>
      )}
    </section>
  );
}

/** Tells a card whose content was paid for and has not arrived from one that nobody has ordered. */
function PaidNote({ nodeId }: { nodeId: string }): ReactNode {
  const { t } = useLocale();
  // Paid means here that an open order for this very card is in the state 'fetchable'. Without a
  // session the result is undefined, and the note is not drawn.
  const isPaid = useWorkspace(({ snapshot }) =>
    snapshot?.activeSession?.openOrders?.some(
      ({ state, targetNodeId }) => state === 'fetchable' && targetNodeId === nodeId,
    ),
  );
  return isPaid && <p className="note">{t('directGeneration.notHereYet')}</p>;
}

/** The prompt with the titles of the cards that it names. */
function PromptWithTitles({ nodeId, prompt }: { nodeId: string; prompt: string }): ReactNode {
  const { t } = useLocale();
  return useActiveVevavi(({ nodes, edges }) => {
    // Keyed by id, because the tokens in the prompt are resolved to ids and each id then needs its
    // card.
    const references = new Map(referenceNodes(nodeId, nodes, edges).map((node) => [node.id, node]));
    // The prompt is read against the ids of this map alone. The assertion in the next step relies
    // on that: an id from elsewhere would find no card.
    const named = readPrompt(prompt, [...references.keys()]);
    return replaceReferenceTokens(named, (id) => referenceDisplayTitle(references.get(id)!, t));
  });
}

function Invitation(props: { kind: 'text' | 'audio'; icon: IconName; label: string; text: string }): ReactNode {
  return (
    <section className={`draft draft--${props.kind}`} aria-label={props.label}>
      <span className="draft__mark">
        <Icon name={props.icon} />
      </span>
      <p>{props.text}</p>
    </section>
  );
}
