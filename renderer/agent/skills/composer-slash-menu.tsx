/*
 * Offers the commands and skills that fit what the user types after a "/". slashMenuItems brings
 * both into one item shape, filters them and puts commands first. ComposerSlashMenu passes the
 * result to ComposerMenu, which handles keys and the active row, and the chosen item goes back
 * through onChoose.
 */
import { type ReactNode, useMemo } from 'react';
import type { PiSkillSummary } from '../../../shared/contracts/skills.js';
import type { AppLocale } from '../../../shared/copy/locale.js';
import { holdsWords } from '../../../shared/values/find-words.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { translate } from '../../app/locale/translate.js';
import { Icon } from '../../app/ui/icon.js';
import { ComposerMenu, type ComposerMenuControls } from './composer-menu.js';
import { skillCopy } from './skill-copy.js';
import { skillFavorites } from './skill-favorites.js';

export interface SlashMenuItem {
  kind: 'command' | 'skill';
  id: string;
  name: string;
  title: string;
  description: string;
  /** The command as the row shows it. */
  invocation: string;
  /** The command as it goes into the composer: with a blank where something is to follow. */
  input: string;
  /**
   * Set for skills only; commands leave it undefined and show no sign.
   */
  favorite?: boolean;
}

/**
 * takesArgument puts a blank after the command in the composer: "/new " but "/help".
 */
const commands = [
  { name: 'help' },
  { name: 'new', takesArgument: true },
  { name: 'sessions' },
  { name: 'resume', takesArgument: true },
  { name: 'fork', takesArgument: true },
  { name: 'model', takesArgument: true },
] as const;

/**
 * Limits the skills alone, and only after filtering, so a match far down the list can still
 * appear.
 */
const mostSkills = 8;

export function slashMenuItems(input: {
  skills: PiSkillSummary[];
  favorites: ReadonlySet<string>;
  query: string;
  locale: AppLocale;
}): SlashMenuItem[] {
  // The query comes without its slash. "skill:st" becomes "/skill:st", with which the invocation
  // "/skill:still-life" begins, even if title and description do not fit.
  const { skills, favorites, query, locale } = input;
  // Users also type what the row shows: "/skill:…".
  const matches = ({ name, title, description, invocation }: SlashMenuItem) =>
    holdsWords(query, `${name} ${title} ${description}`) || invocation.startsWith(`/${query.toLowerCase()}`);
  // Two filters instead of a sort: within favorites and within the rest, the given order stays.
  // Favorites are thus the last to fall victim to the limit.
  const favoritesFirst = [
    ...skills.filter(({ name }) => favorites.has(name)),
    ...skills.filter(({ name }) => !favorites.has(name)),
  ];
  // Commands must stay together before the skills, because ComposerMenu writes a group heading
  // wherever the group changes from one row to the next.
  return [
    ...commands.map((command) => commandItem(command, locale)).filter(matches),
    ...favoritesFirst
      .map((skill) => skillItem(skill, favorites.has(skill.name), locale))
      .filter(matches)
      .slice(0, mostSkills),
  ];
}

function commandItem(command: (typeof commands)[number], locale: AppLocale): SlashMenuItem {
  const { name } = command;
  const invocation = `/${name}`;
  // The prefix in the id keeps a command apart from a skill, as ids serve as row keys.
  return {
    kind: 'command',
    id: `command:${name}`,
    name,
    title: translate(locale, `slashMenu.command.${name}.title`),
    description: translate(locale, `slashMenu.command.${name}.description`),
    invocation,
    input: 'takesArgument' in command ? `${invocation} ` : invocation,
  };
}

function skillItem(skill: PiSkillSummary, favorite: boolean, locale: AppLocale): SlashMenuItem {
  const { id, name } = skill;
  const invocation = `/skill:${name}`;
  // A skill always gets the blank, so that the user can go on with the request.
  return { kind: 'skill', id, name, ...skillCopy(skill, locale), invocation, input: `${invocation} `, favorite };
}

/** The commands and skills that fit what follows a "/". */
export function ComposerSlashMenu({
  skills,
  query,
  onChoose,
  ...controls
}: ComposerMenuControls & { skills: PiSkillSummary[]; query: string; onChoose(item: SlashMenuItem): void }): ReactNode {
  const { t, locale } = useLocale();
  // Favorites are read when the list is computed: on a new query, skill list or locale, not on
  // each render.
  const items = useMemo(
    () => slashMenuItems({ skills, favorites: skillFavorites.read(), query, locale }),
    [skills, query, locale],
  );
  // isWritten lets Enter send a finished command: for the query "help" the input "/help" is
  // already there. For "new" the input is "/new " with a blank, so Enter still chooses the row.
  return (
    <ComposerMenu
      {...controls}
      label={t('slashMenu.label')}
      emptyText={t('slashMenu.empty')}
      query={query}
      items={items}
      keyOf={({ id }) => id}
      groupOf={({ kind }) => t(kind === 'command' ? 'slashMenu.group.commands' : 'slashMenu.group.skills')}
      onChoose={onChoose}
      isWritten={({ input }) => input === `/${query}`}
    >
      {({ title, favorite, invocation }) => (
        <>
          <span className="cut">{title}</span>
          {favorite && (
            <span role="img" aria-label={t('common.favorited')}>
              <Icon name="favorite" className="icon--small" />
            </span>
          )}
          <span className="key">{invocation}</span>
        </>
      )}
    </ComposerMenu>
  );
}
