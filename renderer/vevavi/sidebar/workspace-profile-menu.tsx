import './sidebar.css';
import { type MouseEvent, type ReactNode, useLayoutEffect, useRef, useState } from 'react';
import { useLocale } from '../../app/locale/locale-provider.js';
import { Dialog, DialogHead } from '../../app/ui/dialog.js';
import { Icon } from '../../app/ui/icon.js';
import { moveFocus } from '../../app/ui/move-focus.js';
import { PresenceLayer } from '../../app/ui/presence-layer.js';
import { useFocusScheduler } from '../../app/ui/use-focus-scheduler.js';
import { useMenuAtButton } from '../../app/ui/use-menu-at-button.js';
import type { PresencePhase } from '../../app/ui/use-presence-transition.js';
import { SignInAgain } from '../../screens/auth/sign-in-again.js';
import type { AccountProfile } from '../context/window-parts.js';

export function WorkspaceProfileMenu(props: {
  profile?: AccountProfile;
  /** Whether the menu is open. Without it the menu keeps its own state. */
  open?: boolean;
  onOpenChange?(open: boolean): void;
  onOpenTools(): void;
  onOpenSettings(): void;
  onSignOut?(): void;
  /** Tells whether the agent is at work: then the user is asked before. */
  isAgentAtWork?(): boolean;
}): ReactNode {
  const { profile } = props;
  const { t } = useLocale();
  const [ownOpen, setOwnOpen] = useState(false);
  const [isLeaving, setLeaving] = useState(false);
  const open = props.open ?? ownOpen;
  const firstItem = useRef<HTMLButtonElement>(null);
  const focusFirstItem = useFocusScheduler(firstItem);

  const setOpen = (next: boolean) => {
    setOwnOpen(next);
    props.onOpenChange?.(next);
  };
  const { container, button } = useMenuAtButton(open, () => setOpen(false));
  const toggle = (event: MouseEvent) => {
    setOpen(!open);
    // No pointer pressed it: the keys that did go on in the menu.
    if (!open && event.detail === 0) focusFirstItem();
  };
  const choosing = (action: (() => void) | undefined) => () => {
    setOpen(false);
    action?.();
  };

  const identity = profile?.identity;
  const name = identity || t(profile?.signedIn ? 'account.signedIn' : 'account.account');
  return (
    <div ref={container} className="account">
      <button
        ref={button}
        type="button"
        className="btn"
        aria-label={t('account.named', { name })}
        title={identity || t('account.account')}
        aria-haspopup="menu"
        aria-expanded={open}
        onPointerDown={(event) => event.stopPropagation()}
        onClick={toggle}
      >
        <Icon name="user" />
        <span className="cut">{name}</span>
        <Icon name="chevron" className="icon--small icon--down" />
      </button>
      <div
        className={`menu account-menu ${open ? 'is-open' : ''}`}
        role="menu"
        tabIndex={-1}
        aria-label={t('account.menu')}
        aria-hidden={!open || undefined}
        inert={!open}
        onPointerDown={(event) => event.stopPropagation()}
        onKeyDown={moveFocus}
      >
        <button
          ref={firstItem}
          type="button"
          role="menuitem"
          className="menu__item"
          title={t('account.toolsTitle')}
          onClick={choosing(props.onOpenTools)}
        >
          <span className="cut" title={identity}>
            {identity || t(profile?.signedIn ? 'account.signedIn' : 'account.signedOut')}
          </span>
          <Icon name="chevron" className="icon--small" />
        </button>
        <p className="account-menu__usage">
          <span>{t('account.remainingUsage')}</span>
          <strong>{formatUsageAmount(profile?.remainingUsage)}</strong>
        </p>
        {profile?.needsSignIn && (
          <SignInAgain role="menuitem" className="menu__item has-divider" onPress={() => setOpen(false)}>
            <Icon name="user" />
          </SignInAgain>
        )}
        <button
          type="button"
          role="menuitem"
          className="menu__item has-divider"
          title={t('account.settings')}
          onClick={choosing(props.onOpenSettings)}
        >
          <Icon name="settings" />
          <span>{t('account.settings')}</span>
        </button>
        <button
          type="button"
          role="menuitem"
          className="menu__item is-danger"
          title={t(props.onSignOut ? 'account.signOut' : 'account.signOutDisabled')}
          disabled={!props.onSignOut}
          onClick={choosing(() => (props.isAgentAtWork?.() ? setLeaving(true) : props.onSignOut?.()))}
        >
          <Icon name="logout" />
          <span>{t('account.signOut')}</span>
        </button>
      </div>
      <PresenceLayer value={isLeaving || undefined} modal>
        {(_, phase) => (
          <SignOutDialog
            phase={phase}
            onCancel={() => setLeaving(false)}
            onConfirm={() => {
              setLeaving(false);
              props.onSignOut?.();
            }}
          />
        )}
      </PresenceLayer>
    </div>
  );
}

/** Formats an amount, the same in both languages. */
export function formatUsageAmount(amount?: number): string {
  if (amount === undefined || !Number.isFinite(amount)) return '—';
  return amount.toLocaleString('zh-CN', { maximumFractionDigits: 2 });
}

/** Asks while an agent is at work, which cannot go on without the account. The safe answer has the focus. */
function SignOutDialog({
  phase,
  onCancel,
  onConfirm,
}: {
  phase: PresencePhase;
  onCancel(): void;
  onConfirm(): void;
}): ReactNode {
  const { t } = useLocale();
  const cancel = useRef<HTMLButtonElement>(null);
  useLayoutEffect(() => cancel.current?.focus({ preventScroll: true }), []);
  return (
    <Dialog phase={phase} onClose={onCancel} onSubmit={onConfirm}>
      <DialogHead eyebrow={t('account.signOut')} heading={t('signOut.agentAtWork')} />
      <p>{t('signOut.pauses')}</p>
      <footer className="dialog__foot">
        <button ref={cancel} type="button" className="btn btn--line" onClick={onCancel}>
          {t('common.cancel')}
        </button>
        <button type="submit" className="btn btn--solid">
          {t('signOut.confirm')}
        </button>
      </footer>
    </Dialog>
  );
}
