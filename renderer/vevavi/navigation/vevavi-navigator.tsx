/*
 * Lists the cards of the canvas, narrowed by a search, and goes to the one that is chosen. Key
 * presses in the search field bubble to the section, which moves the active entry, while the field
 * names that entry to assistive technology by its id. The query and the pointed id are kept as
 * state; the entries and the active one are derived from them. The list draws a window of the
 * entries and reports pointing and choosing back to the navigator.
 */
import './navigation.css';
import { useVirtualizer } from '@tanstack/react-virtual';
import { Panel } from '@xyflow/react';
import { type KeyboardEvent, type ReactNode, useEffect, useId, useMemo, useRef, useState } from 'react';
import type { VevaviNode } from '../../../shared/contracts/vevavi.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { textLanguage } from '../../app/locale/text-language.js';
import { SearchField } from '../../app/ui/search-field.js';
import { useReturnedFocus } from '../../app/ui/use-returned-focus.js';
import { nodeListLabel } from '../rules/node-kind-label.js';
import { nodeTitle } from '../rules/node-title.js';
import { VevaviNodeThumbnail } from '../rules/vevavi-node-thumbnail.js';
import { cyclicNeighbour, navigatorEntries } from './navigator-entries.js';

/** The height of `.navigator__entry`. */
const entryHeight = 44;

/** Finds a card by its name, kind or content, and goes there. Stands inside the graph view. */
export function VevaviNavigator({
  nodes,
  selectedNodeIds,
  onFocusNode,
  onClose,
}: {
  nodes: VevaviNode[];
  selectedNodeIds: string[];
  onFocusNode(nodeId: string): void;
  onClose(): void;
}): ReactNode {
  const { t, locale } = useLocale();
  const listId = useId();
  useReturnedFocus(true);
  const [query, setQuery] = useState('');
  const [pointedId, setPointedId] = useState<string>();
  const entries = useMemo(() => navigatorEntries(nodes, query, locale), [nodes, query, locale]);
  const ids = useMemo(() => entries.map(({ id }) => id), [entries]);
  // Who searches wants the best match, not the card where they are.
  const known = query.trim() ? [pointedId] : [pointedId, ...selectedNodeIds];
  // An id that the search has filtered out is passed over, so the active entry is one that is
  // listed, or undefined when the list is empty. With cards a, b and c, nothing pointed at and c
  // selected, an empty query makes c active; a query that leaves a and c makes a active.
  const activeId = known.find((id) => id !== undefined && ids.includes(id)) ?? ids[0];
  const optionId = (nodeId: string) => `${listId}-${nodeId}`;

  const choose = (nodeId: string | undefined) => {
    // Enter in an empty list arrives here without an id, and the navigator stays open.
    if (nodeId === undefined) return;
    onFocusNode(nodeId);
    onClose();
  };
  const onKeyDown = (event: KeyboardEvent) => {
    // An input method takes Enter, Escape and the arrows for itself while it composes.
    if (event.nativeEvent.isComposing) return;
    if (event.key === 'Escape') {
      // Escape is used up here and does not bubble on to handlers further out.
      event.stopPropagation();
      onClose();
      return;
    }
    const moves: Readonly<Record<string, () => void>> = {
      // The step starts from the active entry, not from the pointed id, which is undefined until
      // something is pointed at. So the first arrow press moves on from the selected card or the
      // first entry.
      ArrowDown: () => setPointedId(cyclicNeighbour(ids, activeId, 1)),
      ArrowUp: () => setPointedId(cyclicNeighbour(ids, activeId, -1)),
      Home: () => setPointedId(ids[0]),
      End: () => setPointedId(ids.at(-1)),
      Enter: () => choose(activeId),
    };
    const move = moves[event.key];
    // Keys without a move keep their default, so typing still reaches the field. The handled ones
    // lose it, or Home and End would also move the text cursor.
    if (!move) return;
    event.preventDefault();
    move();
  };

  return (
    <Panel position="bottom-left" className="stage-aid">
      <section className="navigator" aria-label={t('vevaviView.navigator')} onKeyDown={onKeyDown}>
        <SearchField
          role="combobox"
          aria-label={t('navigator.searchLabel')}
          aria-expanded="true"
          aria-controls={listId}
          aria-activedescendant={activeId && optionId(activeId)}
          placeholder={t('navigator.searchPlaceholder')}
          value={query}
          autoFocus
          onSearch={(words) => {
            setQuery(words);
            // A pointed id that still matched would stay active. Without it, the first result of
            // the new query takes over.
            setPointedId(undefined);
          }}
        />
        <p className="menu__head">
          {t(query.trim() ? 'navigator.searchResults' : 'navigator.vevaviOrder')} <span>{entries.length}</span>
        </p>
        {entries.length ? (
          <EntryList
            id={listId}
            entries={entries}
            activeId={activeId}
            selectedNodeIds={selectedNodeIds}
            optionId={optionId}
            onPoint={setPointedId}
            onChoose={choose}
          />
        ) : (
          <p className="navigator__empty">{t(nodes.length ? 'navigator.noMatch' : 'navigator.empty')}</p>
        )}
      </section>
    </Panel>
  );
}

/** Draws only the entries in view: a canvas holds thousands of cards. */
function EntryList(props: {
  id: string;
  entries: VevaviNode[];
  activeId?: string;
  selectedNodeIds: string[];
  optionId(nodeId: string): string;
  onPoint(nodeId: string): void;
  onChoose(nodeId: string): void;
}): ReactNode {
  const { entries, activeId } = props;
  const { t, locale } = useLocale();
  const list = useRef<HTMLDivElement>(null);
  const virtualizer = useVirtualizer({
    count: entries.length,
    getScrollElement: () => list.current,
    // The entries are not measured, so their places and the total height rest on this number
    // alone: the entry at index 10 starts at 440 pixels. It has to agree with the stylesheet, or
    // entries overlap or leave gaps.
    estimateSize: () => entryHeight,
    overscan: 4,
  });
  const activeIndex = entries.findIndex(({ id }) => id === activeId);
  useEffect(() => {
    // With 'auto' an entry that is already in full view causes no scrolling, so pointing at it
    // does not move the list under the pointer. An index of -1 means that there is no active entry
    // to show.
    if (activeIndex >= 0) virtualizer.scrollToIndex(activeIndex, { align: 'auto' });
  }, [virtualizer, activeIndex]);
  return (
    <div
      ref={list}
      id={props.id}
      className="navigator__list"
      role="listbox"
      // The keys of the search field move in it. A browser would stop at whatever scrolls.
      tabIndex={-1}
      aria-label={t('navigator.nodes')}
    >
      <div style={{ height: virtualizer.getTotalSize() }}>
        {virtualizer.getVirtualItems().map(({ index, start }) => {
          const node = entries[index];
          if (!node) return null;
          const title = nodeTitle(node, t);
          // Most of a long list is not in the document, so each option states the full count and
          // its own place, counted from one: index 10 is announced as 11.
          return (
            <button
              key={node.id}
              type="button"
              role="option"
              id={props.optionId(node.id)}
              className={`navigator__entry menu__item ${node.id === activeId ? 'is-active' : ''}`}
              tabIndex={-1}
              aria-selected={props.selectedNodeIds.includes(node.id)}
              aria-setsize={entries.length}
              aria-posinset={index + 1}
              title={t('navigator.focusNode', { title })}
              style={{ transform: `translateY(${start}px)` }}
              // Entries that scroll under a resting pointer are not pointed at.
              onPointerMove={() => props.onPoint(node.id)}
              onClick={() => props.onChoose(node.id)}
            >
              <VevaviNodeThumbnail node={node} />
              <span className="cut" lang={textLanguage(title)}>
                {title}
              </span>
              <span className="key">{nodeListLabel(node, locale)}</span>
            </button>
          );
        })}
      </div>
    </div>
  );
}
