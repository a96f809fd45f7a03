/*
 * Lists the places a library page can be narrowed to and marks the one that is shown. Choosing an
 * entry sends a change through onQuery that replaces the former place, and the marks follow from
 * the page that comes back in. Collections are also drop targets while materials are dragged that
 * they can take. The entries share one button component, which holds nothing but its drag
 * highlight.
 */
import { type DragEvent, type ReactNode, useState } from 'react';
import type {
  MaterialLibraryCollection,
  MaterialLibraryItem,
  MaterialLibraryOptions,
  MaterialLibraryPage,
  MaterialLibraryScope,
} from '../../../shared/contracts/assets.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { shownProjectName } from '../../app/locale/sample-names.js';
import { Icon, type IconName } from '../../app/ui/icon.js';
import { IconButton } from '../../app/ui/icon-button.js';
import { noSearch } from './material-filter-options.js';
import { membersFor } from './material-library-page.js';
import { useScopeName } from './use-scope-name.js';

/** Where to look: in everything, the favourites, one library or one collection. */
export function MaterialSources({
  page,
  isNaming,
  carried,
  onQuery,
  onNewCollection,
  onCollect,
}: {
  page: MaterialLibraryPage;
  /** True while the user names a new collection. */
  isNaming: boolean;
  /** The materials that the user is dragging. */
  carried: readonly MaterialLibraryItem[];
  onQuery(change: MaterialLibraryOptions): void;
  onNewCollection(): void;
  /**
   * Receives the carried materials that fit the collection, which may be fewer than all that are
   * dragged.
   */
  onCollect(collection: MaterialLibraryCollection, items: MaterialLibraryItem[]): void;
}): ReactNode {
  const { t } = useLocale();
  const scopeName = useScopeName();
  // For the marks, favoriteOnly outranks collectionId, and collectionId outranks scopeId. A page
  // with both a collection and its library therefore marks the collection and not the library.
  const { scopeId, collectionId, favoriteOnly } = page;
  // The three fields are named with undefined because a left-out key would keep its old value when
  // the change is spread over earlier options. Going from a collection to the favourites sends
  // scopeId and collectionId as undefined and favoriteOnly as true.
  const show = (change: MaterialLibraryOptions) =>
    onQuery({ scopeId: undefined, collectionId: undefined, favoriteOnly: undefined, ...change });
  return (
    <nav aria-label={t('material.sources')}>
      <Source
        icon="library"
        name={t('material.allAssets')}
        active={!scopeId && !collectionId && !favoriteOnly}
        onSelect={() => show(noSearch)}
      />
      <Source
        icon="favorite"
        name={t('material.favorites')}
        active={favoriteOnly === true}
        onSelect={() => show({ favoriteOnly: true })}
      />
      <h2>{t('material.label')}</h2>
      {page.scopes.map((scope) => (
        <Source
          key={scope.id}
          icon={scope.kind === 'personal' ? 'user' : 'library'}
          name={scopeName(scope)}
          active={!favoriteOnly && !collectionId && scopeId === scope.id}
          onSelect={() => show({ scopeId: scope.id })}
        />
      ))}
      <h2>
        <span>{t('material.collections')}</span>
        <IconButton
          icon="plus"
          label={t('material.newCollection')}
          className="icon-btn--small"
          aria-expanded={isNaming}
          onClick={onNewCollection}
        />
      </h2>
      {page.collections.length === 0 && <p className="note">{t('material.collectionEmpty')}</p>}
      {page.collections.map((collection) => {
        // Those of other projects can be looked at, and their libraries cannot.
        const scope = page.scopes.find(({ id }) => id === collection.scopeId);
        // If none of the carried materials fit, onDrop below stays undefined, and that is what
        // makes the entry refuse the drag.
        const members = membersFor(collection, carried);
        // Without a matching scope the query carries the collection id alone.
        return (
          <CollectionSource
            key={collection.id}
            collection={collection}
            scope={scope}
            active={!favoriteOnly && collectionId === collection.id}
            onSelect={() => show({ scopeId: scope?.id, collectionId: collection.id })}
            onDrop={members.length > 0 ? () => onCollect(collection, members) : undefined}
          />
        );
      })}
    </nav>
  );
}

/**
 * Turns a collection into an entry with three texts: the visible name, extended by the project if
 * there is one, and a label and a tip that hold the owner and the member count.
 */
function CollectionSource({
  collection: { name, memberCount: count, projectName },
  scope,
  active,
  onSelect,
  onDrop,
}: {
  collection: MaterialLibraryCollection;
  scope?: MaterialLibraryScope;
  active: boolean;
  onSelect(): void;
  onDrop?(): void;
}): ReactNode {
  const { t } = useLocale();
  const scopeName = useScopeName();
  // Stays empty for a collection without a project name, and the visible name is then shown alone.
  const project = projectName && shownProjectName(projectName, t);
  // A library that is found goes before the project, so the project serves as owner just for
  // collections whose scope is not on the page.
  const owner = scope ? scopeName(scope) : project;
  // Without an owner the prefix is an empty string, so the surrounding message still reads without
  // it.
  const of = (key: 'material.scopePrefix' | 'material.scopeTitlePrefix') => (owner ? t(key, { scope: owner }) : '');
  return (
    <Source
      icon="collection"
      name={project ? `${name} · ${project}` : name}
      label={t('material.collectionLabel', { name, scope: of('material.scopePrefix'), count })}
      tip={t('material.collectionTitle', { scope: of('material.scopeTitlePrefix'), count })}
      active={active}
      onSelect={onSelect}
      onDrop={onDrop}
    />
  );
}

/**
 * A button for one place, which takes drops while onDrop is given. Without a tip of its own it
 * shows the name as its tooltip.
 */
function Source({
  icon,
  name,
  label,
  tip = name,
  active,
  onSelect,
  onDrop,
}: {
  icon: IconName;
  name: string;
  label?: string;
  tip?: string;
  active: boolean;
  onSelect(): void;
  /** Only while materials are dragged that it takes. */
  onDrop?(): void;
}): ReactNode {
  // Set whenever a drag enters, even if nothing can be dropped. The class name therefore checks
  // onDrop too, which also ends the highlight if onDrop goes away.
  const [isTarget, setTarget] = useState(false);
  const letDrop = (event: DragEvent) => {
    if (!onDrop) return;
    // Browsers refuse a drop unless dragenter and dragover are cancelled, so this line accepts the
    // drag and the early return above declines it.
    event.preventDefault();
    event.dataTransfer.dropEffect = 'copy';
  };
  return (
    <button
      type="button"
      className={`material-source ${active ? 'is-active' : ''} ${onDrop && isTarget ? 'is-target' : ''}`}
      aria-current={active ? 'page' : undefined}
      aria-label={label}
      title={tip}
      onClick={onSelect}
      onDragEnter={(event) => {
        setTarget(true);
        letDrop(event);
      }}
      onDragOver={letDrop}
      onDragLeave={() => setTarget(false)}
      onDrop={() => {
        // A drop is not followed by dragleave, so the highlight has to be cleared here as well.
        setTarget(false);
        onDrop?.();
      }}
    >
      <Icon name={icon} />
      <span className="cut">{name}</span>
    </button>
  );
}
