/*
 * Offers the two approval modes in a footer menu and reports the chosen id through `onSelect`. The
 * open state and the lock pass straight through to `FooterMenu`. A choice does not call `onToggle`
 * here, so closing the menu afterwards is up to the owner.
 */
import type { ReactNode } from 'react';
import type { ApprovalMode } from '../../../shared/contracts/workspace.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { ChoiceList, ListedChoice } from '../../app/ui/choice-list.js';
import { FooterMenu, type FooterMenuProps } from './footer-menu.js';

export interface ModeMenuProps extends FooterMenuProps {
  mode: ApprovalMode;
  /** Something is allowed for good, until the user chooses to be asked. */
  hasStandingApproval?: boolean;
  onSelect(mode: ApprovalMode): void;
}

/**
 * The first entry is also the fallback for an unknown mode. `as const` keeps ids and message keys
 * as literal types, so a misspelt one fails type checking.
 */
const modes = [
  { id: 'smart', label: 'agent.mode.smart', detail: 'agent.mode.smartDetail' },
  { id: 'allow_all', label: 'agent.mode.auto', detail: 'agent.mode.autoDetail' },
] as const;

/** Whether the agent asks before it acts. */
export function ModeMenu({ mode, hasStandingApproval, onSelect, ...menu }: ModeMenuProps): ReactNode {
  const { t } = useLocale();
  // Always one of the entries above, so comparing by identity below marks exactly one row as
  // chosen.
  const current = modes.find(({ id }) => id === mode) ?? modes[0];
  return (
    <FooterMenu
      {...menu}
      name={t('agent.mode.label')}
      title={t(menu.locked ? 'agent.mode.lockedTitle' : 'agent.mode.title')}
      text={t(current.label)}
    >
      <ChoiceList label={t('agent.mode.menu')} className="mode-menu">
        {modes.map((option) => (
          <ListedChoice
            key={option.id}
            isChosen={option === current}
            className="menu__item--two"
            onClick={() => onSelect(option.id)}
          >
            <span>
              {t(option.label)}
              <small>
                {t(hasStandingApproval && option.id === 'smart' ? 'agent.mode.smartAgainDetail' : option.detail)}
              </small>
            </span>
          </ListedChoice>
        ))}
      </ChoiceList>
    </FooterMenu>
  );
}
