import type { ReactNode } from 'react';
import type {
  MaterialLibraryCollection,
  MaterialLibraryOptions,
  MaterialLibraryPage,
  MaterialLibraryScope,
} from '../../../shared/contracts/assets.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { shownProjectName } from '../../app/locale/sample-names.js';
import { Icon, type IconName } from '../../app/ui/icon.js';
import { IconButton } from '../../app/ui/icon-button.js';
import { useScopeName } from './use-scope-name.js';

/** Where to look: in everything, the favourites, one library or one collection. */
export function MaterialSources({
  page,
  isNaming,
  onQuery,
  onNewCollection,
}: {
  page: MaterialLibraryPage;
  /** True while the user names a new collection. */
  isNaming: boolean;
  onQuery(change: MaterialLibraryOptions): void;
  onNewCollection(): void;
}): ReactNode {
  const { t } = useLocale();
  const scopeName = useScopeName();
  const { scopeId, collectionId, favoriteOnly } = page;
  const show = (change: MaterialLibraryOptions) =>
    onQuery({ scopeId: undefined, collectionId: undefined, favoriteOnly: undefined, ...change });
  return (
    <nav aria-label={t('material.sources')}>
      <Source
        icon="library"
        name={t('material.allAssets')}
        active={!scopeId && !collectionId && !favoriteOnly}
        onSelect={() => show({})}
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
        return (
          <CollectionSource
            key={collection.id}
            collection={collection}
            scope={scope}
            active={!favoriteOnly && collectionId === collection.id}
            onSelect={() => show({ scopeId: scope?.id, collectionId: collection.id })}
          />
        );
      })}
    </nav>
  );
}

function CollectionSource({
  collection: { name, memberCount: count, projectName },
  scope,
  active,
  onSelect,
}: {
  collection: MaterialLibraryCollection;
  scope?: MaterialLibraryScope;
  active: boolean;
  onSelect(): void;
}): ReactNode {
  const { t } = useLocale();
  const scopeName = useScopeName();
  const project = projectName && shownProjectName(projectName, t);
  const owner = scope ? scopeName(scope) : project;
  const of = (key: 'material.scopePrefix' | 'material.scopeTitlePrefix') => (owner ? t(key, { scope: owner }) : '');
  return (
    <Source
      icon="collection"
      name={project ? `${name} · ${project}` : name}
      label={t('material.collectionLabel', { name, scope: of('material.scopePrefix'), count })}
      tip={t('material.collectionTitle', { scope: of('material.scopeTitlePrefix'), count })}
      active={active}
      onSelect={onSelect}
    />
  );
}

function Source({
  icon,
  name,
  label,
  tip = name,
  active,
  onSelect,
}: {
  icon: IconName;
  name: string;
  label?: string;
  tip?: string;
  active: boolean;
  onSelect(): void;
}): ReactNode {
  return (
    <button
      type="button"
      className={`material-source ${active ? 'is-active' : ''}`}
      aria-current={active ? 'page' : undefined}
      aria-label={label}
      title={tip}
      onClick={onSelect}
    >
      <Icon name={icon} />
      <span className="cut">{name}</span>
    </button>
  );
}
