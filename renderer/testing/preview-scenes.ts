import type { AuthSnapshot } from '../../shared/contracts/authentication.js';
import { runtimeCommandCompleted } from '../../shared/contracts/runtime-messages.js';
import { FakeAmbrelDesktop } from './fake-ambrel-desktop.js';
import { previewSnapshot } from './preview-workspace.js';
import { sampleSnapshot } from './sample-snapshot.js';

const withAccount = (auth: AuthSnapshot) => () => new FakeAmbrelDesktop({ auth, snapshot: previewSnapshot() });

/** In the middle of a project. Any project opens its canvas: `--press .project__open`. */
function workspace(): FakeAmbrelDesktop {
  const desktop = new FakeAmbrelDesktop({ snapshot: previewSnapshot() });
  desktop.answerCommand('vevavi.setActive', () =>
    runtimeCommandCompleted('vevavi.setActive', { sessionId: 'session-1' }),
  );
  return desktop;
}

/** States of the world in which a window can be looked at: `preview.html?scene=<name>`. Add what a screen needs. */
export const previewScenes: Readonly<Record<string, () => FakeAmbrelDesktop>> = {
  workspace,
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
