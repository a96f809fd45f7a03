/** Where the system's own way to update finds a release, below the folder of this build's channel. */
export interface ReleaseFeed {
  installerExtension: '.dmg' | '.exe';
  feedOptions(feedFolderUrl: string): { url: string; serverType?: 'json' };
}

const feeds: Partial<Record<NodeJS.Platform, ReleaseFeed>> = {
  darwin: {
    installerExtension: '.dmg',
    feedOptions: (folder) => ({ url: `${folder}/RELEASES.json`, serverType: 'json' }),
  },
  win32: { installerExtension: '.exe', feedOptions: (url) => ({ url }) },
};

/** Nothing where applications are updated by other means, as on Linux. */
export function releaseFeedFor(platform: NodeJS.Platform): ReleaseFeed | undefined {
  return feeds[platform];
}
