/*
 * Checks which folder scripts may write on each platform, with a hand-made project shell in place
 * of a real one.
 */
import { expect, it } from 'vitest';
import { workspaceOfScripts } from './compose-skill-scripts.js';

it('lets scripts write the project only where folders in it can be closed', () => {
  const location = (kind: 'session' | 'project') => ({ id: kind, label: kind, kind, displayPath: `/${kind}` });
  const folders = {
    closedRoots: ['/project/.ambrel'],
    canvasRoots: ['/project/Vevavies/Poster'],
    disarmRepositories: () => [],
  };
  const projectShell = {
    agentLocation: () => location('project'),
    locations: () => [location('session'), location('project')],
    commandFolders: () => folders,
  };
  // On Linux the project stays the root, and the closed folders are passed on unchanged.
  expect(workspaceOfScripts(projectShell, 'a', 'linux')).toEqual({
    root: '/project',
    ...folders,
  });
  // With a closed folder present, Windows moves the root to the session.
  expect(workspaceOfScripts(projectShell, 'a', 'win32')).toEqual({
    root: '/session',
    closedRoots: [],
    readRoots: ['/project'],
  });
});
