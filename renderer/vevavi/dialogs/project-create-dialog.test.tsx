// @vitest-environment happy-dom
import { act } from 'react';
import { expect, test, vi } from 'vitest';
import { runtimeCommandCompleted } from '../../../shared/contracts/runtime-messages.js';
import { pageUser } from '../../testing/page-user.js';
import { renderPage } from '../../testing/render-page.js';
import { ProjectCreateDialog } from './project-create-dialog.js';

test('a project is created with its name and folder, and nothing closes the dialog meanwhile', async () => {
  const handlers = { onClose: vi.fn(), onCreated: vi.fn(), onError: vi.fn() };
  const { bridge, container } = renderPage(<ProjectCreateDialog phase="open" {...handlers} />);
  const user = pageUser();
  // Looks the field up on each call, so it reads what stands there now.
  const name = () => container.querySelector<HTMLInputElement>('input')!;
  expect(document.activeElement).toBe(name());
  expect((user.button('Create Project') as HTMLButtonElement).disabled).toBe(true);

  // 140 characters, more than the 80 a name may have.
  const folder = { name: 'Summer '.repeat(20), displayPath: '~/Work' };
  bridge.answer('selectProjectFolder', async () => ({ selectionId: 'grant-1', folder }));
  await user.press('Choose another working folder');
  // The field was empty, so the folder's name fills it, cut after eleven words and "Sum" (11 × 7 +
  // 3 = 80).
  expect(name().value).toBe(folder.name.slice(0, 80));
  await user.write('Project name', '  Summer   campaign ');

  // The thrown text must not reach the user: the message for a failed creation takes its place,
  // and the dialog stays open.
  bridge.answer('createProject', async () => {
    throw new Error('The selected path is not a folder');
  });
  await user.submit();
  expect(handlers.onError).toHaveBeenLastCalledWith('Creating the Project failed');
  expect(handlers.onClose).not.toHaveBeenCalled();

  // Takes hold of the resolve function, so the test decides when the creation ends.
  let created = () => {};
  bridge.answer('createProject', () => {
    return new Promise((resolve) => {
      created = () => resolve(runtimeCommandCompleted('project.create', { projectId: 'project-2' }));
    });
  });
  // The first submit starts the creation; the second arrives while it is pending and must be
  // dropped.
  await user.submit();
  await user.submit();
  // Two and not three: the failed attempt and the pending one.
  expect(bridge.calls.filter(({ method }) => method === 'createProject')).toHaveLength(2);
  expect(bridge.calls.at(-1)?.arguments).toEqual(['Summer campaign', 'grant-1']);
  await user.key('Escape', window);
  expect(handlers.onClose).not.toHaveBeenCalled();
  // Inside act, the state updates that follow the answer are done before the checks.
  await act(async () => created());
  expect(handlers.onClose).toHaveBeenCalledOnce();
  expect(handlers.onCreated).toHaveBeenCalledOnce();
});
