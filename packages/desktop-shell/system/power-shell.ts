import { win32 } from 'node:path';

/** Both ends speak UTF-8, whatever the console does, and the first error ends the script. */
const beginning = `
$ErrorActionPreference = 'Stop'
$utf8 = New-Object System.Text.UTF8Encoding $false
[Console]::InputEncoding = $utf8
[Console]::OutputEncoding = $utf8
`;

/** Runs a script in the PowerShell that comes with Windows, which alone can do much of what programs there need. */
export function powerShell(script: string): [program: string, args: string[]] {
  const system = win32.join(process.env.SystemRoot ?? 'C:\\Windows', 'System32');
  const program = win32.join(system, 'WindowsPowerShell', 'v1.0', 'powershell.exe');
  return [program, ['-NoProfile', '-NonInteractive', '-STA', '-Command', beginning + script]];
}
