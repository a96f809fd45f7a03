/*
 * Starts the renderer as soon as this module is loaded.
 */
import { bootRenderer } from './app/boot/boot-renderer.js';

bootRenderer();
