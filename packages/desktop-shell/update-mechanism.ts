/**
 * Describes, in types alone, an updater that is given a feed address, told to check and then heard
 * through events. The event's name fixes what a listener receives: `update-downloaded` brings a
 * release, `update-not-available` nothing.
 */
export interface UpdateRelease {
  releaseName?: string;
  releaseNotes?: string;
}

export interface UpdateMechanismEvents {
  'checking-for-update': [];
  'update-available': [UpdateRelease];
  'update-not-available': [];
  'update-downloaded': [UpdateRelease];
  error: [Error];
}

/** The platform's own way to replace the application by a newer version. */
export interface UpdateMechanism {
  setFeedURL(options: { url: string; serverType?: 'json' }): void;
  checkForUpdates(): void;
  quitAndInstall(): void;
  on<Name extends keyof UpdateMechanismEvents>(
    event: Name,
    listener: (...details: UpdateMechanismEvents[Name]) => void,
  ): unknown;
  removeListener<Name extends keyof UpdateMechanismEvents>(
    event: Name,
    listener: (...details: UpdateMechanismEvents[Name]) => void,
  ): unknown;
}
