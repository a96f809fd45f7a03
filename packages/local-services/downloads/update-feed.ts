import { createHash } from 'node:crypto';
import type { ServiceRoute } from '../http/service-route.js';

/** Newer than every application, so a test only needs a release status that names it. */
const version = '99.0.0';
const installer = Buffer.from('This stands for an installer. It installs nothing.\n');

/** What the update mechanisms of the platforms read once the release status has sent them here. */
export function updateFeedRoute(baseUrl: string): ServiceRoute {
  return {
    service: 'update-feed',
    method: 'GET',
    path: '/desktop-updates/:channel/:platform/:arch/:file',
    answer: ({ names: { channel, platform, arch, file } }) => {
      const folder = `${baseUrl}/desktop-updates/${channel}/${platform}/${arch}`;
      const sha256 = createHash('sha256').update(installer).digest('hex');
      const installerUrl = `${folder}/ambrel-${version}.exe`;
      if (file === 'latest.json') {
        return { body: { schema: 'ambrel.windows-update.v1', version, installerUrl, sha256, bytes: installer.length } };
      }
      if (file === 'RELEASES.json') {
        const updateTo = { version, name: version, url: `${folder}/ambrel-${version}.zip` };
        return { body: { currentRelease: version, releases: [{ version, updateTo }] } };
      }
      return file?.startsWith(`ambrel-${version}.`) ? { body: installer } : { status: 404 };
    },
  };
}
