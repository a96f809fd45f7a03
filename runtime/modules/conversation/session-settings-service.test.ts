/*
 * Runs the settings service against a workspace database and checks both what its methods return
 * and what the session row then holds. Each test calls setUp for its own database and
 * conversation, so nothing carries over between tests, while the steps within a test build on one
 * another. Rejected or needless changes are checked by comparing the whole row before and after.
 */
import { describe, expect, it } from 'vitest';
import type { ThinkingLevel } from '../../../shared/contracts/foundation.js';
import type { ApprovalMode } from '../../../shared/contracts/workspace.js';
import { createWorkspaceDatabase } from '../../testing/workspace-database.js';
import { conversationsIn } from './conversation-fixture.js';

function setUp() {
  const conversations = conversationsIn(createWorkspaceDatabase());
  const id = conversations.creation.create({ vevaviId: 'canvas' });
  // Reads the row anew at each call, so a test must keep an earlier result to compare with.
  return { ...conversations, id, stored: () => conversations.session(id) };
}

it('stores the model, and with it the thinking level or none', () => {
  const { settings, id, stored } = setUp();
  expect(settings.setModel(id, ' gpt ', 'max')).toBe('gpt');
  expect(stored()).toMatchObject({ model_id: 'gpt', thinking_level: 'max' });
  // 200 characters is the longest id accepted. Leaving out the level clears the stored 'max'
  // rather than keeping it.
  settings.setModel(id, 'x'.repeat(200));
  expect(stored()).toMatchObject({ thinking_level: null });

  const before = stored();
  expect(() => settings.setModel(id, 'x'.repeat(201))).toThrow('Selected model is invalid');
  expect(() => settings.setModel(id, ' ')).toThrow('Selected model is invalid');
  // Every plain object inherits a `toString` property, so a level check by simple property lookup
  // would wrongly accept this name.
  expect(() => settings.setModel(id, 'gpt', 'toString' as ThinkingLevel)).toThrow('Selected Thinking Level is invalid');
  expect(stored()).toEqual(before);
  expect(() => settings.setModel('gone', 'gpt')).toThrow('Conversation does not exist');
});

it('changes the approval mode only while no agent is at work', () => {
  const { settings, id, addRun, database } = setUp();
  expect(settings.getApprovalMode(id)).toBe('smart');
  addRun('run', id, 'waiting_approval');
  // The mode is checked before the live run, so this error wins although the run would block the
  // change too.
  expect(() => settings.setApprovalMode(id, 'none' as ApprovalMode)).toThrow('Agent execution mode is invalid');
  expect(() => settings.setApprovalMode(id, 'allow_all')).toThrow('Wait for the current Agent task to finish');
  database.exec("UPDATE agent_runs SET status = 'completed'");
  expect(settings.setApprovalMode(id, 'allow_all')).toBe('allow_all');
  expect(settings.getApprovalMode(id)).toBe('allow_all');
  expect(() => settings.getApprovalMode('gone')).toThrow('Conversation does not exist');
});

describe('the agent', () => {
  it('of a canvas conversation changes for good when the material library uses it', () => {
    const { settings, id } = setUp();
    const agent = (type: 'vevavi' | 'material_library') => {
      const { id: agentId, version } = settings.ensureAgentDefinitionForWorkspace(id, type);
      return `${agentId} ${version}`;
    };
    expect(agent('vevavi')).toBe('vevavi-agent 1.0.0');
    expect(agent('material_library')).toBe('material-library-agent 1.1.0');
    // Asking for 'vevavi' only reads the stored definition, so the switch is never undone.
    expect(agent('vevavi')).toBe('material-library-agent 1.1.0');
  });

  it('of any other conversation stays', () => {
    const { settings, creation, database } = setUp();
    const library = creation.create({
      vevaviId: 'canvas',
      options: { agentDefinitionId: 'material-library-agent', agentDefinitionVersion: '1.0.0' },
    });
    // Only the current canvas agent is replaced; an older library version is returned as it is,
    // not raised to 1.1.0.
    expect(settings.migrateLegacyMaterialLibraryAgentDefinition(library).version).toBe('1.0.0');
    const aboutNode = creation.create({ vevaviId: 'canvas', options: { boundNodeId: 'card' } });
    // As earlier releases stored it.
    database.prepare("UPDATE sessions SET agent_definition_id = 'vevavi-agent' WHERE id = ?").run(aboutNode);
    // The node scope alone stops the migration here, whatever agent is stored.
    expect(settings.migrateLegacyMaterialLibraryAgentDefinition(aboutNode).id).toBe('vevavi-agent');
  });
});

it('writes a goal only when it is another one', () => {
  const { settings, id, stored } = setUp();
  expect(settings.setGoal(id, ' Draw\n a cat ')).toBe(true);
  const before = stored();
  expect(before).toMatchObject({ goal: 'Draw a cat' });
  // Both spellings fold to 'Draw a cat', so the method returns before writing and the row keeps
  // its time.
  expect(settings.setGoal(id, 'Draw  a cat')).toBe(false);
  expect(() => settings.setGoal(id, ' ')).toThrow('Conversation goal cannot be empty');
  expect(stored()).toEqual(before);
});

it('takes a title from the first prompt, which the agent may replace once', () => {
  const { settings, sessions, id, stored } = setUp();
  expect(settings.shouldRefineTitle(id)).toBe(false);
  // Settling needs a provisional title, and this conversation has none yet.
  expect(sessions.settleProvisionalTitle(id, 'Too early')).toBe(false);
  expect(settings.prepareTitle(id, 'Draw a cat!')).toBe('Draw a cat');
  // The first prompt moved the state on from pending, so a second one changes nothing and yields
  // no title.
  expect(settings.prepareTitle(id, 'Draw a dog!')).toBeUndefined();
  expect(settings.shouldRefineTitle(id)).toBe(true);

  const updatedAt = stored()?.updated_at;
  expect(sessions.settleProvisionalTitle(id, 'Cat on Mars')).toBe(true);
  expect(sessions.settleProvisionalTitle(id, 'Too late')).toBe(false);
  expect(stored()).toMatchObject({ title: 'Cat on Mars', title_state: 'settled', updated_at: updatedAt });
  expect(settings.prepareTitle('gone', 'Draw a cat')).toBeUndefined();
});

it('marks conversation and canvas as changed, with a status or without', () => {
  const { settings, id, stored, database } = setUp();
  const canvasTime = () => database.prepare("SELECT updated_at FROM canvases WHERE id = 'canvas'").pluck().get();
  settings.touch(id, 'running');
  const first = stored();
  expect(first).toMatchObject({ status: 'running', updated_at: canvasTime() });
  settings.touch(id);
  expect(stored()).toMatchObject({ status: 'running', updated_at: canvasTime() });
  // Holds only if the clock gives the two touches different times.
  expect(stored()?.updated_at).not.toBe(first?.updated_at);
  // Passes by not throwing, since a run may report its end after the conversation was deleted.
  settings.touch('gone', 'running');
});
