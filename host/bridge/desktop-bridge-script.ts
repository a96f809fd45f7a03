import type { PageBridge } from '../../packages/desktop-shell/index.js';
import { createDesktopBridge } from './desktop-bridge.js';

/** The shell runs this program in each page before its content, with this variable in reach. */
declare const pageBridge: PageBridge;

pageBridge.expose('ambrelDesktop', createDesktopBridge(pageBridge));
