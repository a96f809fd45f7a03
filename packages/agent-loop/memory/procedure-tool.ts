/*
 * Turns one tool call into one operation on a `ProcedureStore` and answers with text. `execute`
 * wraps the work in a closure, which either runs at once or is handed to `askFirst` together with
 * the words that the call brings. `manage` checks that the action has the members it needs and
 * throws if not, so a refused request leaves the store as it was. A patch or an update starts from
 * the stored procedure and writes it back whole.
 */
import { Type } from '@sinclair/typebox';
import { type AgentTool, textResult } from '../agent-tool.js';
import type { AskFirst } from './ask-first.js';
import { closedObject, type MemoryToolArguments, oneOf } from './memory-tools.js';
import { type ProcedureStore, replaceSection } from './procedure-store.js';

/** Lets the agent keep procedures of its own. Installed skills are no business of this tool. */
export function createProcedureTool(store: ProcedureStore, askFirst: AskFirst): AgentTool {
  return {
    name: 'skill_manage',
    label: 'Manage procedures',
    description: 'Create, view, patch, update or delete the reusable procedures that you keep.',
    executionMode: 'sequential',
    parameters: closedObject({
      action: oneOf('create', 'view', 'patch', 'update', 'delete'),
      name: Type.String({ pattern: '^[a-z0-9]+(?:-[a-z0-9]+)*$', maxLength: 64 }),
      description: Type.Optional(Type.String({ maxLength: 1_000 })),
      scope: Type.Optional(Type.String({ maxLength: 200, description: 'Where it applies: "global" or a project' })),
      section: Type.Optional(Type.String({ maxLength: 200, description: 'Heading of the section to patch' })),
      content: Type.Optional(Type.String({ maxLength: 40_000 })),
    }),
    async execute(toolCallId, args, signal) {
      const request = args as MemoryToolArguments['skill_manage'];
      const act = async () => textResult(manage(store, request));
      const { action, name, description, scope, section, content } = request;
      // These two bring no new text into the store, so they run without asking; create, patch and
      // update go through `askFirst`.
      if (action === 'view' || action === 'delete') return act();
      // Members that are absent or empty drop out, so a patch yields just the name, the section
      // and the content, one below the other.
      const words = [name, description, scope, section, content].filter(Boolean).join('\n');
      return askFirst({ toolCallId, toolName: 'skill_manage', about: 'procedure', words, signal }, act);
    },
  };
}

function manage(store: ProcedureStore, request: MemoryToolArguments['skill_manage']): string {
  const { action, name, description, scope, section, content } = request;
  switch (action) {
    case 'create':
      // The schema leaves these optional because other actions do without them, so the check has
      // to stand here. An empty string counts as missing too.
      if (!description || !scope || !content)
        throw new Error('A new procedure needs a description, a scope and content');
      // `save` overwrites a file of the same name without a word, so this check is what keeps a
      // create from replacing a procedure.
      if (store.has(name)) throw new Error(`"${name}" exists already. View it, then patch or update it`);
      store.save({ name, description, scope, body: content });
      return `Created ${name}.`;
    case 'view': {
      const procedure = store.load(name);
      return `${name} (${procedure.scope}): ${procedure.description}\n\n${procedure.body}`;
    }
    case 'patch': {
      if (!section || !content) throw new Error('A patch needs the heading of a section and its new content');
      const procedure = store.load(name);
      // A heading that the body lacks is no error: `replaceSection` then appends a new section,
      // and the answer reads the same.
      store.save({ ...procedure, body: replaceSection(procedure.body, section, content.trim()) });
      return `Changed "${section}" of ${name}.`;
    }
    case 'update': {
      if (!content) throw new Error('An update needs the whole new content');
      const procedure = store.load(name);
      // A description or scope left out of the request keeps its stored value, while the body is
      // replaced entirely.
      store.save({
        name,
        description: description ?? procedure.description,
        scope: scope ?? procedure.scope,
        body: content,
      });
      return `Rewrote ${name}.`;
    }
    case 'delete':
      // `remove` loads the procedure first, so an unknown name throws an error that lists the
      // stored ones.
      store.remove(name);
      return `Deleted ${name}.`;
  }
}
