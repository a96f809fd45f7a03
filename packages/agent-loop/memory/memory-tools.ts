/*
 * Defines the tools by which an agent adds, replaces, removes and searches memories, along with
 * schema helpers and the result format. Each tool pairs a parameter schema with an `execute` that
 * casts its arguments to the matching entry of `MemoryToolArguments` and works on the shared
 * `MemoryStore`. Adding, replacing and looking into other projects go through `askFirst`, which
 * gets the actual work as a callback, so nothing is written or searched there until it is called.
 * Errors of the store and refusals reach the caller as rejections; everything else returns through
 * `report`.
 */
import { type TProperties, type TSchema, Type } from '@sinclair/typebox';
import { type AgentTool, type AgentToolResult, textResult } from '../agent-tool.js';
import { type AskFirst, allProjects, type MemoryQuestion } from './ask-first.js';
import type { Memory, MemoryCategory, MemoryStore, MemoryTarget } from './memory-store.js';

/**
 * Keyed by tool name. The schemas are typed as plain `TSchema`, so the compiler does not compare
 * them with these entries: change both together.
 */
export interface MemoryToolArguments {
  memory_add: { target: MemoryTarget; content: string; category?: MemoryCategory; failure_reason?: string };
  memory_replace: { target: MemoryTarget; old_text: string; content: string };
  memory_remove: { target: MemoryTarget; old_text: string };
  /** The result's `details` are `{ success, count, message }`, and `code` for a failure that has one. */
  memory_search: {
    query: string;
    project?: string;
    target?: MemoryTarget;
    category?: MemoryCategory;
    limit?: number;
  };
  session_search: { query: string; project?: string; role?: 'user' | 'assistant'; limit?: number };
  /**
   * One shape for all actions, hence the many optional members: `section`, for example, matters to
   * `patch`, while `view` and `delete` get by with the name.
   */
  skill_manage: {
    action: 'create' | 'view' | 'patch' | 'update' | 'delete';
    name: string;
    description?: string;
    scope?: string;
    section?: string;
    content?: string;
  };
}

/** The application shows what is remembered by its arguments, among which no others may hide it. */
export const closedObject = (members: TProperties): TSchema => Type.Object(members, { additionalProperties: false });

/** One of several texts. */
export const oneOf = (...values: string[]): TSchema => Type.Unsafe({ type: 'string', enum: values });

/**
 * Repeats the members of `MemoryTarget`, as the next line does those of `MemoryCategory`. The
 * values are plain strings here, so a member added to one side only goes unnoticed by the
 * compiler.
 */
const targetSchema = oneOf('memory', 'user', 'failure');
const categorySchema = oneOf('failure', 'correction', 'insight', 'preference', 'convention', 'tool-quirk');
/** Others take six characters each to be shown, and could push what follows them out of sight. */
const writtenCharacters = String.raw`^(?:[\t\n\r]|[^\p{Cc}\p{Cs}])*$`;
const contentSchema = Type.String({ minLength: 1, maxLength: 4_000, pattern: writtenCharacters });
/** Where a search looks. Without it, in the project of the conversation. */
export const otherProjectSchema = Type.Optional(
  Type.String({ description: `Id of another project, or "${allProjects}". The user is asked first` }),
);
const standardLimit = 10;

/** `project`: the project that new memories belong to. */
export function createMemoryTools(store: MemoryStore, project: string | undefined, askFirst: AskFirst): AgentTool[] {
  // A lesson of target `failure` is put to the user as one of the project, just like `memory`.
  const about = (target: MemoryTarget): MemoryQuestion['about'] => (target === 'user' ? 'user' : 'project');
  return [
    {
      name: 'memory_add',
      label: 'Add memory',
      description: 'Save a fact that stays useful across conversations.',
      parameters: closedObject({
        target: targetSchema,
        content: contentSchema,
        category: Type.Optional(categorySchema),
        failure_reason: Type.Optional(Type.String({ maxLength: 2_000, pattern: writtenCharacters })),
      }),
      async execute(toolCallId, args, signal) {
        const { target, content, category, failure_reason } = args as MemoryToolArguments['memory_add'];
        const memory = {
          // What is known of the user holds in every project, and outlives each.
          project: target === 'user' ? null : (project ?? null),
          target,
          category: category ?? null,
          content: content.trim(),
          failure_reason: failure_reason ?? null,
        };
        // Comes before the question, so nobody is asked about what is stored already. Target,
        // trimmed content and project are compared, but not the reason: the same content with a
        // new `failure_reason` changes nothing.
        if (store.has(memory)) return report(1, 'This is remembered already.');
        // Joined the way the store joins them when it marks a memory as seen, so the user is shown
        // exactly those words: "Too slow" with the reason "Large files" becomes two lines. A
        // missing reason adds no empty line.
        const words = [memory.content, failure_reason].filter(Boolean).join('\n');
        return askFirst({ toolCallId, toolName: 'memory_add', about: about(target), words, signal }, async () => {
          store.add(memory);
          return report(1, 'Saved.');
        });
      },
    },
    {
      name: 'memory_replace',
      label: 'Replace memory',
      description: 'Replace a memory that changed. `old_text` is a piece of it that no other memory holds.',
      parameters: closedObject({ target: targetSchema, old_text: contentSchema, content: contentSchema }),
      async execute(toolCallId, args, signal) {
        const { target, old_text, content } = args as MemoryToolArguments['memory_replace'];
        // Throws when no memory or more than one holds the text, so the user is asked only about a
        // replacement that can be made.
        const known = store.findOne(target, old_text, project);
        const words = content.trim();
        return askFirst({ toolCallId, toolName: 'memory_replace', about: about(target), words, signal }, async () => {
          // Updates the row by its id. Project, category, reason and day of creation stay as they
          // were.
          store.replace(known, words);
          return report(1, 'Replaced.');
        });
      },
    },
    {
      name: 'memory_remove',
      label: 'Remove memory',
      description: 'Remove a wrong or outdated memory. `old_text` is a piece of it that no other memory holds.',
      parameters: closedObject({ target: targetSchema, old_text: contentSchema }),
      async execute(_toolCallId, args) {
        const { target, old_text } = args as MemoryToolArguments['memory_remove'];
        // `findOne` either returns a single memory or throws, so a vague text deletes nothing.
        store.remove(store.findOne(target, old_text, project).id);
        return report(1, 'Removed.');
      },
    },
    {
      name: 'memory_search',
      label: 'Search memory',
      description: 'Search what was saved in earlier conversations.',
      parameters: Type.Object({
        query: Type.String({ minLength: 1, maxLength: 1_000 }),
        project: otherProjectSchema,
        target: Type.Optional(targetSchema),
        category: Type.Optional(categorySchema),
        limit: Type.Optional(Type.Integer({ minimum: 1, maximum: 50 })),
      }),
      async execute(toolCallId, args, signal) {
        // Without a project the search stays in the conversation's own. The other arguments go to
        // the store as they are.
        const { project: wanted = project, ...search } = args as MemoryToolArguments['memory_search'];
        // Looks at the whole table, whatever the project, and comes before any question: an empty
        // store needs no leave.
        if (store.isEmpty()) return report(0, 'No memories in extended store yet.', 'memory_empty');
        const find = async () => {
          const everywhere = wanted === allProjects;
          // A `limit` in the arguments overrides the standard one because it is spread later. With
          // `everywhere`, the store ignores `project`, so "all" is never compared with an id.
          const found = store.search({ limit: standardLimit, ...search, project: wanted, everywhere });
          if (found.length === 0) return report(0, 'No memories match this query.');
          return report(found.length, found.map(describeMemory).join('\n'));
        };
        // Naming the own project is the same as naming none, and needs no question.
        if (wanted === project) return find();
        const words = search.query;
        return askFirst({ toolCallId, toolName: 'memory_search', about: 'otherProjects', words, signal }, find);
      },
    },
  ];
}

function describeMemory({ target, category, project, content, failure_reason, created }: Memory): string {
  // Empty parts drop out: a memory of `p2` without category or day starts with "- [memory, project
  // p2]", one of the user names no project.
  const origin = [target, category, project && `project ${project}`, created].filter(Boolean).join(', ');
  return `- [${origin}] ${content}${failure_reason ? ` (reason: ${failure_reason})` : ''}`;
}

/** Tells failures apart for whoever reads the details of a result. */
export type MemoryFailureCode = 'memory_empty';

/** Readers of the details rely on these members. */
export function report(count: number, message: string, failure?: MemoryFailureCode): AgentToolResult {
  // A count of 0 is still a success; only a failure code makes `success` false and adds `code`.
  // The message is given twice, as text for the agent and in the details.
  return { ...textResult(message), details: { success: !failure, count, message, ...(failure && { code: failure }) } };
}
