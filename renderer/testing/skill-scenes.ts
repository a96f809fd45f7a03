/*
 * Offers the home scene with different answers to the request for workspace capabilities: full,
 * very long, empty, with an update waiting, or failing. Each scene is a function that builds a new
 * desktop when called.
 */
import type { WorkspaceCapabilities } from '../../shared/contracts/workspace.js';
import type { FakeAmbrelDesktop } from './fake-ambrel-desktop.js';
import { home } from './home-scenes.js';
import { sampleCapabilities } from './sample-capabilities.js';

// The library of skills. Press `.project__open`, then `.composer__foot > .btn`.

function withSkills(change: Partial<WorkspaceCapabilities>): () => FakeAmbrelDesktop {
  return () => {
    const desktop = home();
    // The session id of the request goes last, so the answer belongs to the session that asked and
    // not to `session-1`.
    desktop.answer('getWorkspaceCapabilities', async (sessionId) => ({ ...sampleCapabilities, ...change, sessionId }));
    return desktop;
  };
}

/**
 * `skills-many` repeats the 8 samples 12 times, giving 96; the round is appended to keep ids
 * unique.
 */
export const skillScenes: Readonly<Record<string, () => FakeAmbrelDesktop>> = {
  skills: withSkills({}),
  'skills-many': withSkills({
    skills: Array.from({ length: 12 }, (_, round) =>
      sampleCapabilities.skills.map((skill) => ({ ...skill, id: `${skill.id}-${round}` })),
    ).flat(),
  }),
  'skills-none': withSkills({ skills: [] }),
  'skills-update': withSkills({ skillPackage: { updating: false, updateAvailable: true, latestVersion: 'v1.4.0' } }),
  'skills-lost': () => {
    const desktop = home();
    desktop.answer('getWorkspaceCapabilities', async () => {
      throw new Error('The runtime has ended');
    });
    return desktop;
  },
};
