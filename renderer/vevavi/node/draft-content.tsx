import type { ReactNode } from 'react';
import type { RequestedKind } from '../../../shared/contracts/foundation.js';
import type { VevaviNodeDraft } from '../../../shared/contracts/vevavi.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import type { MessageKey } from '../../app/locale/message-catalog.js';
import type { Translate } from '../../app/locale/translate.js';
import { Icon, type IconName } from '../../app/ui/icon.js';
import type { CreativeNodeData } from '../context/creative-node-data.js';

export const draftKindLabelKeys: Readonly<Record<RequestedKind, MessageKey>> = {
  text: 'node.draftKind.text',
  image: 'node.draftKind.image',
  video: 'node.draftKind.video',
  audio: 'node.draftKind.audio',
  html: 'node.draftKind.html',
};

const draftOf = ({ draft }: CreativeNodeData) => (typeof draft === 'object' && draft ? (draft as VevaviNodeDraft) : {});

export function draftTitle(data: CreativeNodeData, t: Translate): string {
  const { requestedKind } = draftOf(data);
  return requestedKind ? t('node.draftOfKind', { kind: t(draftKindLabelKeys[requestedKind]) }) : t('node.blank');
}

/** An empty picture box, as in a layout, until something fills it. */
export function DraftContent({ data }: { data: CreativeNodeData }): ReactNode {
  const { t } = useLocale();
  const { requestedKind, prompt } = draftOf(data);
  if (requestedKind === 'text') {
    return <Invitation kind="text" icon="edit" label={t('node.textNotEdited')} text={t('node.clickGenerateText')} />;
  }
  if (requestedKind === 'audio') {
    const text = t('node.openAudioOrFindMusic');
    return <Invitation kind="audio" icon="audio" label={t('node.audioNotSelected')} text={text} />;
  }
  const icon = requestedKind === 'video' ? 'video' : 'image';
  if (prompt) {
    return (
      <section className="draft draft--prompt" aria-label={t('node.contentNotCreated')}>
        <Icon name={icon} />
        <p>{prompt}</p>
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
