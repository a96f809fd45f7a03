/*
 * Draws the controls that choose which skills the library lists: view buttons, a search field and
 * category tabs. It holds no selection of its own: the current one comes in as browsing, and each
 * press or input sends a changed copy back through onChange. The tabs appear in the skills view
 * alone.
 */
import type { ReactNode } from 'react';
import { useLocale } from '../../app/locale/locale-provider.js';
import { SearchField } from '../../app/ui/search-field.js';
import type { SkillBrowsing } from './browse-skills.js';
import { skillCategories } from './skill-categories.js';

// They read the same in every language, as the categories do.
const views = { skills: 'Skills', favorites: 'Favorites', custom: 'My Skills' } as const;
/**
 * Names for the two tabs that are no real category. The other tabs are not found here and show
 * their own value as the label.
 */
const labels = { all: 'All', featured: 'Featured' } as const;
/**
 * Sets the order of the tabs. isFilled then drops the empty ones, but the library answers true for
 * 'all', so that tab stays even before skills have arrived.
 */
const categories = ['all', 'featured', ...skillCategories] as const;

export function SkillFilters({
  browsing,
  isFilled,
  favoriteCount,
  onChange,
}: {
  browsing: SkillBrowsing;
  /** Whether the category has skills. Others are not offered. */
  isFilled(category: SkillBrowsing['category']): boolean;
  /**
   * Shown as a badge when above zero. The library counts listed skills here, not stored names, so
   * a favourite whose skill is gone adds nothing.
   */
  favoriteCount: number;
  onChange(browsing: SkillBrowsing): void;
}): ReactNode {
  const { t } = useLocale();
  return (
    <>
      <div className="skill-library__find">
        <fieldset className="segments" aria-label={t('skills.library.label')}>
          {(Object.keys(views) as SkillBrowsing['view'][]).map((view) => (
            <button
              key={view}
              type="button"
              aria-pressed={view === browsing.view}
              onClick={() => onChange({ ...browsing, view })}
            >
              {views[view]}
              {view === 'favorites' && favoriteCount > 0 && <span className="count">{favoriteCount}</span>}
            </button>
          ))}
        </fieldset>
        <SearchField
          autoFocus
          aria-label={t('skills.library.search')}
          placeholder={t('skills.library.searchPlaceholder')}
          value={browsing.search}
          onSearch={(search) => onChange({ ...browsing, search })}
        />
      </div>
      {browsing.view === 'skills' && (
        <fieldset className="tabs" aria-label={t('skills.library.categories')}>
          {categories.filter(isFilled).map((category) => (
            <button
              key={category}
              type="button"
              className={category === browsing.category ? 'is-active' : undefined}
              aria-pressed={category === browsing.category}
              onClick={() => onChange({ ...browsing, category })}
            >
              {category in labels ? labels[category as keyof typeof labels] : category}
            </button>
          ))}
        </fieldset>
      )}
    </>
  );
}
