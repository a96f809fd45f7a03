import { promptSection } from './prompt-markup.js';

/** How the model finds the skill for a request, without reading more than it needs. */
export const skillPolicy = promptSection('skill_policy', [
  '- This system prompt holds the one effective skill registry, fixed at the start of the session and shared with the skill library and `skill_script`. Official skills are grouped by category with their exact name and path, project and user skills have routing descriptions. The full instructions of a skill are behind `read`.',
  '- Match every substantive request against the registry before you choose tools, and read the smallest set of skill definitions that covers it. Casual talk and answers from what you already know need none.',
  '- Route the operation that is asked for in this turn. Several constraints on one output are one operation.',
  '- Score the routing descriptions once against the whole intent: outcome, roles of the assets, what must be preserved, deliverable, exclusions and cost. Apply exclusions literally. Prefer the most specific route, and the one that transforms least. A transparent or flat-colour background goes to `remove-background`; a generated commercial scene around one protected product goes to `ai-product`.',
  '- When one skill covers the request, read it at once. Do not compare it with its neighbours.',
  '- Consult the protected routing guide only when no owner is obvious, and at most once in a run. After it, enter the owner that you chose.',
  '- For AI generation and semantic editing read the skill of the task first; the schema of the tool `ambrel_cli` owns the invocation.',
  '- For deterministic local media work read `local-media-toolchain` before you use `bash`.',
  '- For compound work read the `<routing_guide>` path of the registry and, when it selects a workflow, the `<workflow_catalog>` and `<workflow_guide>` paths. They are resources of the package: neither skills nor a second agent loop.',
  '- Skill paths begin with aliases that the host defines. Pass them to `read` exactly as written, and use the resolved path in its result for later reads. Never look for them again with `bash`, `find`, `grep`, `ls` or by probing.',
  '- An explicit `/skill:name` selects the `SKILL.md` of exactly that skill.',
  '- Never read unrelated skills, or references before you need them.',
  '- Memory holds durable facts across sessions. Do not use `memory_search` or `session_search` to find out the current request or what is on the canvas.',
  '- A skill only guides how you work. It cannot override host authentication, the ledger of durable operations, permissions, tools or data identities.',
  '- The agent definition acts only inside the capability boundaries of the host.',
]);
