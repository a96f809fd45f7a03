/*
 * Tests the roles, kinds and references of timeline messages that arrive as unknown values.
 */
import { id, record } from './value-tests.js';
import type { MessageReference, TimelineMessage } from './workspace.js';

/**
 * `satisfies` refuses a role that the type does not have, but does not notice one missing from the
 * list.
 */
const roles: readonly unknown[] = ['user', 'assistant', 'system'] satisfies TimelineMessage['role'][];
const kinds: readonly unknown[] = ['message', 'event', 'approval'] satisfies TimelineMessage['kind'][];
/**
 * All three must be non-empty texts, and further fields are allowed.
 */
const reference = record({ nodeId: id(200), marker: id(100), title: id(160) });

/** The most references of one message. */
export const maximumMessageReferences = 64;

export const isMessageRole = (value: unknown): value is TimelineMessage['role'] => roles.includes(value);
export const isMessageKind = (value: unknown): value is TimelineMessage['kind'] => kinds.includes(value);
export const isMessageReference = (value: unknown): value is MessageReference => reference(value);
