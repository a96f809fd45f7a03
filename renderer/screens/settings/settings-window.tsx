/*
 * Draws the settings window: a navigation with one button per section, the chosen section beside
 * it, and the last failure below. The window holds the state from useSettingsReplica and hands it
 * down through SettingsReplicaContext, because the parts of a section are drawn without props. A
 * settings target from the host overrides what the user has chosen and leads back to the first
 * section.
 */
import './settings.css';
import { type ReactNode, useEffect, useState } from 'react';
import { flushSync } from 'react-dom';
import { useLocale } from '../../app/locale/locale-provider.js';
import { trackTelemetry } from '../../app/replica/track-telemetry.js';
import { BrandHeader } from '../../app/ui/brand-logo.js';
import { type SettingsSection, settingsSections } from './settings-sections.js';
import { SettingsReplicaContext, useSettingsReplica } from './use-settings-replica.js';
import { focusSettingsTarget, useSettingsTarget } from './use-settings-target.js';

export function SettingsWindow(): ReactNode {
  const { t } = useLocale();
  const replica = useSettingsReplica();
  // The first entry of the list is both the section shown at the start and the one where every
  // target is looked for, so its place in the list matters.
  const [general] = settingsSections;
  const [section, setSection] = useState(general);
  useSettingsTarget((target) => {
    // The section has to be drawn before the next frame looks for the button by its id, or nothing
    // would get the focus.
    flushSync(() => setSection(general));
    requestAnimationFrame(() => focusSettingsTarget(target));
  });
  useEffect(() => {
    document.title = `${t('settings.title')} · Ambrel Vevavi`;
  }, [t]);
  useEffect(() => trackTelemetry('settings.open', { source: 'settings_window' }), []);
  // Also runs on the first draw, so opening the window sends this event as well as settings.open.
  useEffect(() => trackTelemetry('settings.section.view', { section: section.id }), [section]);

  return (
    <div className="settings">
      <nav className="settings__nav" aria-label={t('settings.nav.label')}>
        <BrandHeader />
        <h1>{t('settings.title')}</h1>
        {settingsSections.map((each) => (
          <button
            key={each.id}
            type="button"
            aria-current={each === section ? 'page' : undefined}
            onClick={() => setSection(each)}
          >
            {t(each.title)}
          </button>
        ))}
      </nav>
      <SettingsReplicaContext value={replica}>
        {/* A new element for each section, so that each starts at its top. */}
        <SectionContent key={section.id} section={section} />
      </SettingsReplicaContext>
      {replica.failure && (
        <p className="settings__failure" role="alert">
          {replica.failure(t)}
        </p>
      )}
    </div>
  );
}

function SectionContent({ section: { eyebrow, title, description, parts } }: { section: SettingsSection }): ReactNode {
  const { t } = useLocale();
  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: long lists without any button are scrolled by keys.
    <main className="settings__content" tabIndex={0}>
      <header>
        <p className="eyebrow">{eyebrow}</p>
        <h2>{t(title)}</h2>
        <p>{t(description)}</p>
      </header>
      {parts.map((Part, index) => (
        <Part key={index} />
      ))}
    </main>
  );
}
