/*
 * Two rows of buttons, for the language and for the appearance, where the pressed one marks the
 * choice in force. The language lives in the locale provider, so this code holds no copy of it;
 * the appearance is held in a state here and in a store.
 */
import { type ReactNode, useState } from 'react';
import { supportedLocales } from '../../../shared/copy/locale.js';
import { type AppearanceChoice, appearanceStore } from '../../app/bridge/appearance-store.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { Icon, type IconName } from '../../app/ui/icon.js';
import { Setting } from './setting.js';

/**
 * The lang attribute tells browsers and screen readers which language a button stands for,
 * whatever the page's own is.
 */
export function LanguageSetting(): ReactNode {
  const { locale, setLocale, t } = useLocale();
  return (
    <Setting title={t('common.language')} status={t('settings.general.language.description')}>
      <fieldset className="segments" aria-label={t('common.language')}>
        {supportedLocales.map((each) => (
          <button key={each} type="button" lang={each} aria-pressed={each === locale} onClick={() => setLocale(each)}>
            {t(`common.languages.${each}`)}
          </button>
        ))}
      </fieldset>
    </Setting>
  );
}

/**
 * The order here is the order of the buttons, and a choice is also the end of its message key.
 */
const appearances: readonly { choice: AppearanceChoice; icon: IconName }[] = [
  { choice: 'system', icon: 'settings' },
  { choice: 'light', icon: 'sun' },
  { choice: 'dark', icon: 'moon' },
];

export function AppearanceSetting(): ReactNode {
  const { t } = useLocale();
  const [chosen, setChosen] = useState(() => appearanceStore.read());
  const choose = (choice: AppearanceChoice) => {
    // The state moves the pressed mark at once; the store, read just at mounting, would not cause
    // a render.
    setChosen(choice);
    appearanceStore.choose(choice);
  };
  return (
    <Setting title={t('settings.general.appearance')}>
      <fieldset className="segments" aria-label={t('settings.general.appearance.label')}>
        {appearances.map(({ choice, icon }) => (
          <button key={choice} type="button" aria-pressed={choice === chosen} onClick={() => choose(choice)}>
            <Icon name={icon} className="icon--small" />
            {t(`settings.general.appearance.${choice}`)}
          </button>
        ))}
      </fieldset>
    </Setting>
  );
}
