/*
 * Shows the account button with its menu, and the question that may come before signing out. The
 * menu is always rendered; while it is closed, it is inert and hidden from assistive technology.
 * Opening and closing go through setOpen, which keeps the component's own state and tells the
 * parent, whose `open` counts if it is given. An entry first closes the menu and then runs its
 * action. Signing out takes a detour through the dialog while an agent is at work.
 */
import './sidebar.css';
import { type MouseEvent, type ReactNode, useRef, useState } from 'react';
import { useLocale } from '../../app/locale/locale-provider.js';
import { Dialog, DialogFoot, DialogHead } from '../../app/ui/dialog.js';
import { Icon } from '../../app/ui/icon.js';
import { Menu } from '../../app/ui/menu.js';
import { PresenceLayer } from '../../app/ui/presence-layer.js';
import { useFocusScheduler } from '../../app/ui/use-focus-scheduler.js';
import { useMenuAtButton } from '../../app/ui/use-menu-at-button.js';
import type { PresencePhase } from '../../app/ui/use-presence-transition.js';
import { SignInAgain } from '../../screens/auth/sign-in-again.js';
import type { AccountProfile, WindowActions } from '../context/window-parts.js';

export function WorkspaceProfileMenu(props: {
  profile: AccountProfile;
  /** Whether the menu is open. Without it the menu keeps its own state. */
  open?: boolean;
  /**
   * Called with the wanted state on each opening and closing. A parent that gives `open` has to
   * take it over, or the menu stays as it was.
   */
  onOpenChange?(open: boolean): void;
  actions: WindowActions;
}): ReactNode {
  const { profile, actions } = props;
  const { identity } = profile;
  // Undefined for somebody who is not signed in, even if the action exists. The entry is then
  // disabled and shows another title.
  const signOut = profile.signedIn ? actions.signOut : undefined;
  const { t } = useLocale();
  const [ownOpen, setOwnOpen] = useState(false);
  const [isLeaving, setLeaving] = useState(false);
  // Only a missing `open` falls back to the own state; `false` from the parent means closed.
  const open = props.open ?? ownOpen;
  const firstItem = useRef<HTMLButtonElement>(null);
  const focusFirstItem = useFocusScheduler(firstItem);

  const setOpen = (next: boolean) => {
    setOwnOpen(next);
    props.onOpenChange?.(next);
  };
  const { container, button } = useMenuAtButton(open, () => setOpen(false));
  // After setOpen, `open` still has the value of this render, so `!open` means that the menu is
  // just being opened. A click made with Enter or Space has the detail 0, while one made with a
  // pointer counts from 1.
  const toggle = (event: MouseEvent) => {
    setOpen(!open);
    // No pointer pressed it: the keys that did go on in the menu.
    if (!open && event.detail === 0) focusFirstItem();
  };
  // Makes the click handler of an entry. An action that is missing still closes the menu.
  const choosing = (action: (() => void) | undefined) => () => {
    setOpen(false);
    action?.();
  };

  // An empty identity is treated like a missing one, and general words take its place.
  const name = identity || t(profile.signedIn ? 'account.signedIn' : 'account.account');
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
      <Menu
        label={t('account.menu')}
        className={`account-menu ${open ? 'is-open' : ''}`}
        takesFocus={false}
        aria-hidden={!open || undefined}
        inert={!open}
        onPointerDown={(event) => event.stopPropagation()}
      >
        <button
          ref={firstItem}
          type="button"
          role="menuitem"
          className="menu__item"
          title={t('account.toolsTitle')}
          onClick={choosing(actions.openTools)}
        >
          <span className="cut" title={identity}>
            {identity || t(profile.signedIn ? 'account.signedIn' : 'account.signedOut')}
          </span>
          <Icon name="chevron" className="icon--small" />
        </button>
        <p className="account-menu__usage">
          <span>{t('account.remainingUsage')}</span>
          <strong>{formatUsageAmount(profile.remainingUsage)}</strong>
        </p>
        {profile.needsSignIn && (
          <SignInAgain role="menuitem" className="menu__item has-divider" onPress={() => setOpen(false)}>
            <Icon name="user" />
          </SignInAgain>
        )}
        <button
          type="button"
          role="menuitem"
          className="menu__item has-divider"
          title={t('account.settings')}
          onClick={choosing(actions.openSettings)}
        >
          <Icon name="settings" />
          <span>{t('account.settings')}</span>
        </button>
        <button
          type="button"
          role="menuitem"
          className="menu__item is-danger"
          title={t(signOut ? 'account.signOut' : 'account.signOutDisabled')}
          disabled={!signOut}
          onClick={choosing(() => (actions.isAgentAtWork?.() ? setLeaving(true) : signOut?.()))}
        >
          <Icon name="logout" />
          <span>{t('account.signOut')}</span>
        </button>
      </Menu>
      <PresenceLayer value={isLeaving || undefined} modal>
        {(_, phase) => (
          <SignOutDialog
            phase={phase}
            onCancel={() => setLeaving(false)}
            onConfirm={() => {
              // The question is taken away first, so it does not stay open while the sign-out
              // runs.
              setLeaving(false);
              signOut?.();
            }}
          />
        )}
      </PresenceLayer>
    </div>
  );
}

/** Formats an amount, the same in both languages. */
export function formatUsageAmount(amount?: number): string {
  // Zero is a finite amount and reads "0"; the dash stands only for a missing, infinite or NaN
  // amount.
  if (amount === undefined || !Number.isFinite(amount)) return '—';
  // The locale is fixed, so the language of the app changes nothing: 4218.5 reads "4,218.5" and
  // 12.345 is rounded to "12.35".
  return amount.toLocaleString('zh-CN', { maximumFractionDigits: 2 });
}

/** Asks while an agent is at work, which cannot go on without the account. */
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
  return (
    <Dialog phase={phase} onClose={onCancel} onSubmit={onConfirm}>
      <DialogHead eyebrow={t('account.signOut')} heading={t('signOut.agentAtWork')} />
      <p>{t('signOut.pauses')}</p>
      <DialogFoot isWarning submitLabel={t('signOut.confirm')} />
    </Dialog>
  );
}
