import type { DebuggingSession } from '../browser/debugging-pipe.js';

/**
 * The paths of the files that the clipboard holds, as file managers put them there. Only a paste tells a page of them, so
 * one is done that nobody else on the page gets to see.
 */
export async function readPastedFiles(session: DebuggingSession): Promise<string[]> {
  const { result: watch } = await session.send('Runtime.evaluate', { expression: `(${watchPaste})()` });
  await session.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', key: 'Unidentified', commands: ['paste'] });
  const paths: string[] = [];
  const count = await session.send('Runtime.callFunctionOn', {
    objectId: watch.objectId ?? '',
    functionDeclaration: 'function () { return this.end(); }',
    returnByValue: true,
  });
  for (let index = 0; index < Number(count.result.value); index += 1) {
    const { result: file } = await session.send('Runtime.callFunctionOn', {
      objectId: watch.objectId ?? '',
      functionDeclaration: `function () { return this.files[${index}]; }`,
    });
    const { path } = await session.send('DOM.getFileInfo', { objectId: file.objectId ?? '' });
    // A picture that was copied as such comes as a file, too, but lies nowhere.
    if (path) paths.push(path);
  }
  await session.send('Runtime.releaseObject', { objectId: watch.objectId ?? '' });
  return paths;
}

/** Travels to the page as text and may use nothing from outside itself. */
function watchPaste() {
  const files: File[] = [];
  const take = (event: ClipboardEvent) => {
    event.preventDefault();
    event.stopImmediatePropagation();
    files.push(...(event.clipboardData?.files ?? []));
  };
  addEventListener('paste', take, { capture: true });
  const end = () => {
    removeEventListener('paste', take, { capture: true });
    return files.length;
  };
  return { files, end };
}
