import type { WindowOptions } from '../../packages/desktop-shell/index.js';

export type DesktopWindowKind = 'main' | 'settings' | 'upgrade';

type WindowLook = Omit<WindowOptions, 'title' | 'bridgeScript' | 'icon' | 'show'>;

const looks: Readonly<Record<DesktopWindowKind, Omit<WindowLook, 'titleBar'>>> = {
  main: { placeName: 'main', width: 1480, height: 940, minWidth: 1120, minHeight: 720, backgroundColor: '#101014' },
  settings: {
    placeName: 'settings',
    width: 780,
    height: 720,
    minWidth: 620,
    minHeight: 520,
    backgroundColor: '#17151c',
  },
  upgrade: {
    width: 620,
    height: 500,
    minWidth: 560,
    minHeight: 460,
    backgroundColor: '#16151b',
    // The user waits for the upgrade; its window goes when the application is there.
    resizable: false,
    minimizable: false,
    maximizable: false,
    closable: false,
  },
};

export function desktopWindowLook(kind: DesktopWindowKind, platform: NodeJS.Platform): WindowLook {
  return { ...looks[kind], titleBar: titleBar(kind !== 'upgrade', platform) };
}

/** The pages draw their own title bar; only the window buttons are the system's. */
function titleBar(controls: boolean, platform: NodeJS.Platform): WindowOptions['titleBar'] {
  if (!controls) return { hidden: true, controls };
  return platform === 'darwin'
    ? { hidden: true, controls, buttonPosition: { x: 18, y: 17 } }
    : { hidden: true, controls, overlay: { color: '#00000000', symbolColor: '#807887', height: 36 } };
}
