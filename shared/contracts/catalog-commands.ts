/*
 * Lays down as data which fields each of these commands carries and how each field is tested. An
 * entry is wrapped in `fromPage` where a page may send it, and in `fromHost` where it is the
 * host's own to send. Parts are looked at in the order written, so the first failing `refuse` part
 * decides the words that a page gets; `pass` parts have no such words. The fields of all parts are
 * also merged, and a name that stands in two parts, as `vevaviId` in `session.create`, keeps the
 * later test there.
 */
import { supportedLocales } from '../copy/locale.js';
import { fromHost, fromPage, pass, refuse, shownSession } from './describe-command.js';
import type { ThinkingLevel } from './foundation.js';
import { thinkingLevels } from './thinking-levels.js';
import { flag, id, kindOf, leftToService, matching, oneOf, optional, record, text, words } from './value-tests.js';

const anyText = text();
/**
 * A command may leave it out. It sits in the same part as the model, so a wrong level is refused
 * with the words for model parameters.
 */
export const thinkingLevel = optional(leftToService<ThinkingLevel>(oneOf(...thinkingLevels), anyText));

/**
 * A finished description, used for both check and update, so either is refused in the same words.
 */
const skillPackage = fromPage(
  refuse('Skill Package update Session is not the active Session', { sessionId: shownSession }),
);
/**
 * Only a part, so each command still wraps it. It stands first: `vevavi.setPinned` with a wrong id
 * and a wrong `pinned` is refused for the id, and the words about the pin come only once the id
 * has passed.
 */
const vevavi = refuse('Invalid Vevavi parameters', { vevaviId: id(128) });

/** The application, its components, projects, the list of canvases, and conversations. */
export const catalogCommands = {
  bootstrap: fromPage(),
  'component.updates.check': fromPage(),
  'music.package.install': fromPage(),
  'model.catalog.refresh': fromHost({}),
  'app.locale.set': fromPage(
    refuse('Invalid app locale', { locale: leftToService(oneOf(...supportedLocales), anyText) }),
  ),

  'skill.package.check': skillPackage,
  'skill.package.update': skillPackage,
  'skill.create': fromPage(
    refuse('Invalid custom Skill parameters', {
      sessionId: shownSession,
      name: matching(/^\s*[a-z\d](?:[a-z\d-]{0,62}[a-z\d])?\s*$/),
      description: words(500),
      instructions: words(20_000),
    }),
  ),

  'project.create': fromHost({ name: anyText, folder: optional(record({ path: anyText, name: anyText })) }),
  'project.rename': fromPage(refuse('Invalid Project rename parameters', { projectId: words(128), name: words(80) })),
  'project.delete': fromHost({ projectId: anyText }),

  'vevavi.create': fromPage(
    refuse('Invalid Vevavi creation parameters', {
      projectId: leftToService(id(128), kindOf(optional(anyText))),
      title: optional(text(120)),
    }),
  ),
  'vevavi.rename': fromPage(refuse('Invalid Vevavi rename parameters', { vevaviId: id(128), title: words(120) })),
  'vevavi.delete': fromPage(vevavi, pass({ deleteWorkspaceDirectory: leftToService(optional(flag)) })),
  'vevavi.setActive': fromPage(vevavi),
  'vevavi.archive': fromPage(vevavi),
  'vevavi.restore': fromPage(vevavi),
  'vevavi.setPinned': fromPage(vevavi, refuse('Invalid Vevavi pin parameters', { pinned: flag })),

  'session.create': fromPage(
    refuse('Invalid Agent Session creation parameters', {
      vevaviId: id(),
      title: optional(words(80)),
      model: optional(words(200)),
    }),
    refuse('Invalid Session creation parameters', { vevaviId: id(128) }),
    pass({ agentDefinitionId: optional(anyText) }),
  ),
  'session.setActive': fromPage(refuse('Invalid Agent Session activation parameters', { sessionId: id() })),
  'session.model.set': fromPage(
    refuse('Invalid Agent model parameters', { sessionId: shownSession, model: words(200), thinkingLevel }),
  ),
  'session.approvalMode.set': fromPage(
    refuse('Invalid Agent execution mode parameters', {
      sessionId: id(),
      mode: leftToService(oneOf('smart', 'allow_all'), anyText),
    }),
  ),
} as const;
