/*
 * Starts a check of the components through a runtime command and puts the component snapshot into
 * words. The command's result is not used: the status and the disabled button follow the snapshot,
 * so a check begun elsewhere shows here as well. A command that fails goes to the failure that the
 * settings share.
 */
import type { ReactNode } from 'react';
import type { ComponentUpdateSnapshot } from '../../../shared/contracts/skills.js';
import { reportedFailure } from '../../app/errors/use-error-message.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import type { Translate } from '../../app/locale/translate.js';
import { invokeRuntimeCommand } from '../../app/replica/invoke-runtime-command.js';
import { Setting } from './setting.js';
import { trackedWithDuration } from './tracked-with-duration.js';
import { useSettings } from './use-settings-replica.js';

/** The official skills and the program that makes media: looks for newer ones and installs them. */
export function ComponentUpdatesSetting(): ReactNode {
  const { t } = useLocale();
  const { components, setFailure } = useSettings();
  const checking = components?.checking ?? false;

  const check = async () => {
    setFailure();
    try {
      await trackedWithDuration('component.update.check', () =>
        invokeRuntimeCommand({ type: 'component.updates.check' }),
      );
    } catch (error) {
      // The fallback key gives the words when the error itself has none for the user.
      setFailure(reportedFailure({ error, fallbackKey: 'settings.error.componentUpdates' }));
    }
  };
  return (
    <Setting title={t('settings.general.components.title')} status={<p role="status">{statusText(components, t)}</p>}>
      <button type="button" className="btn btn--line" disabled={checking} onClick={check}>
        {t(checking ? 'settings.general.appUpdate.action.checking' : 'settings.general.appUpdate.action.check')}
      </button>
    </Setting>
  );
}

/**
 * Taken from the skill package, but used for the CLI too, as both are told in the same way.
 */
type Component = ComponentUpdateSnapshot['skillPackage'];

function statusText(components: ComponentUpdateSnapshot | undefined, t: Translate): string {
  const { checking, checkedAt, skillPackage, cli } = components ?? {};
  if (checking) return t('settings.general.components.checking');
  if (!checkedAt) return t('settings.general.components.idle');
  // A missing component does not count as up to date. Two components with updated false give the
  // short text; take one away and the summary names both.
  if ([skillPackage, cli].every((component) => component && !('error' in component) && !component.updated)) {
    return t('settings.general.components.upToDate');
  }
  return t('settings.general.components.summary', {
    skillPackage: componentText(skillPackage, t),
    cli: componentText(cli, t),
  });
}

function componentText(component: Component, t: Translate): string {
  if (!component) return t('settings.general.components.state.carried');
  // This test must come before the version is read, since a failed component is told by its error
  // alone.
  if ('error' in component) return t('settings.general.components.state.failed');
  const { version = '—', updated } = component;
  return t(updated ? 'settings.general.components.state.updated' : 'settings.general.components.state.current', {
    version,
  });
}
