/*
 * Checks two things: the rules that a registry applies to the definitions it is given, and what
 * the built-in agents promise to the rest of the program. The first group builds a fresh registry
 * in each case from throwaway definitions. The second reads the shared registry and registers
 * nothing there, so its cases do not depend on their order.
 */
import { describe, expect, it } from 'vitest';
import { type AgentDefinition, AgentDefinitionRegistry } from './agent-definition-registry.js';
import {
  agentDefinitionRegistry,
  agentUsesProjectWorkspace,
  defaultAgentDefinitionForSession,
  materialLibraryAgentDefinition,
  materialLibraryAgentDefinitionV1,
  nodeAgentDefinition,
  vevaviAgentDefinition,
} from './agent-definitions.js';

/**
 * Borrows every field but the ID and the version from a real definition, so a refusal can only
 * come from those two.
 */
const define = (id: string, version: string): AgentDefinition => ({ ...nodeAgentDefinition, id, version });

describe('the registry', () => {
  // The first row carries a bad version as well, which shows that the ID is checked first. One
  // letter is too short, while x1 passes in the cases below. The second ID has 65 characters and
  // is too long.
  it.each([
    ['a', '1.0'],
    [`a${'b'.repeat(64)}`, '1.0.0'],
    ['Agent', '1.0.0'],
    ['-agent', '1.0.0'],
    ['1agent', '1.0.0'],
  ])('refuses the id %s', (id, version) => {
    expect(() => new AgentDefinitionRegistry([define(id, version)])).toThrow(`Invalid Agent Definition ID: ${id}`);
  });

  it.each(['1.0', '1.0.0-beta', '1.0.0.0'])('refuses the version %s', (version) => {
    expect(() => new AgentDefinitionRegistry([define('x1', version)])).toThrow(
      `Invalid Agent Definition version: ${version}`,
    );
  });

  it('takes the version registered last for the latest and keeps the others', () => {
    // Version 1.5.0 goes in after 2.0.0 on purpose: the order of registration decides what is
    // latest, not the higher number.
    const registry = new AgentDefinitionRegistry([define('x1', '2.0.0')]).register(define('x1', '1.5.0'));
    expect(registry.get('x1').version).toBe('1.5.0');
    expect(registry.get('x1', '2.0.0').version).toBe('2.0.0');
    expect(() => registry.register(define('x1', '2.0.0'))).toThrow('Agent Definition is already registered: x1@2.0.0');
    // A refused registration must leave the latest version as it was.
    expect(registry.get('x1').version).toBe('1.5.0');
  });

  it('says what is missing', () => {
    const registry = new AgentDefinitionRegistry([define('x1', '1.0.0')]);
    expect([registry.has('x1'), registry.has('x1', '1.0.0'), registry.has('x1', '2.0.0')]).toEqual([true, true, false]);
    // An Error object makes the whole message count, while a string would match a part of it. So
    // this also proves that no version is appended when none was asked for.
    expect(() => registry.get('x2')).toThrow(new Error('Agent Definition is not registered: x2'));
    expect(() => registry.get('x1', '2.0.0')).toThrow(new Error('Agent Definition is not registered: x1@2.0.0'));
  });
});

describe('the built-in agents', () => {
  it('keep the old material library agent for the conversations that name it', () => {
    // The order counts here, because the later of the two material library versions is the one
    // found by ID alone.
    expect(agentDefinitionRegistry.list()).toEqual([
      vevaviAgentDefinition,
      nodeAgentDefinition,
      materialLibraryAgentDefinitionV1,
      materialLibraryAgentDefinition,
    ]);
    expect(agentDefinitionRegistry.get('material-library-agent').tools).toEqual({ allow: 'all' });
    expect(agentDefinitionRegistry.get('material-library-agent', '1.0.0').tools.deny).toContain('write');
  });

  it('reach the model without characters that XML escapes', () => {
    for (const { context, prompt } of agentDefinitionRegistry.list()) {
      // Only these two texts are covered. Labels and placeholders in the ui part may contain such
      // characters.
      expect(context.description + prompt.instructions).not.toMatch(/[&<>"']/);
    }
  });

  it('are chosen by the scope of the conversation', () => {
    expect(defaultAgentDefinitionForSession('node')).toBe(nodeAgentDefinition);
    // An unknown scope is no error and falls back to the Vevavi agent.
    expect(defaultAgentDefinitionForSession('anything')).toBe(vevaviAgentDefinition);
    expect(agentUsesProjectWorkspace(vevaviAgentDefinition)).toBe(true);
    expect(agentUsesProjectWorkspace(materialLibraryAgentDefinition)).toBe(false);
  });
});
