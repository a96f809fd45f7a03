// Each reads one JSON object and prints another: `filePaths` and `markerValue`, as they stand in the clipboard; on macOS also
// `fileUrls`, the addresses from which it makes the paths.

const onMac = `
ObjC.import('AppKit');
const fileUrl = 'public.file-url';
function readInput() {
  const data = $.NSFileHandle.fileHandleWithStandardInput.readDataToEndOfFile;
  const text = $.NSString.alloc.initWithDataEncoding(data, $.NSUTF8StringEncoding);
  if (text.isNil()) throw new Error('Pasteboard payload is not UTF-8');
  return JSON.parse(text.js);
}
function readBoard(markerType) {
  const items = $.NSPasteboard.generalPasteboard.pasteboardItems;
  const found = { filePaths: [], fileUrls: [] };
  for (let index = 0; !items.isNil() && index < items.count; index += 1) {
    const item = items.objectAtIndex(index);
    const marker = item.stringForType(markerType);
    if (found.markerValue === undefined && !marker.isNil()) found.markerValue = marker.js;
    const address = item.stringForType(fileUrl);
    if (address.isNil()) continue;
    const url = $.NSURL.URLWithString(address);
    const file = url.isNil() ? url : url.filePathURL;
    if (file.isNil()) throw new Error('macOS file Clipboard contains an unresolvable file reference');
    found.filePaths.push(file.path.js);
    found.fileUrls.push(address.js);
  }
  return JSON.stringify(found);
}`;

/**
 * `run` is the entry point of a script in JavaScript for Automation, and what it returns is
 * printed. The marker comes from the first item that has one, while paths and addresses keep the
 * order of the items.
 */
export const readOnMac = `${onMac}
function run() {
  return readBoard(readInput().markerType);
}`;

/**
 * Each file gets its own item, and the marker lies on the first. Two files make two items, the
 * first with marker and address; no files still make one item, as `Math.max(1, 0)` is 1, so that
 * the marker has a place. The board has to be cleared before new objects are written to it.
 * Reading it back afterwards reports what it holds, not what was asked for.
 */
export const writeOnMac = `${onMac}
function run() {
  const { markerType, markerValue, fileUrls } = readInput();
  const items = Array.from({ length: Math.max(1, fileUrls.length) }, () => $.NSPasteboardItem.alloc.init);
  if (markerValue) items[0].setStringForType(markerValue, markerType);
  fileUrls.forEach((url, index) => items[index].setStringForType(url, fileUrl));
  const board = $.NSPasteboard.generalPasteboard;
  board.clearContents;
  if (!board.writeObjects($(items))) throw new Error('The Clipboard took nothing');
  return readBoard(markerType);
}`;

/**
 * The request is read from standard input before either script below does its own part. `@(...)`
 * keeps a single path a list in the JSON. Files may be converted from a related format, but the
 * marker must be present in exactly its own, hence `$true` and `$false`. A marker that arrives as
 * a stream is made into bytes first, so the next test handles both forms.
 */
const onWindows = `
Add-Type -AssemblyName System.Windows.Forms
$request = [Console]::In.ReadToEnd() | ConvertFrom-Json
function Read-Clipboard {
  $data = [System.Windows.Forms.Clipboard]::GetDataObject()
  $paths = @()
  $marker = $null
  if ($data -and $data.GetDataPresent([System.Windows.Forms.DataFormats]::FileDrop, $true)) {
    $paths = @($data.GetData([System.Windows.Forms.DataFormats]::FileDrop, $true))
  }
  if ($data -and $data.GetDataPresent($request.markerType, $false)) {
    $value = $data.GetData($request.markerType, $false)
    if ($value -is [System.IO.MemoryStream]) { $value = $value.ToArray() }
    if ($value -is [byte[]]) { $marker = $utf8.GetString($value) } elseif ($value) { $marker = [string]$value }
  }
  @{ filePaths = $paths; markerValue = $marker } | ConvertTo-Json -Compress
}`;

/**
 * Only `markerType` is needed in the request for reading.
 */
export const readOnWindows = `${onWindows}
Read-Clipboard`;

/**
 * Files and marker go into one data object, because setting the clipboard replaces all that it
 * held. The comma in `(, $bytes)` passes the array as one argument; without it, PowerShell would
 * spread the bytes over the constructor's parameters. `$true` keeps the content after this process
 * ends, and 5 and 100 allow five retries, 100 milliseconds apart, while another program holds the
 * clipboard.
 */
export const writeOnWindows = `${onWindows}
$content = New-Object System.Windows.Forms.DataObject
if ($request.filePaths.Count -gt 0) {
  $files = New-Object System.Collections.Specialized.StringCollection
  foreach ($path in $request.filePaths) { [void]$files.Add($path) }
  $content.SetFileDropList($files)
}
if ($request.markerValue) {
  $bytes = $utf8.GetBytes($request.markerValue)
  $content.SetData($request.markerType, $false, (New-Object System.IO.MemoryStream (, $bytes)))
}
[System.Windows.Forms.Clipboard]::SetDataObject($content, $true, 5, 100)
Read-Clipboard`;
