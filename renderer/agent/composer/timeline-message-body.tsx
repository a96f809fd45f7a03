import type { ReactNode } from 'react';
import { textLanguage } from '../../app/locale/text-language.js';
import {
  type ComposerReference,
  cardsNamedIn,
  cardToken,
  mentionEnd,
  mentionText,
  textWithTokens,
} from '../references/composer-reference.js';
import { ReferencePicture } from '../references/reference-picture.js';
import { useSkillTitle } from '../skills/use-session-skills.js';

/** What the user wrote, with the cards and skills that it names. The marks carry their tokens for copying. */
export function TimelineMessageBody({
  text,
  references,
  attached,
}: {
  text: string;
  /** Found by their title. */
  references: ComposerReference[];
  /** Went with the message, which may name them by their footnotes. Those that it does not name are shown below it. */
  attached: ComposerReference[];
}): ReactNode {
  // Any card of a large canvas may be named; most messages name none.
  const named = text.includes('@') ? references.filter(({ title }) => text.includes(mentionText(title))) : [];
  const byToken = new Map([
    ...named.map((reference) => [mentionText(reference.title), reference] as const),
    ...attached.map((reference) => [reference.composerToken ?? reference.token, reference] as const),
  ]);
  const attachedByName = cardsNamedIn(text, attached);
  const unnamed = attached.filter(
    (reference) =>
      !attachedByName.includes(reference) && !(reference.composerToken && text.includes(reference.composerToken)),
  );
  return (
    <>
      <p className="turn__text" dir="auto" lang={textLanguage(text)}>
        {textWithTokens(text, byToken.keys()).map((piece, index) =>
          index % 2 ? <TokenMark key={index} piece={piece} byToken={byToken} /> : piece,
        )}
      </p>
      {unnamed.length > 0 && (
        <ul className="turn__attached">
          {unnamed.map((reference) => (
            <li key={reference.token} className="chip" title={reference.title}>
              <ReferencePicture reference={reference} />
              <span className="cut">{reference.title}</span>
            </li>
          ))}
        </ul>
      )}
    </>
  );
}

function TokenMark({ piece, byToken }: { piece: string; byToken: ReadonlyMap<string, ComposerReference> }): ReactNode {
  const token = piece.replace(mentionEnd, '');
  const skillTitle = useSkillTitle(token);
  if (token.startsWith('/skill:')) {
    return (
      <span className="timeline-inline-skill" data-composer-token={token} title={token}>
        {skillTitle ?? token}
      </span>
    );
  }
  const reference = byToken.get(token);
  const title = reference?.title ?? token.slice(1).replaceAll('·', ' ');
  const copied = reference ? cardToken(reference) : token;
  return (
    <span className="timeline-inline-mention" data-composer-token={copied} title={title}>
      {reference?.previewKind === 'image' && <ReferencePicture reference={reference} />}
      {title}
    </span>
  );
}
