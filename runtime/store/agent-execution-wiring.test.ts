/*
 * Checks on a new database what cancelling a run does to its open tool call, to the card of that
 * call and to the conversation. openStore wires the agent services over a small set of
 * conversation services and adds helpers to read the session and to switch the language. The order
 * of the calls carries the test: a step begun in English is cancelled after the switch to Chinese,
 * and the same run is cancelled once more while another one is running.
 */
import { randomUUID } from 'node:crypto';
import { expect, it, vi } from 'vitest';
import type { AppLocale } from '../../shared/copy/locale.js';
import { type ConversationCopy, persistedConversationCopy } from '../../shared/copy/persisted-conversation-copy.js';
import { conversationsIn } from '../modules/conversation/conversation-fixture.js';
import { createWorkspaceDatabase } from '../testing/workspace-database.js';
import { wireAgentExecution } from './agent-execution-wiring.js';
import type { StoreServices } from './store-services.js';

function openStore() {
  const { database, unitOfWork, sessions, settings, timeline, creation, session } = conversationsIn(
    createWorkspaceDatabase(),
  );
  // The two closures below read this at each call, so speak() changes the language of later texts
  // without wiring the services again.
  let locale: AppLocale = 'en-US';
  const refreshCard = vi.fn();
  // Partial has the members given here checked against the real types, and the cast through
  // unknown lets the others be absent. A service that comes to use a further member finds
  // undefined until it is added here.
  const services = {
    unitOfWork,
    sessions,
    sessionSettings: settings,
    conversationTimeline: timeline,
    getAppLocale: () => locale,
    conversationCopy: (...copy: Parameters<ConversationCopy>) => persistedConversationCopy(locale, ...copy),
    vevaviDocumentIdentity: { resolveVevaviId: () => 'canvas' },
    vevaviOperationProjections: { updateAgentToolCallVevaviNode: refreshCard },
  } satisfies { [Name in keyof StoreServices]?: Partial<StoreServices[Name]> } as unknown as StoreServices;
  const clock = { now: () => new Date() };
  const now = () => clock.now().toISOString();
  const sessionId = creation.create({ title: 'Conversation', vevaviId: 'canvas' });
  return {
    ...wireAgentExecution({ database, clock, now, createId: randomUUID, options: {}, services }, services),
    sessionId,
    refreshCard,
    sessionStatus: () => session(sessionId)!.status,
    speak: (next: AppLocale) => {
      locale = next;
    },
  };
}

const look = { toolCallId: 'look', toolName: 'vevavi_inspect', kind: 'read', input: {} } as const;

it('stops a run with its open tool calls, their cards and the conversation, in the language of the moment', () => {
  const store = openStore();
  const { agentRunCreation, agentToolCallLifecycle, agentRunCancellationService, agentRunReads, sessionId } = store;
  const runId = agentRunCreation.create({ sessionId, title: 'Run', kernel: 'pi' });
  const { step } = agentToolCallLifecycle.beginAgentToolCall(runId, look);
  expect(step.detail).toBe('Started execution');
  store.speak('zh-CN');
  expect(agentRunCancellationService.cancelAgentRun(runId)).toBe(true);
  const stopped = { status: 'cancelled', detail: persistedConversationCopy('zh-CN', 'durable.agentStopped') };
  expect(agentRunReads.get(runId)).toMatchObject({ ...stopped, steps: [stopped] });
  expect(store.refreshCard.mock.calls).toEqual([[step.id]]);
  expect(store.sessionStatus()).toBe('ready');

  // The session is now running for the next run. The second cancel finds its run stopped already,
  // so it returns false and must not set the session back to ready.
  agentRunCreation.create({ sessionId, title: 'Next run', kernel: 'pi' });
  expect(agentRunCancellationService.cancelAgentRun(runId)).toBe(false);
  expect(store.sessionStatus()).toBe('running');
});
