/*
 * Shows the search field and four sets of filter choices for the library page it is given. Typed
 * text is kept in local state and goes out through onQuery after a pause, or at once on submit,
 * while a filter choice sends its own change immediately. The query comes back in page, where it
 * is matched against what was sent, so that a late answer does not overwrite newer typing.
 */
import { type ReactNode, useEffect, useEffectEvent, useState } from 'react';
import type { MaterialLibraryOptions, MaterialLibraryPage } from '../../../shared/contracts/assets.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import type { MessageKey } from '../../app/locale/message-catalog.js';
import { Icon } from '../../app/ui/icon.js';
import { useReturnedFocus } from '../../app/ui/use-returned-focus.js';
import { conditionCount, type FilterOption, materialFilterOptions, noSearch } from './material-filter-options.js';

/**
 * Limits what is typed into the field, not a query that arrives through page.
 */
const longestQuery = 120;
/** After a pause of this length the library shows what was written so far. */
const writingPauseMs = 250;

export function MaterialSearchForm({
  page,
  autoFocus,
  onQuery,
}: {
  page: MaterialLibraryPage;
  /** The user has just opened the search, to write in it. */
  autoFocus: boolean;
  onQuery(change: MaterialLibraryOptions): void;
}): ReactNode {
  const { t } = useLocale();
  useReturnedFocus(true);
  const { query = '' } = page;
  // Here text is the raw content of the field, from the page query last taken in, and asked the
  // trimmed text last sent. Say "oak" was sent and the user has gone on to "oak t": when
  // page.query becomes "oak" it equals asked, so only from moves and the field keeps "oak t". Had
  // "elm" come from elsewhere, all three would become "elm".
  const [written, setWritten] = useState({ text: query, from: query, asked: query });
  // What was asked for here arrives while the user writes on.
  if (written.from !== query) {
    // Setting state while rendering makes React render again at once. Both branches set from to
    // query, so the condition is false the next time and this cannot loop.
    setWritten(query === written.asked ? { ...written, from: query } : { text: query, from: query, asked: query });
  }
  const write = (text: string) => setWritten({ ...written, text });
  // Trimmed for comparing and sending, while the field keeps the raw text. Going from "oak" to
  // "oak " therefore neither restarts the pause nor asks again.
  const text = written.text.trim();
  const search = () => {
    // Once asked equals text, isSearched turns true and the effect clears a waiting timer, so
    // submitting early does not send the same query twice.
    setWritten({ ...written, asked: text });
    onQuery({ query: text || undefined });
  };
  // The timer calls the newest search without the effect depending on it. As a dependency, the new
  // function of each render would restart the pause.
  const searchNow = useEffectEvent(search);
  const isSearched = text === written.asked;
  useEffect(() => {
    void text;
    const timer = isSearched ? undefined : setTimeout(() => searchNow(), writingPauseMs);
    return () => clearTimeout(timer);
  }, [text, isSearched]);
  const reset = () => {
    // Clearing asked along with text keeps the emptied field from starting a timer of its own.
    setWritten({ ...written, text: '', asked: '' });
    // The sort comes after the spread, so it wins over a sort in noSearch.
    onQuery({ ...noSearch, sort: 'recent' });
  };
  return (
    <form
      className="library__search artifact-library-search"
      aria-label={t('material.searchForm')}
      onSubmit={(event) => {
        event.preventDefault();
        search();
      }}
    >
      <div className="library__query">
        <label className="search">
          <Icon name="search" />
          <input
            className="input"
            // biome-ignore lint/a11y/noAutofocus: who opens the search wants to write.
            autoFocus={autoFocus}
            aria-label={t('material.searchForm')}
            placeholder={t('material.searchPlaceholder')}
            maxLength={longestQuery}
            value={written.text}
            onChange={(event) => write(event.currentTarget.value)}
          />
        </label>
        <button type="submit" className="btn btn--line">
          {t('common.search')}
        </button>
        {(conditionCount(page) > 0 || text) && (
          <button type="button" className="btn" onClick={reset}>
            {t('common.reset')}
          </button>
        )}
      </div>
      {/* biome-ignore lint/a11y/useSemanticElements: four sets of their own stand in it. */}
      <div className="choices" role="group" aria-label={t('material.searchConditions')}>
        <MaterialLibraryFilterChoices
          label="material.filter.kind"
          options={materialFilterOptions.kind}
          value={page.kind}
          onChange={(kind) => onQuery({ kind })}
        />
        <MaterialLibraryFilterChoices
          label="material.filter.orientation"
          options={materialFilterOptions.orientation}
          value={page.orientation}
          onChange={(orientation) => onQuery({ orientation })}
        />
        <MaterialLibraryFilterChoices
          label="material.filter.usage"
          options={materialFilterOptions.usage}
          value={page.usage}
          onChange={(usage) => onQuery({ usage })}
        />
        <MaterialLibraryFilterChoices
          label="material.filter.sort"
          options={materialFilterOptions.sort}
          value={page.sort}
          onChange={(sort) => onQuery({ sort })}
        />
      </div>
    </form>
  );
}

/**
 * Name ties the options, the value and the callback to the same search condition. The label key
 * also serves as the name of the radio buttons, which keeps the four sets independent of each
 * other.
 */
function MaterialLibraryFilterChoices<Name extends 'kind' | 'orientation' | 'usage' | 'sort'>({
  label,
  options,
  value,
  onChange,
}: {
  label: MessageKey;
  options: readonly FilterOption<Name>[];
  value: MaterialLibraryOptions[Name];
  onChange(value: MaterialLibraryOptions[Name]): void;
}): ReactNode {
  const { t } = useLocale();
  return (
    <fieldset>
      <legend>{t(label)}</legend>
      {options.map((option) => (
        <label key={option.label} className={option.value === value ? 'is-active' : ''}>
          <span>{t(option.label)}</span>
          <input type="radio" name={label} checked={option.value === value} onChange={() => onChange(option.value)} />
        </label>
      ))}
    </fieldset>
  );
}
