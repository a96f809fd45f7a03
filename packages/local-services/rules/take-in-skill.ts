/*
 * Installs a skill from chosen files, or writes a new one from the idea that the user gives when
 * asked. Nothing is remembered between requests: each looks at the tool results that the task
 * already holds, and answers with the next tool call or the closing words. Chosen files are
 * checked and installed; if the first check does not pass, the file is read, rewritten and checked
 * once more in between. An idea is written straight to the folder that the system text names.
 */
import type { ChatRequest } from '../chat/chat-request.js';
import type { ChatPart } from '../service-script.js';
import { firstWords } from './card-text.js';
import type { Task } from './task.js';
import { callTool } from './tool-call.js';
import { resultsOf, tools } from './tool-results.js';

const skillToken = /^\/skill:create-custom-skill\b/;
/** What the library of skills writes about files that the user has chosen. */
const chosenFiles = /intakePath: "(?<path>[^"]+)", name: "(?<name>[^"]+)"/;

/** Makes a skill of the user's own: from files of theirs, or from an idea that it asks for. */
export function takeInSkill(task: Task, { system }: ChatRequest): ChatPart[] | undefined {
  const words = firstWordsOf(task);
  const { path, name } = chosenFiles.exec(words)?.groups ?? {};
  // Words after the token that name no chosen file get the question too; the idea is expected in
  // the next message.
  if (skillToken.test(words))
    return path && name ? installSkill(task, path, name) : [{ text: task.language.say.skillIdea }];
  // This is the answer from before the user's words, so it stays the same while tool results come
  // in, and later requests reach `writeSkill` again.
  return task.answer.startsWith(task.language.say.skillIdea) ? writeSkill(task, system, words) : undefined;
}

/** What a conversation is called that begins with one. */
export function skillTitle(task: Task): string | undefined {
  const words = firstWordsOf(task);
  return skillToken.test(words) ? (chosenFiles.exec(words)?.groups?.name ?? task.language.say.newSkill) : undefined;
}

const firstWordsOf = ({ events }: Task) => events.flatMap((event) => ('said' in event ? [event.said] : []))[0] ?? '';

/** Checks the files, brings them into the form of a skill where that is missing, and installs them. */
function installSkill(task: Task, path: string, name: string): ChatPart[] {
  const { say } = task.language;
  const intake = (action: 'check' | 'install') => callTool(task, tools.takeInSkill, { action, intakePath: path, name });
  const file = `${path}/SKILL.md`;
  // Checking and installing are one tool, so this list mixes both kinds of result and its length
  // counts both.
  const checks = resultsOf(task, tools.takeInSkill);
  const last = checks.at(-1)?.result;
  const otherwise = [{ text: say.noAnswer }];

  // The outcome of an install comes first: a conflict without a verdict would otherwise run on
  // into reading and rewriting the file.
  if (last?.status === 'installed') return [{ text: say.skillDone(name) }];
  if (last?.status === 'conflict') return [{ text: say.failed(name) }];
  if (last?.verdict === 'Mechanical pass') return intake('install') ?? otherwise;
  const original = resultsOf(task, 'read')[0];
  const isWritten = resultsOf(task, 'write').length > 0;
  // One result and a write mean that the new text is still unchecked. With two, the blockers are
  // told instead of writing again, which keeps this from going round in circles.
  if (!last || (isWritten && checks.length === 1)) return intake('check') ?? otherwise;
  if (isWritten) return [{ text: say.failed(String(last.blockers)) }];
  if (!original) return callTool(task, 'read', { path: file }) ?? otherwise;
  const [, head = '', body = ''] = /^---\s*\n(.*?)\n---\s*\n(.*)/s.exec(original.text) ?? [];
  // Only spaces and tabs may follow the colon, so that an empty description does not take in the
  // next line; the name stands in for it.
  const description = /^description:[ \t]*(\S.*)$/m.exec(head)?.[1] ?? name;
  return (
    callTool(task, 'write', { path: file, content: skillDocument(name, titleOf(name), description, body) }) ?? otherwise
  );
}

function writeSkill(task: Task, system: string, idea: string): ChatPart[] {
  const { say } = task.language;
  const name = skillName(idea);
  if (resultsOf(task, 'write').length > 0) return [{ text: say.skillDone(name) }];
  const folder = /^\s*CUSTOM=(.+)$/m.exec(system)?.[1]?.trim();
  const file = { path: `${folder}/${name}/SKILL.md`, content: skillDocument(name, firstWords(idea), idea, '') };
  // Without a `CUSTOM=` line the path begins with "undefined", so the folder is tested before the
  // call.
  return (folder && callTool(task, 'write', file)) || [{ text: say.noAnswer }];
}

/** What may follow "/skill:", which is either Chinese letters alone or small letters, digits and hyphens. */
function skillName(idea: string): string {
  const [chinese = ''] = /\p{Script=Han}{2,16}/u.exec(idea) ?? [];
  if (chinese) return chinese;
  const words = idea.toLowerCase().match(/[a-z0-9]+/g) ?? [];
  // "Turn my notes into a weekly report" becomes "turn-my-notes-into".
  return words.slice(0, 4).join('-').slice(0, 64) || 'my-skill';
}

const titleOf = (name: string) => firstWords(name.replaceAll('-', ' ').replace(/^./, (letter) => letter.toUpperCase()));

/**
 * Headings in the body go down two levels, "# Setup" to "### Setup", to stay below "Steps". An
 * empty body leaves that section out.
 */
function skillDocument(name: string, title: string, description: string, body: string): string {
  return `---
name: ${name}
description: ${description}
---

# ${title}

## Catalog

- Display name: ${title}
- Categories: Utility
- Status: Ready
- Route label: ${title}
- Tone: Helpful
- Short description: ${description}

## What this skill does

${description}

## How to use

\`\`\`text
${description}
\`\`\`

## User-facing output

What the user has asked for, on the canvas or in the conversation.
${body && `\n## Steps\n\n${body.trim().replace(/^#/gm, '###')}\n`}`;
}
