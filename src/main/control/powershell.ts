import { execFile } from 'node:child_process'
import { join } from 'node:path'

const MOST_OUTPUT = 20_000_000

/** The console writes in a code page of its own, and tells programs that know no better scaled sizes. */
const PREPARED = `[Console]::OutputEncoding = [Text.Encoding]::UTF8
Add-Type -Namespace Tvk -Name Dpi -MemberDefinition '[DllImport("user32.dll")] public static extern bool SetProcessDpiAwarenessContext(System.IntPtr context);'
try { [void][Tvk.Dpi]::SetProcessDpiAwarenessContext([IntPtr](-4)) } catch {}
`

/** Where Windows has a program of its own: by its bare name, one of the current folder would come first. */
export const systemProgram = (path: string): string =>
  join(process.env.SystemRoot ?? 'C:\\Windows', 'System32', path)

export const powerShell = (): string => systemProgram('WindowsPowerShell/v1.0/powershell.exe')

/** What a script has printed. Rejects when it fails, or isn't done in time. */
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

/** The same, where it is enough to know that nothing came of it. */
export async function runPS(script: string, timeoutMs = 5000): Promise<string | null> {
  return (await runPowerShell(script, timeoutMs).catch(() => null)) || null
}

/** A text that a script takes literally. Typographic quotes end one as well. */
export const quoted = (text: string): string => `'${text.replace(/['‘’‚‛]/g, '$&$&')}'`
