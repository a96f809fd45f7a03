/// <reference types="vite/client" />
// The reference above lets every page file import style sheets and pictures: they all come by here.
import type { AmbrelDesktop } from '../../../shared/contracts/desktop.js';

declare global {
  interface Window {
    /** Put there by the desktop host before the page runs; absent in a plain browser. */
    ambrelDesktop?: AmbrelDesktop;
  }
}

export function ambrelDesktop(): AmbrelDesktop | undefined {
  return window.ambrelDesktop;
}
