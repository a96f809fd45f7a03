/*
 * Shows file dialogs and error messages and moves files to the trash, with one run of a script for
 * each request. `askSystem` picks the script, hands it the task and its options as JSON, and reads
 * a list of paths from what it prints. The request never becomes part of the script's text, so
 * quotes in a title or path need no escaping.
 */
import { powerShell } from './power-shell.js';
import { runProgram } from './run-program.js';

type Task = 'open' | 'save' | 'error' | 'trash';

/**
 * Asks macOS or Windows through the script program that comes with it. Each script reads one JSON object from its input and
 * prints a list of paths, which is empty when the user cancels.
 */
export async function askSystem(task: Task, request: object, platform = process.platform): Promise<string[]> {
  // Whatever is not `darwin` gets the Windows script, so callers on Linux have to ask elsewhere.
  const onSystem: [program: string, args: string[]] =
    platform === 'darwin' ? ['osascript', ['-l', 'JavaScript', '-e', onMac]] : powerShell(onWindows);
  const [program, args] = onSystem;
  // Options that are undefined drop out of the JSON, which is why the scripts test for filters and
  // most default paths before using them.
  const { code, output, errorText } = await runProgram(program, args, { input: JSON.stringify({ task, ...request }) });
  if (code !== 0) throw new Error(errorText || `${program} ended with ${code}`);
  // No output counts as an empty list, and a single string becomes a list of one: `"/a"` and
  // `["/a"]` both give `/a` alone.
  return [JSON.parse(output.trim() || '[]')].flat() as string[];
}

/**
 * `osascript` prints what `run` returns. A save splits its path at the last slash, so
 * `/films/a.mp4` suggests `a.mp4` in `/films`, and it needs a default path. An extension `*` lifts
 * the limit on file types.
 */
const onMac = `
ObjC.import('AppKit');
function run() {
  const data = $.NSFileHandle.fileHandleWithStandardInput.readDataToEndOfFile;
  const asked = JSON.parse($.NSString.alloc.initWithDataEncoding(data, $.NSUTF8StringEncoding).js);
  if (asked.task === 'trash') {
    const failure = $();
    const url = $.NSURL.fileURLWithPath(asked.path);
    if ($.NSFileManager.defaultManager.trashItemAtURLResultingItemURLError(url, null, failure)) return '[]';
    throw new Error(failure.localizedDescription.js);
  }
  const app = Application.currentApplication();
  app.includeStandardAdditions = true;
  app.activate();
  if (asked.task === 'error') {
    app.displayAlert(asked.title, { message: asked.message, as: 'critical' });
    return '[]';
  }
  const types = (asked.filters || []).flatMap(({ extensions }) => extensions);
  const options = { withPrompt: asked.title };
  try {
    if (asked.task === 'save') {
      const at = asked.defaultPath.lastIndexOf('/');
      const place = { defaultName: asked.defaultPath.slice(at + 1), defaultLocation: Path(asked.defaultPath.slice(0, at)) };
      return JSON.stringify([String(app.chooseFileName({ ...options, ...place }))]);
    }
    if (asked.defaultPath) options.defaultLocation = Path(asked.defaultPath);
    if (asked.choose === 'folder') return JSON.stringify([String(app.chooseFolder(options))]);
    if (types.length && !types.includes('*')) options.ofType = types;
    const chosen = app.chooseFile({ ...options, multipleSelectionsAllowed: asked.choose === 'files' });
    return JSON.stringify([chosen].flat().map(String));
  } catch (error) {
    if (error.errorNumber === -128) return '[]'; // cancelled
    throw error;
  }
}`;

/**
 * The invisible topmost form owns the dialogs and so keeps them in front of other windows. A
 * filter becomes text such as `Films|*.mp4;*.mov`. `-InputObject` keeps a single path in a list,
 * where a pipeline would unwrap it to a bare string.
 */
const onWindows = `
$asked = [Console]::In.ReadToEnd() | ConvertFrom-Json
if ($asked.task -eq 'trash') {
  Add-Type -AssemblyName Microsoft.VisualBasic
  $kind = if (Test-Path -LiteralPath $asked.path -PathType Container) { 'DeleteDirectory' } else { 'DeleteFile' }
  [Microsoft.VisualBasic.FileIO.FileSystem]::$kind($asked.path, 'OnlyErrorDialogs', 'SendToRecycleBin')
  return '[]'
}
Add-Type -AssemblyName System.Windows.Forms
[System.Windows.Forms.Application]::EnableVisualStyles()
$owner = New-Object System.Windows.Forms.Form -Property @{ TopMost = $true; ShowInTaskbar = $false; Opacity = 0 }
$owner.Show()
if ($asked.task -eq 'error') {
  [void][System.Windows.Forms.MessageBox]::Show($owner, $asked.message, $asked.title, 'OK', 'Error')
  return '[]'
}
if ($asked.choose -eq 'folder') {
  $dialog = New-Object System.Windows.Forms.FolderBrowserDialog -Property @{ Description = $asked.title; ShowNewFolderButton = $true }
  if ($asked.defaultPath) { $dialog.SelectedPath = $asked.defaultPath }
} else {
  $dialog = if ($asked.task -eq 'save') { New-Object System.Windows.Forms.SaveFileDialog } else { New-Object System.Windows.Forms.OpenFileDialog }
  $dialog.Title = $asked.title
  if ($asked.filters) {
    $dialog.Filter = ($asked.filters | ForEach-Object { $_.name + '|' + (($_.extensions | ForEach-Object { '*.' + $_ }) -join ';') }) -join '|'
  }
  if ($asked.task -eq 'save') {
    $dialog.InitialDirectory = Split-Path -LiteralPath $asked.defaultPath
    $dialog.FileName = Split-Path -Leaf $asked.defaultPath
  } else {
    $dialog.Multiselect = $asked.choose -eq 'files'
    if ($asked.defaultPath) { $dialog.InitialDirectory = $asked.defaultPath }
  }
}
if ($dialog.ShowDialog($owner) -ne 'OK') { return '[]' }
$paths = if ($asked.choose -eq 'folder') { @($dialog.SelectedPath) } else { @($dialog.FileNames) }
ConvertTo-Json -Compress -InputObject $paths`;
