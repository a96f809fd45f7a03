/*
 * Shows the sample workflows as a row of tabs with one of them drawn below, step by step. The
 * owner holds the drawn index; a tab reports its own index, and the button in the panel reports
 * the title of the canvas to open. Texts are message keys in the workflow and are translated here,
 * while the pictures are found by the workflow's id.
 */
import './featured.css';
import { type ReactNode, useId } from 'react';
import { useLocale } from '../../app/locale/locale-provider.js';
import { Icon } from '../../app/ui/icon.js';
import { type SampleWorkflow, sampleWorkflows } from './sample-workflows.js';
import { workflowPictures } from './workflow-pictures.js';

/** Workflows to try in the sample project. One of them is drawn from the deck and shows what it does. */
export function ProjectsDiscovery({
  drawnIndex,
  onSelect,
  onOpen,
}: {
  drawnIndex: number;
  onSelect(index: number): void;
  /**
   * Gets the canvas title as it stands in the sample project, not the translated heading.
   */
  onOpen(vevaviTitle: string): void;
}): ReactNode {
  const { t } = useLocale();
  const headingId = useId();
  // Links the tabs to the panel. One id is enough for all of them, as only one panel exists at a
  // time.
  const drawnId = useId();
  // An index outside the list gives undefined; the tabs are then drawn without a panel.
  const drawn = sampleWorkflows[drawnIndex];
  return (
    <section className="home__section" aria-labelledby={headingId}>
      <header className="home__head">
        <p className="eyebrow">{t('projects.discovery.eyebrow')}</p>
        <h2 id={headingId}>{t('projects.discovery.heading')}</h2>
        <div className="deck__tabs" role="tablist" aria-label={t('projects.discovery.tablist')}>
          {sampleWorkflows.map(({ id, icon, title }, index) => (
            <button
              key={id}
              type="button"
              role="tab"
              aria-selected={index === drawnIndex}
              aria-controls={drawnId}
              aria-label={t('projects.discovery.draw', { title: t(title) })}
              className={index === drawnIndex ? 'is-selected' : ''}
              onClick={() => onSelect(index)}
            >
              <Icon name={icon} />
              <span className="cut">{t(title)}</span>
            </button>
          ))}
        </div>
      </header>
      {drawn && (
        <DrawnWorkflow
          // Built anew, so that it comes out of the deck again.
          key={drawn.id}
          id={drawnId}
          workflow={drawn}
          onOpen={() => onOpen(drawn.vevaviTitle)}
        />
      )}
    </section>
  );
}

function DrawnWorkflow({ id, workflow, onOpen }: { id: string; workflow: SampleWorkflow; onOpen(): void }): ReactNode {
  const { t } = useLocale();
  // Pictures and steps are paired by position: `pictures[0]` belongs to the first step. Reordering
  // one list means reordering the other. An arrow follows each step but the last.
  const pictures = workflowPictures[workflow.id];
  return (
    <div id={id} className="deck" role="tabpanel" aria-label={t(workflow.title)}>
      <div className="deck__text">
        <p className="eyebrow">{t('projects.discovery.drawn')}</p>
        <h3>
          <Icon name={workflow.icon} />
          {t(workflow.title)}
        </h3>
        <p>{t(workflow.detail)}</p>
        <button type="button" className="btn btn--line" onClick={onOpen}>
          {t('projects.discovery.openVevavi')}
          <Icon name="chevron" className="icon--small" />
        </button>
      </div>
      <ol className="deck__steps">
        {workflow.steps.map((step, index) => (
          <li key={step}>
            <figure>{pictures[index]}</figure>
            <span>{t(step)}</span>
            {index < workflow.steps.length - 1 && <Icon name="chevron" className="icon--small deck__next" />}
          </li>
        ))}
      </ol>
    </div>
  );
}
