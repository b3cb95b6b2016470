import { execFile } from 'node:child_process'
import { join } from 'node:path'

// Started from a newer PowerShell, Windows' own would load that one's modules, and lack some commands.
delete process.env.PSModulePath

const MOST_OUTPUT = 20_000_000

/** Has the console write UTF-8, and Windows tell sizes in real pixels. */
const PREPARED = `[Console]::OutputEncoding = [Text.Encoding]::UTF8
Add-Type -Namespace Tvk -Name Dpi -MemberDefinition '[DllImport("user32.dll")] public static extern bool SetProcessDpiAwarenessContext(System.IntPtr context);'
try { [void][Tvk.Dpi]::SetProcessDpiAwarenessContext([IntPtr](-4)) } catch {}
`

/** The full path of a program of Windows. With its name alone, a program of the current folder would come first. */
export const systemProgram = (path: string): string =>
  join(process.env.SystemRoot ?? 'C:\\Windows', 'System32', path)

export const powerShell = (): string => systemProgram('WindowsPowerShell/v1.0/powershell.exe')

/** Runs a script and answers what it has printed. Rejects if it fails or takes too long. */
export function runPowerShell(script: string, timeoutMs: number): Promise<string> {
  const encoded = Buffer.from(PREPARED + script, 'utf16le').toString('base64')
  const args = ['-NoProfile', '-NonInteractive', '-EncodedCommand', encoded]
  const options = {
    timeout: timeoutMs,
    killSignal: 'SIGKILL',
    maxBuffer: MOST_OUTPUT,
    windowsHide: true,
  } as const
  return new Promise((resolve, reject) => {
    execFile(powerShell(), args, options, (error, output) => (error ? reject(error) : resolve(output.trim())))
  })
}

/** As `runPowerShell`, but null if the script fails or prints nothing. */
export async function runPS(script: string, timeoutMs = 5000): Promise<string | null> {
  return (await runPowerShell(script, timeoutMs).catch(() => null)) || null
}

/** A text for a script. Quotes are doubled, also typographic ones, since PowerShell would end the text at them. */
export const quotedForPowerShell = (text: string): string => `'${text.replace(/['‘’‚‛]/g, '$&$&')}'`
