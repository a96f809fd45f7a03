/*
 * Lines up the skills button, the mode menu, the model menu and the send button below the
 * composer. It holds no state: each menu gets its own bundle of props from the owner, and sending
 * happens by submitting the surrounding form.
 */
import './composer-footer.css';
import type { ReactNode } from 'react';
import { useLocale } from '../../app/locale/locale-provider.js';
import { Icon } from '../../app/ui/icon.js';
import { IconButton } from '../../app/ui/icon-button.js';
import { ModeMenu, type ModeMenuProps } from './mode-menu.js';
import { ModelMenu, type ModelMenuProps } from './model-menu.js';

export interface ComposerFooterProps {
  /**
   * Disables the skills button alone; the menus follow the `locked` in their own props, and
   * sending follows `sendDisabled`.
   */
  blocked: boolean;
  sendDisabled: boolean;
  /** The message goes to the task that is running. */
  appendToRun: boolean;
  mode: ModeMenuProps;
  model: ModelMenuProps;
  onOpenSkills(): void;
}

export function ComposerFooter(props: ComposerFooterProps): ReactNode {
  // Changes the wording of the send button only. Both cases submit the form in the same way.
  const { appendToRun } = props;
  const { t } = useLocale();
  return (
    <div className="row composer__foot">
      <button
        type="button"
        className="btn btn--small"
        aria-label={t('agent.composer.openSkills')}
        disabled={props.blocked}
        onClick={props.onOpenSkills}
      >
        <Icon name="sparkle" />
        {t('agent.composer.skills')}
      </button>
      <ModeMenu {...props.mode} />
      <ModelMenu {...props.model} />
      <IconButton
        icon="send"
        label={t(appendToRun ? 'agent.send.append' : 'agent.send')}
        title={t(appendToRun ? 'agent.send.appendTitle' : 'agent.send')}
        className="icon-btn--solid"
        type="submit"
        disabled={props.sendDisabled}
      />
    </div>
  );
}
