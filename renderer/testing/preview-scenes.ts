/*
 * Maps each scene name to a function that builds a fresh fake desktop, so a scene costs nothing
 * until it is opened and shares no desktop with another. The sets of scenes are spread first; a
 * later entry with the same name replaces an earlier one. The account scenes show one and the same
 * workspace and differ in the sign-in state, while the first start empties the lists and clears
 * every active id along with them.
 */
import type { AuthSnapshot } from '../../shared/contracts/authentication.js';
import { conversationScenes } from './conversation-scenes.js';
import { FakeAmbrelDesktop } from './fake-ambrel-desktop.js';
import { homeScenes } from './home-scenes.js';
import { libraryScenes } from './library-scenes.js';
import { previewSnapshot } from './preview-workspace.js';
import { sampleSnapshot } from './sample-snapshot.js';
import { skillScenes } from './skill-scenes.js';
import { upgradeScenes } from './upgrade-scenes.js';
import { vevaviScenes } from './vevavi-scenes.js';
import { viewerScenes } from './viewer-scenes.js';

/**
 * Returns a function, so the snapshot is built when the scene is opened and its relative times
 * count from about then.
 */
const withAccount = (auth: AuthSnapshot) => () => new FakeAmbrelDesktop({ auth, snapshot: previewSnapshot() });

/** States of the world in which a window can be looked at: `preview.html?scene=<name>`. Add what a screen needs. */
export const previewScenes: Readonly<Record<string, () => FakeAmbrelDesktop>> = {
  ...homeScenes,
  ...vevaviScenes,
  ...viewerScenes,
  ...libraryScenes,
  ...conversationScenes,
  ...skillScenes,
  ...upgradeScenes,
  'first-start': () =>
    new FakeAmbrelDesktop({
      snapshot: {
        ...sampleSnapshot({ projects: [], canvases: [], sessions: [] }),
        activeProjectId: undefined,
        activeVevaviId: undefined,
        activeSessionId: undefined,
        activeVevavi: undefined,
        activeSession: undefined,
      },
    }),
  'sign-in': withAccount({ status: 'signed_out' }),
  'signed-out': withAccount({ status: 'signed_out', signOutReason: 'user_initiated' }),
  'sign-in-expired': withAccount({ status: 'reauth_required', errorCode: 'session_expired' }),
  'restoring-session': withAccount({ status: 'refreshing' }),
};
