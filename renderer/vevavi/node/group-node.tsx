import {
  type CSSProperties,
  type KeyboardEvent,
  type ReactNode,
  type RefObject,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import { useLocale } from '../../app/locale/locale-provider.js';
import { textLanguage } from '../../app/locale/text-language.js';
import { useActiveSession } from '../../app/replica/use-workspace.js';
import { Icon } from '../../app/ui/icon.js';
import { IconButton } from '../../app/ui/icon-button.js';
import { useNewest } from '../../app/ui/use-newest.js';
import { type CreativeNodeData, isUnderWayAt } from '../context/creative-node-data.js';
import { useVevaviView, useWindowParts } from '../context/window-parts.js';
import { VevaviNodeThumbnail } from '../rules/vevavi-node-thumbnail.js';
import { WorkState } from './creative-node-body.js';

/** A tinted part of the canvas with its name, or four small pictures while it is collapsed. */
export function GroupNode({ id, data }: { id: string; data: CreativeNodeData }): ReactNode {
  const { t } = useLocale();
  const { replica, view } = useWindowParts();
  const sessionId = useActiveSession((session) => session.id);
  const isRenamed = useVevaviView(({ renamingGroupId }) => renamingGroupId === id);
  const { title, groupPreviewNodes = [], groupHeadRoom = 56 } = data;
  const collapsed = Boolean(data.collapsed);
  const toggleLabel = t(collapsed ? 'node.expandGroup' : 'node.collapseGroup', { title });
  return (
    <section
      className={`creative-node creative-node--group ${collapsed ? 'is-collapsed' : ''} ${isUnderWayAt(data.work) ? 'is-agent-running' : ''}`}
      data-drop={t('vevavi.group.dropInside')}
      style={{ '--head-room': `${groupHeadRoom}px` } as CSSProperties}
    >
      {collapsed && data.work && data.work !== 'failed' && (
        <div className="row creative-node__title">
          <WorkState work={data.work} />
        </div>
      )}
      <header className="row group-head">
        {/* Before the name, whose length differs with the room: a second press takes the first one back. */}
        <IconButton
          icon="chevron"
          label={toggleLabel}
          className="group-toggle icon-btn--small nodrag"
          iconClassName={`icon--small ${collapsed ? '' : 'icon--down'}`}
          aria-expanded={!collapsed}
          onDoubleClick={(event) => event.stopPropagation()}
          onClick={({ shiftKey, ctrlKey, metaKey }) => {
            // That adds the group to the selection, wherever it is pressed.
            if (shiftKey || ctrlKey || metaKey) return;
            void replica.invoke({ type: 'vevavi.group.setCollapsed', sessionId, groupId: id, collapsed: !collapsed });
          }}
        />
        {isRenamed ? (
          <GroupTitleField id={id} data={data} />
        ) : (
          // biome-ignore lint/a11y/noStaticElementInteractions: the group's menu renames it by keyboard.
          <span
            className="group-head__title cut"
            lang={textLanguage(title)}
            title={t('node.doubleClickRename')}
            onDoubleClick={(event) => {
              event.stopPropagation();
              view.update({ renamingGroupId: id });
            }}
          >
            {title}
          </span>
        )}
        <MemberCount data={data} />
      </header>
      {!collapsed && isEmptyGroup(data) && (
        <section className="group-empty" aria-label={t('node.emptyGroupDropzone')}>
          <Icon name="collection" />
          <span>{t('node.dropHere')}</span>
        </section>
      )}
      {collapsed && groupPreviewNodes.length > 0 && (
        <div className="group-thumbs" data-count={groupPreviewNodes.length}>
          {groupPreviewNodes.map((node) => (
            <VevaviNodeThumbnail key={node.id} node={node} />
          ))}
        </div>
      )}
    </section>
  );
}

/** How older records say that a group has no members. */
const emptyGroupBadge = '0 个节点';

function isEmptyGroup({ groupMemberCount, badge }: CreativeNodeData): boolean {
  return typeof groupMemberCount === 'number' ? groupMemberCount === 0 : badge === emptyGroupBadge;
}

function MemberCount({ data: { groupMemberCount: count, badge } }: { data: CreativeNodeData }): ReactNode {
  const { t } = useLocale();
  const text = typeof count === 'number' ? t('node.groupCount', { count }) : badge;
  return text ? <span className="count">{text}</span> : null;
}

/** Shows the title as it is until the user writes; from then on what was written stays, whoever else renames it. */
function GroupTitleField({ id, data }: { id: string; data: CreativeNodeData }): ReactNode {
  const { t } = useLocale();
  const { replica, view } = useWindowParts();
  const sessionId = useActiveSession((session) => session.id);
  const [written, setWritten] = useState<string>();
  // The field leaves the page when it is done, and loses the focus by that.
  const isDone = useRef(false);
  const finish = (text = data.title) => {
    if (isDone.current) return;
    isDone.current = true;
    view.update(({ renamingGroupId }) => (renamingGroupId === id ? { renamingGroupId: undefined } : {}));
    const title = text.replace(/\s+/g, ' ').trim();
    if (!title || title === data.title) return;
    void replica.invoke({ type: 'vevavi.node.update', sessionId, nodeId: id, title });
  };
  useWhenTakenAway(() => finish(written));
  const field = useRef<HTMLInputElement>(null);
  const { translate, isRaised } = useInSight(field);
  const onKeyDown = (event: KeyboardEvent<HTMLInputElement>) => {
    // An input method takes Enter and Escape for itself while it composes.
    if (event.nativeEvent.isComposing || (event.key !== 'Enter' && event.key !== 'Escape')) return;
    event.stopPropagation();
    finish(event.key === 'Enter' ? written : undefined);
    // The next keys are for the group, also when it has just been made.
    view.selectNodes([id]);
    event.currentTarget.closest<HTMLElement>('.react-flow__node')?.focus({ preventScroll: true });
  };
  return (
    <input
      ref={field}
      className={`input nodrag nopan ${written === undefined ? 'is-unwritten' : ''} ${isRaised ? 'is-raised' : ''}`}
      style={{ translate }}
      aria-label={t('node.groupName')}
      value={written ?? data.title}
      // biome-ignore lint/a11y/noAutofocus: the user has just asked to write here.
      autoFocus
      onFocus={(event) => event.currentTarget.select()}
      onChange={(event) => setWritten(event.currentTarget.value)}
      onKeyDown={onKeyDown}
      onBlur={() => finish(written)}
      onDoubleClick={(event) => event.stopPropagation()}
    />
  );
}

/** How far the tools at the upper edge of the canvas reach down. */
const toolsBottom = 56;
const sideMargin = 8;
/** How far a field goes up to be clear of the captions below it. Farther off it would not seem to be the name any more. */
const mostLifted = 12;
/** The ring around a field with the focus. */
const ringWidth = 3;

/**
 * Moves a field into the visible part of its frame where it would open under the tools of the canvas or out of sight, and
 * clear of the captions below it. Says whether it has to lie above the cards there.
 */
function useInSight(field: RefObject<HTMLElement | null>): { translate?: string; isRaised: boolean } {
  const [move, setMove] = useState({ right: 0, down: 0, isCovered: false });
  useLayoutEffect(() => {
    const place = field.current?.getBoundingClientRect();
    const stage = field.current?.closest('.react-flow')?.getBoundingClientRect();
    if (!place?.width || !stage) return;
    const [left, right] = [stage.left + sideMargin - place.left, stage.right - sideMargin - place.right];
    const coversAt = (down: number) =>
      [0.05, 0.3, 0.5, 0.7, 0.95].flatMap((right) => {
        const top = document.elementFromPoint(place.left + right * place.width, place.top + down * place.height);
        const node = top?.closest('.react-flow__node');
        return node && !node.contains(field.current) ? [top?.closest('.creative-node__title') ?? node] : [];
      });
    const below = coversAt(1 + ringWidth / place.height).map((caption) => caption.getBoundingClientRect());
    const lift = Math.max(0, ...below.map(({ top }) => place.bottom + ringWidth - top));
    const down = Math.max(0, stage.top + toolsBottom - place.top);
    const isLifted = lift <= mostLifted && place.top - lift >= stage.top + toolsBottom;
    // Shares of its own size are right at each zoom.
    setMove({
      right: Math.max(left, Math.min(0, right)) / place.width,
      down: (isLifted ? -lift : down) / place.height,
      // Another card may hide the upper part of the letters.
      isCovered: !isLifted || [0.15, 0.5].some((down) => coversAt(down).length > 0),
    });
  }, [field]);
  const { right, down, isCovered } = move;
  return { translate: right || down ? `${100 * right}% ${100 * down}%` : undefined, isRaised: isCovered };
}

/**
 * Runs when the group is taken away. On a large canvas one that leaves the view leaves the page as well, and no field
 * there loses the focus first.
 */
function useWhenTakenAway(run: () => void): void {
  const newest = useNewest(run);
  useEffect(() => () => newest.current(), [newest]);
}
