/*
 * Holds the checks for commands on the application, Skills, projects, canvases and sessions. Steps
 * that several commands need are constants, and the tables combine them in order, the first
 * failure giving the message. So `session.create` with a `vevaviId` of 150 characters passes its
 * first step and is refused by the second, which allows 128.
 */
import { flag, id, oneOf, optional, text, words } from '../../shared/contracts/value-tests.js';
import { supportedLocales } from '../../shared/copy/locale.js';
import type { CommandRules } from './command-rule.js';
import { thinkingLevel } from './command-rule.js';

/**
 * Has no `fields`: checking and updating a package depend only on the session.
 */
const skillPackage = [
  { message: 'Skill Package update Session is not the active Session', activeSession: true },
] as const;
/**
 * Also the first step of `vevavi.setPinned`, so a bad id is reported before `pinned` is looked at.
 */
const vevavi = { message: 'Invalid Vevavi parameters', fields: { vevaviId: id(128) } };

/** The application, its components, projects, the list of canvases, and conversations. */
export const catalogCommandRules: CommandRules = {
  bootstrap: [],
  'component.updates.check': [],
  'music.package.install': [],
  'artifact.version.restore': [],
  'app.locale.set': [{ message: 'Invalid app locale', fields: { locale: oneOf(...supportedLocales) } }],

  'skill.package.check': skillPackage,
  'skill.package.update': skillPackage,
  'skill.create': [
    {
      message: 'Invalid custom Skill parameters',
      activeSession: true,
      fields: {
        // Allows 1 to 64 characters: one at each end, up to 62 between, and hyphens only inside. "
        // my-skill2 " passes and "a-" does not. Trimming is for the test alone; the command keeps
        // its spaces.
        name: (value) => typeof value === 'string' && /^[a-z\d](?:[a-z\d-]{0,62}[a-z\d])?$/.test(value.trim()),
        description: words(500),
        instructions: words(20_000),
      },
    },
  ],

  'project.rename': [
    { message: 'Invalid Project rename parameters', fields: { projectId: words(128), name: words(80) } },
  ],
  'vevavi.create': [
    { message: 'Invalid Vevavi creation parameters', fields: { projectId: id(128), title: optional(text(120)) } },
  ],
  'vevavi.rename': [{ message: 'Invalid Vevavi rename parameters', fields: { vevaviId: id(128), title: words(120) } }],
  'vevavi.delete': [vevavi],
  'vevavi.setActive': [vevavi],
  'vevavi.archive': [vevavi],
  'vevavi.restore': [vevavi],
  'vevavi.setPinned': [vevavi, { message: 'Invalid Vevavi pin parameters', fields: { pinned: flag } }],

  'session.create': [
    {
      message: 'Invalid Agent Session creation parameters',
      fields: { vevaviId: id(), title: optional(words(80)), model: optional(words(200)) },
    },
    { message: 'Invalid Session creation parameters', fields: { vevaviId: id(128), title: optional(text(120)) } },
  ],
  'session.setActive': [{ message: 'Invalid Agent Session activation parameters', fields: { sessionId: id() } }],
  'session.model.set': [
    {
      message: 'Invalid Agent model parameters',
      activeSession: true,
      fields: { model: words(200), thinkingLevel: optional(thinkingLevel) },
    },
  ],
  'session.approvalMode.set': [
    {
      message: 'Invalid Agent execution mode parameters',
      fields: { sessionId: id(), mode: oneOf('smart', 'allow_all') },
    },
  ],
};
