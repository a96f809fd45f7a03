/** The part of Chromium's debugging protocol that the shell speaks: for each command its parameters and its result. */
export interface Commands {
  'Browser.close': [None, None];
  'Browser.getVersion': [None, { product: string }];
  'Browser.getWindowForTarget': [{ targetId: string }, { windowId: number; bounds: WindowBounds }];
  'Browser.grantPermissions': [{ permissions: string[]; browserContextId?: string }, None]; // refuses all others
  'Browser.setDownloadBehavior': [{ behavior: 'deny' }, None];
  'Browser.setWindowBounds': [{ windowId: number; bounds: Partial<WindowBounds> }, None];
  'DOM.getFileInfo': [{ objectId: string }, { path: string }];
  'Emulation.getScreenInfos': [None, { screenInfos: ScreenInfo[] }];
  'Emulation.setDefaultBackgroundColorOverride': [{ color: Color }, None];
  'Emulation.setDeviceMetricsOverride': [
    { width: number; height: number; deviceScaleFactor: number; mobile: boolean },
    None,
  ];
  'Fetch.continueRequest': [{ requestId: string; url?: string; interceptResponse?: boolean }, None];
  'Fetch.enable': [{ patterns: { urlPattern: string }[] }, None];
  'Fetch.failRequest': [{ requestId: string; errorReason: 'Failed' | 'BlockedByClient' }, None];
  'Fetch.fulfillRequest': [
    { requestId: string; responseCode: number; responseHeaders: HeaderEntry[]; body?: Uint8Array },
    None,
  ];
  'Input.dispatchKeyEvent': [
    { type: 'keyDown' | 'keyUp' | 'rawKeyDown'; key: string; code?: string; text?: string; commands?: string[] },
    None,
  ];
  'Input.dispatchMouseEvent': [
    {
      /**
       * A click is two commands, `mousePressed` and then `mouseReleased`, at the same place.
       */
      type: 'mouseMoved' | 'mousePressed' | 'mouseReleased';
      x: number;
      y: number;
      /**
       * A sum of bits: 1 for Alt, 2 for Control, 4 for Meta, 8 for Shift. Control with Shift is
       * 10.
       */
      modifiers: number;
      button: 'none' | 'left' | 'middle';
      /**
       * 1 for a single click, in the press as well as in the release; 2 makes the pair the second
       * half of a double click.
       */
      clickCount: number;
    },
    None,
  ];
  'Input.setIgnoreInputEvents': [{ ignore: boolean }, None];
  'Log.enable': [None, None];
  'Page.addScriptToEvaluateOnNewDocument': [{ source: string; worldName?: string; runImmediately?: boolean }, None];
  'Page.bringToFront': [None, None];
  'Page.captureScreenshot': [{ format: 'png' }, { data: Uint8Array }];
  'Page.enable': [None, None];
  'Page.navigate': [{ url: string }, { errorText?: string }];
  'Page.reload': [None, None];
  'Runtime.addBinding': [{ name: string; executionContextName?: string }, None];
  'Runtime.callFunctionOn': [
    { objectId: string; functionDeclaration: string; returnByValue?: boolean },
    { result: RemoteValue },
  ];
  'Runtime.enable': [None, None];
  'Runtime.evaluate': [
    { expression: string; awaitPromise?: boolean; returnByValue?: boolean; userGesture?: boolean; contextId?: number },
    { result: RemoteValue; exceptionDetails?: ExceptionDetails },
  ];
  'Runtime.releaseObject': [{ objectId: string }, None];
  'Runtime.releaseObjectGroup': [{ objectGroup: string }, None];
  'Target.attachToTarget': [{ targetId: string; flatten: true }, { sessionId: string }];
  'Target.closeTarget': [{ targetId: string }, None];
  'Target.createBrowserContext': [None, { browserContextId: string }];
  'Target.createTarget': [
    { url: string; newWindow: true; width: number; height: number; browserContextId?: string },
    { targetId: string },
  ];
  'Target.disposeBrowserContext': [{ browserContextId: string }, None];
  'Target.openDevTools': [{ targetId: string }, None];
  'Target.setAutoAttach': [
    { autoAttach: true; waitForDebuggerOnStart: false; flatten: true; filter: { type: string }[] },
    None,
  ];
  'Target.setDiscoverTargets': [{ discover: true; filter: { type: string }[] }, None];
  // For tests, in place of what only a hand or a fault can do.
  'DOM.setFileInputFiles': [{ files: string[]; objectId: string }, None];
  'Page.crash': [None, None];
}

/**
 * For each event its parameters. Unlike a command, an event comes unasked and takes no answer,
 * though a paused request stays paused until a command deals with it.
 */
export interface Events {
  'Fetch.requestPaused': {
    /**
     * Goes back in `Fetch.continueRequest`, `Fetch.failRequest` or `Fetch.fulfillRequest`; the
     * page waits for its content until one of them comes.
     */
    requestId: string;
    request: { url: string; method: string; headers: Record<string, string> };
    frameId: string; // of a page's main frame: the page's target id
    resourceType: string;
    responseErrorReason?: string; // set when the request was sent on and failed
    /**
     * Set when the request is paused a second time, with its response, which `interceptResponse`
     * asks for. With neither this nor `responseErrorReason` the request has not been sent yet.
     */
    responseStatusCode?: number;
  };
  'Log.entryAdded': { entry: { level: string; text: string; url?: string; lineNumber?: number } };
  'Page.frameNavigated': { frame: { id: string; parentId?: string; url: string; urlFragment?: string } };
  'Page.loadEventFired': None;
  'Page.navigatedWithinDocument': { frameId: string; url: string };
  'Runtime.bindingCalled': { name: string; payload: string; executionContextId: number };
  'Runtime.consoleAPICalled': { type: string; args: RemoteValue[]; stackTrace?: { callFrames: CallFrame[] } };
  'Runtime.exceptionThrown': { exceptionDetails: ExceptionDetails };
  'Runtime.executionContextCreated': {
    /**
     * `id` is what `Runtime.evaluate` takes as `contextId`. `isDefault` tells the world of the
     * page's own scripts from isolated worlds in the same frame. A navigation makes new contexts,
     * so an old `id` must not be kept.
     */
    context: { id: number; auxData: { frameId: string; isDefault: boolean } };
  };
  'Runtime.executionContextsCleared': None;
  'Target.attachedToTarget': { sessionId: string };
  'Target.targetCrashed': { targetId: string; status: string; errorCode: number };
  'Target.targetCreated': { targetInfo: TargetInfo };
  'Target.targetDestroyed': { targetId: string };
}

/**
 * No parameters, or a result without anything to read: the type has no known keys, so reading a
 * field of it does not compile.
 */
type None = Record<never, never>;

/**
 * Commands take a part of it, since a state other than `normal` cannot be set together with a
 * position or size. To place a maximized window, it has to become `normal` first.
 */
export interface WindowBounds {
  left: number;
  top: number;
  width: number;
  height: number;
  windowState: 'normal' | 'minimized' | 'maximized' | 'fullscreen';
}

/** The part of a screen that windows may use. */
export interface ScreenInfo {
  /**
   * Not 0 where a panel takes the left edge or the screen stands beside another; it can be
   * negative left of the main screen.
   */
  availLeft: number;
  availTop: number;
  availWidth: number;
  availHeight: number;
}

/**
 * Each part runs from 0 to 255. The protocol's optional alpha is left out, which means opaque.
 */
export interface Color {
  r: number;
  g: number;
  b: number;
}

/**
 * Headers of an answer are a list of such pairs and not a record, so one name can occur twice, as
 * `Set-Cookie` may.
 */
export interface HeaderEntry {
  name: string;
  value: string;
}

/**
 * `targetId` is the handle for attaching to, closing or finding the window of a target. Commands
 * for its page need the `sessionId` that attaching gives.
 */
export interface TargetInfo {
  targetId: string;
  type: string;
  url: string;
  browserContextId: string;
}

/**
 * A primitive, or anything asked for with `returnByValue`, comes as `value`. Other objects come as
 * `objectId`, a handle that keeps the object alive in the page until it is released or its context
 * goes.
 */
export interface RemoteValue {
  value?: unknown;
  objectId?: string;
  description?: string;
}

export interface CallFrame {
  url: string;
  lineNumber: number;
}

export interface ExceptionDetails {
  /**
   * Often no more than `Uncaught`; the error's own message and stack are in
   * `exception.description`.
   */
  text: string;
  url?: string;
  lineNumber: number;
  exception?: RemoteValue;
}
