/*
 * Gives small choices and measures that several contracts share one home, as types alone.
 */
import type { requestedKinds } from './requested-kinds.js';

export type { MediaKind } from '../files/media-formats.js';

export type ThinkingLevel = 'off' | 'minimal' | 'low' | 'medium' | 'high' | 'xhigh' | 'max';
export type AspectRatio = '1:1' | '2:3' | '3:2' | '4:3' | '3:4' | '16:9' | '9:16' | '21:9';
/**
 * Read off the list itself, so both change together.
 */
export type RequestedKind = (typeof requestedKinds)[number];
export type Point = { x: number; y: number };
export type Size = { width: number; height: number };
export type Rectangle = Point & Size;
export type Market = 'global' | 'cn';
