import { isNonEmptyText } from '../../project-folder/outside-values.js';
import { isDateText } from '../../project-folder/project-package.js';
import type { PortableRestore } from './portable-project-restore.js';

const categories: readonly unknown[] = ['failure', 'correction', 'insight', 'preference', 'convention', 'tool-quirk'];
/** The longest memory, as long as the agent may write one. */
const longestMemory = 4_000;

/** What the agent has learned in the project. What it knows of a user belongs to no project, and does not travel. */
export function restorePortableMemories({ services, project, projectId, timestamp }: PortableRestore): void {
  const date = (value: unknown) => (isDateText(value) ? value : timestamp).slice(0, 10);
  for (const { target, category, content, failure_reason, created, last_referenced } of project.state.memories) {
    if (!isNonEmptyText(content) || content.length > longestMemory || !['memory', 'failure'].includes(String(target))) {
      continue;
    }
    services.repository.insert('memories', {
      project: projectId,
      target: String(target),
      category: categories.includes(category) ? String(category) : null,
      content,
      failure_reason: isNonEmptyText(failure_reason) ? failure_reason.slice(0, longestMemory) : null,
      created: date(created),
      last_referenced: date(last_referenced),
    });
  }
}
