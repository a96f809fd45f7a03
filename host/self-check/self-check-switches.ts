export interface SelfCheckSwitches {
  /** Where the picture of the main window goes at the end. */
  capturePath?: string;
  verifyHtmlRender: boolean;
  prompt?: string;
  selectFirstTwo: boolean;
  /** `split`, `group` or `duplicate`. */
  selectionAction?: string;
  toggleFirstGroup: boolean;
  openHistory: boolean;
  /** `undo`, `redo` or `restore`. */
  historyAction?: string;
  openLibrary: boolean;
  libraryQuery?: string;
  previewLibraryFirst: boolean;
  previewFirstArtifact: boolean;
  previewKind?: string;
  /** `oldest`, `latest`, or a number with or without a "v" before it. */
  previewVersion?: string;
  restoreVersion: boolean;
}

/** What the environment asks the application to check of itself; nothing while no switch is set. */
export function readSelfCheckSwitches(environment: NodeJS.ProcessEnv): SelfCheckSwitches | undefined {
  const isOn = (name: string) => environment[name] === '1';
  const text = (name: string) => environment[name] || undefined;
  const switches: SelfCheckSwitches = {
    capturePath: text('AMBREL_CAPTURE_PATH'),
    verifyHtmlRender: isOn('AMBREL_VERIFY_HTML_RENDER'),
    prompt: text('AMBREL_SMOKE_PROMPT'),
    selectFirstTwo: isOn('AMBREL_SELECT_FIRST_TWO'),
    selectionAction: text('AMBREL_SELECTION_ACTION'),
    toggleFirstGroup: isOn('AMBREL_TOGGLE_FIRST_GROUP'),
    openHistory: isOn('AMBREL_OPEN_HISTORY'),
    historyAction: text('AMBREL_HISTORY_ACTION'),
    openLibrary: isOn('AMBREL_OPEN_LIBRARY'),
    libraryQuery: environment.AMBREL_LIBRARY_QUERY?.trim() || undefined,
    previewLibraryFirst: isOn('AMBREL_PREVIEW_LIBRARY_FIRST'),
    previewFirstArtifact: isOn('AMBREL_PREVIEW_FIRST_ARTIFACT'),
    previewKind: text('AMBREL_PREVIEW_ARTIFACT_KIND'),
    previewVersion: text('AMBREL_PREVIEW_ARTIFACT_VERSION'),
    restoreVersion: isOn('AMBREL_RESTORE_ARTIFACT_VERSION'),
  };
  return Object.values(switches).some(Boolean) ? switches : undefined;
}

/** Whether something is to be done on a canvas, which the user has to open first. */
export function needVevavi(switches: SelfCheckSwitches): boolean {
  const { capturePath: _capture, verifyHtmlRender: _render, prompt: _prompt, ...others } = switches;
  return Object.values(others).some(Boolean);
}
