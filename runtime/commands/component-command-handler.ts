/*
 * Maps the commands for programs, music, skills and the model list to the parts that do the work,
 * and decides what pages hear afterwards. Two groups publish after success, one the component
 * snapshot and the other the whole snapshot; the remaining commands publish nothing from here.
 * `void (await …)` waits for the work but drops its result, which would otherwise be spread into
 * the answer.
 */
import type { RuntimeComponentUpdates } from '../components/runtime-component-updates.js';
import type { SessionMusicPackage } from '../components/session-music-package.js';
import type { RuntimeStatePublisher } from '../publication/runtime-state-publisher.js';
import { createCommandHandler, publishAfter } from './command-handler.js';
import { createUserSkill } from './create-user-skill.js';
import type { InstalledSkills } from './installed-skills.js';

export interface ComponentCommandDependencies {
  /**
   * `createUserSkill` gets this as the root for the skills a user writes.
   */
  artifactRoot: string;
  publisher: Pick<RuntimeStatePublisher, 'notifySnapshot' | 'notifyComponentSnapshot'>;
  componentUpdates: Pick<RuntimeComponentUpdates, 'check' | 'installMusicPackage'>;
  skills: Pick<InstalledSkills, 'checkPackage' | 'updatePackage'>;
  musicPackageForSession(sessionId: string): Pick<SessionMusicPackage, 'use'>;
  /**
   * Its result is dropped, so a resolved promise counts as completed whatever it holds.
   */
  triggerModelCatalogRefresh(): Promise<unknown>;
}

/** What the application fetches besides itself, and brings up to date: programs, music, skills and the list of models. */
export function createComponentCommandHandler(dependencies: ComponentCommandDependencies) {
  const { artifactRoot, publisher, componentUpdates, skills } = dependencies;
  return createCommandHandler({
    ...publishAfter(publisher.notifyComponentSnapshot, {
      'component.updates.check': () => componentUpdates.check(),
      'music.package.install': async () => void (await componentUpdates.installMusicPackage()),
    }),
    ...publishAfter(publisher.notifySnapshot, {
      'music.track.use': async ({ sessionId, trackId, targetNodeId, sourceNodeIds }) => {
        // Looked up for each command, as the package belongs to the conversation named in it. If
        // `use` throws, nothing is published.
        const music = dependencies.musicPackageForSession(sessionId);
        const { nodeIds } = await music.use({ trackId, targetNodeId, sourceNodeIds });
        return { nodeIds };
      },
      'skill.package.check': async () => void (await skills.checkPackage()),
    }),
    'skill.package.update': async () => void (await skills.updatePackage()),
    'skill.create': ({ name, description, instructions }) =>
      createUserSkill({ artifactRoot, name, description, instructions }),
    // A refresh that fails is tried again by itself, and reported where that is done.
    'model.catalog.refresh': async () => void (await dependencies.triggerModelCatalogRefresh()),
  });
}
