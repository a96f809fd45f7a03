/*
 * Lets the user browse the skills of a session, look at one closely and pick one, or go over to
 * making a new one. The capabilities read from the workspace supply the skills; filters,
 * favourites and failed covers held here decide what the grid shows. Cards, detail and intake all
 * report back to this dialog, which turns a choice into the start of a message for onChoose. The
 * same read function serves the first load's retry button and the package update, so fresh skills
 * reach the grid either way.
 */
import './skills.css';
import { type ReactNode, useId, useMemo, useState } from 'react';
import type { PiSkillSummary } from '../../../shared/contracts/skills.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { useWorkspaceCapabilities } from '../../app/replica/use-workspace-capabilities.js';
import { EmptyPlace } from '../../app/ui/empty-place.js';
import { IconButton } from '../../app/ui/icon-button.js';
import { PresenceLayer } from '../../app/ui/presence-layer.js';
import { dismissOnBackdrop, useEscapeKey } from '../../app/ui/use-outside-dismiss.js';
import type { PresencePhase } from '../../app/ui/use-presence-transition.js';
import { browseSkills, type SkillBrowsing } from './browse-skills.js';
import { hasSkillPicture, SkillCard } from './skill-card.js';
import { chosenByHand } from './skill-copy.js';
import { SkillDetail } from './skill-detail.js';
import { useSkillFavorites } from './skill-favorites.js';
import { SkillFilters } from './skill-filters.js';
import { SkillIntake } from './skill-intake.js';
import { SkillPackageUpdate } from './skill-package-update.js';

/** All skills of a conversation with their pictures, and the ways to new ones. */
export function SkillLibraryDialog({
  sessionId,
  phase,
  onClose,
  onChoose,
}: {
  sessionId: string;
  phase: PresencePhase;
  onClose(): void;
  /** Gets the text of a message to go on with. */
  onChoose(text: string): void;
}): ReactNode {
  const { t, locale } = useLocale();
  const headingId = useId();
  // Until the first answer both capabilities and failure are missing, and the grid shows
  // placeholders. The notice for an empty list waits for capabilities, so it does not flash up
  // during loading.
  const { capabilities, failure, read } = useWorkspaceCapabilities(sessionId, { failureKey: 'skills.error.load' });
  // Kept here and not in the filters, so view, category and search text survive a visit to the
  // intake.
  const [browsing, setBrowsing] = useState<SkillBrowsing>({ view: 'skills', category: 'all', search: '' });
  const [isCreating, setCreating] = useState(false);
  // Holds the skill object itself, not its id. An open detail therefore keeps the texts it was
  // opened with when the list is read again, while its favourite mark follows the current set.
  const [detail, setDetail] = useState<PiSkillSummary>();
  const [favorites, toggleFavorite] = useSkillFavorites();
  // Ids of skills whose card cover did not load. Each failure adds to the latest set through an
  // updater function, so several covers failing at nearly the same time do not overwrite one
  // another.
  const [failedCovers, setFailedCovers] = useState<ReadonlySet<string>>(new Set());
  // Switched off while a detail is open, so that Escape closes the detail first, and during
  // closing, so that a second press does not call onClose again.
  useEscapeKey(onClose, !detail && phase !== 'closing');

  // Drops the two intake skills from the list. They are still reached through the prompts of the
  // intake. Before the first answer the list is empty, not undefined.
  const skills = useMemo(() => (capabilities?.skills ?? []).filter(chosenByHand), [capabilities]);
  // Featured skills and favourites are matched by name, whereas failed covers and list keys go by
  // id.
  const featured = useMemo(() => new Set((capabilities?.featuredSkills ?? []).map(({ name }) => name)), [capabilities]);
  // Follows the current search. The category tabs ask browseSkills again with an empty search, so
  // they do not vanish while the user types.
  const shown = browseSkills({ skills, featured, favorites }, browsing, locale);
  // Used for card and detail alike: a cover that failed on the card is not tried again in the
  // detail. A failure first met in the detail stays there and does not come back to this set.
  const hasPicture = (skill: PiSkillSummary) => hasSkillPicture(skill) && !failedCovers.has(skill.id);
  // What is typed next belongs to the task, not to the name.
  const use = ({ name }: PiSkillSummary) => onChoose(`/skill:${name} `);

  return (
    <div className="veil" onPointerDown={(event) => dismissOnBackdrop(event, onClose)}>
      <section className="skill-library" role="dialog" aria-modal="true" aria-labelledby={headingId}>
        <header className="row skill-library__head">
          <h2 id={headingId}>{t('skills.library.label')}</h2>
          <SkillPackageUpdate
            sessionId={sessionId}
            status={capabilities?.skillPackage ?? { updating: false }}
            read={read}
          />
          <button
            type="button"
            className="btn btn--small btn--line"
            aria-pressed={isCreating}
            onClick={() => setCreating(!isCreating)}
          >
            {t('skills.create.open')}
          </button>
          <IconButton icon="close" label={t('skills.library.close')} onClick={onClose} />
        </header>
        {isCreating ? (
          <SkillIntake
            sessionId={sessionId}
            onChoose={(text) => onChoose(`${text} `)}
            onBack={() => setCreating(false)}
          />
        ) : (
          <>
            <SkillFilters
              browsing={browsing}
              isFilled={(category) =>
                category === 'all' ||
                browseSkills({ skills, featured, favorites }, { view: 'skills', category, search: '' }, locale).length >
                  0
              }
              favoriteCount={skills.filter(({ name }) => favorites.has(name)).length}
              onChange={setBrowsing}
            />
            {/* Another selection begins at its top. */}
            <div key={`${browsing.view} ${browsing.category}`} className="skill-library__grid">
              {shown.map((skill) => (
                <SkillCard
                  key={skill.id}
                  skill={skill}
                  hasPicture={hasPicture(skill)}
                  isFavorite={favorites.has(skill.name)}
                  onCoverError={() => setFailedCovers((known) => new Set(known).add(skill.id))}
                  onToggleFavorite={() => toggleFavorite(skill.name)}
                  onOpen={() => setDetail(skill)}
                  onUse={() => use(skill)}
                />
              ))}
              {!capabilities && !failure && <ComingCards />}
              {capabilities && !failure && shown.length === 0 && (
                <NoSkills browsing={browsing} onCreate={() => setCreating(true)} />
              )}
            </div>
            {failure && (
              <p className="skill-library__failure" role="alert">
                {failure}
                <button type="button" className="btn btn--small btn--line" onClick={read}>
                  {t('skills.library.readAgain')}
                </button>
              </p>
            )}
          </>
        )}
      </section>
      <PresenceLayer value={detail} modal>
        {(skill, detailPhase) => (
          <SkillDetail
            key={skill.id}
            skill={skill}
            hasPicture={hasPicture(skill)}
            isFavorite={favorites.has(skill.name)}
            phase={detailPhase}
            onToggleFavorite={() => toggleFavorite(skill.name)}
            onUse={() => use(skill)}
            onClose={() => setDetail(undefined)}
          />
        )}
      </PresenceLayer>
    </div>
  );
}

function ComingCards(): ReactNode {
  // The placeholders are all alike and keep their order, so the index is good enough as a key.
  return Array.from({ length: 8 }, (_, index) => <span key={index} className="skeleton skill-library__coming" />);
}

function NoSkills({ browsing: { view, search }, onCreate }: { browsing: SkillBrowsing; onCreate(): void }): ReactNode {
  const { t } = useLocale();
  // A search of blanks counts as no search, so typing a space into an empty view does not change
  // its message.
  const isEmptyView = !search.trim();
  // With no own skills yet, the way to create one is offered in place. If a search merely found
  // none of them, the general message below appears instead.
  if (view === 'custom' && isEmptyView) {
    return (
      <EmptyPlace>
        <p>{t('skills.library.empty.custom')}</p>
        <button type="button" className="btn btn--line" onClick={onCreate}>
          {t('skills.create.open')}
        </button>
      </EmptyPlace>
    );
  }
  // Favourites without a search get their own hint. Any other case that gets here, such as the
  // word "lamp" without a match in any view, reads as a search without result.
  const isWithoutFavorites = view === 'favorites' && isEmptyView;
  return (
    <EmptyPlace>
      <p role="status">{t(`skills.library.empty.${isWithoutFavorites ? 'favorites' : 'search'}`)}</p>
    </EmptyPlace>
  );
}
